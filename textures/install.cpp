// Checks a folder before its pack is switched on: whether there is a pack for this game, and whether every picture is valid.
#include "common/text.h"
#include "textures/duck_pack.h"
#include "textures/hash_pack.h"
#include "textures/textures.h"

#include "common/toml_text.h"
#include "platform/files.h"

#include <filesystem>
#include <stdexcept>

namespace fs = std::filesystem;

namespace {

constexpr size_t VISITS_MAX = 4096, IMAGES_MAX = 65536;
constexpr u64 ALL_BYTES_MAX = u64(4) << 30;
constexpr int DEEPEST = 4;

// Returns a serial number's letters and digits in capitals, because serial numbers are written in many ways.
std::string normalized(const std::string& text) {
    std::string out;
    for (char c : text)
        if (isalnum(static_cast<unsigned char>(c))) out += uppered(c);
    return out;
}

bool is_for_game(const fs::path& folder, const std::string& game_id) {
    if (!fs::is_directory(folder / "replacements")) return false;
    const fs::path manifest = folder / "texture-pack.toml";
    if (!fs::is_regular_file(manifest)) return normalized(folder.filename().string()) == game_id;
    std::string text, error;
    if (read_text_file(manifest.string(), text, 1 << 20, &error) != FileRead::ok) throw std::runtime_error(error);
    const toml::value root = parse_toml(text, manifest.string());
    for (const std::string& id : toml::find_or<std::vector<std::string>>(root, "game_ids", {}))
        if (normalized(id) == game_id) return true;
    return false;
}

// Returns the folder itself if it is wanted, otherwise all wanted folders below it.
std::vector<fs::path> find_packs(const fs::path& folder, const std::function<bool(const fs::path&)>& is_wanted) {
    if (is_wanted(folder)) return {folder};
    std::vector<fs::path> packs;
    size_t visits = 0;
    for (auto at = fs::recursive_directory_iterator(folder); at != fs::recursive_directory_iterator(); ++at) {
        if (++visits > VISITS_MAX) throw std::runtime_error("Folder scan limit reached; select the pack folder itself.");
        if (at->is_symlink() || !at->is_directory()) continue;
        const std::string name = at->path().filename().string();
        if (at.depth() >= DEEPEST || name == "replacements" || name == "dumps")
            at.disable_recursion_pending();
        else if (is_wanted(at->path()))
            packs.push_back(at->path());
    }
    return packs;
}

// --- Pictures ---

struct Picture {
    fs::path path;
    DuckTextureKey key;
    u64 size;
    fs::file_time_type time;
};

// Returns what is wrong with the picture, or "" if it is valid.
std::string fault_of(const Picture& picture) {
    const std::string name = picture.path.filename().string();
    std::string error;
    TextureImage image;
    if (!texture_image_load(picture.path.string(), TEXTURE_BYTES_MAX, &image, &error))
        return "Invalid image " + name + ": " + error;
    const DuckTextureKey& key = picture.key;
    if (image.width % key.width || image.height % key.height || image.width / key.width != image.height / key.height)
        return "Replacement image has an incompatible scale: " + name;
    return "";
}

// Decodes pictures to check them, in the background if there are many. A verdict is valid as long as the file's size and time
// stay the same.
class PictureCheck {
public:
    // Throws std::runtime_error if a picture is known to be bad. Returns false if not all pictures have been checked yet.
    bool run(const std::vector<Picture>& pictures) {
        constexpr u64 AT_ONCE_MAX = 8 << 20; // total size of the files, in bytes
        std::vector<Picture> open;
        u64 open_bytes = 0;
        for (const Picture& picture : pictures) {
            if (is_known(picture)) continue;
            open.push_back(picture);
            open_bytes += picture.size;
        }
        if (open_bytes > AT_ONCE_MAX) {
            job_.start([this, open](const BackgroundJob::StillWanted& goes_on) { check(open, goes_on); });
            return false;
        }
        check(open, [] { return true; });
        for (const Picture& picture : open) is_known(picture);
        return true;
    }
    void stop() { job_.stop(); }
    bool is_busy() const { return job_.is_busy(); }

private:
    struct Verdict {
        u64 size;
        fs::file_time_type time;
        std::string fault;
    };

    bool is_known(const Picture& picture) {
        std::lock_guard lock(mutex_);
        const auto known = verdicts_.find(picture.path);
        if (known == verdicts_.end() || known->second.size != picture.size || known->second.time != picture.time) return false;
        if (!known->second.fault.empty()) throw std::runtime_error(known->second.fault);
        return true;
    }
    void check(const std::vector<Picture>& pictures, const BackgroundJob::StillWanted& goes_on) {
        constexpr u32 THREADS = 8;
        texture_preload_run(pictures.size(), THREADS, [&](size_t i) {
            if (!goes_on()) return;
            std::string fault = fault_of(pictures[i]);
            std::lock_guard lock(mutex_);
            verdicts_[pictures[i].path] = {pictures[i].size, pictures[i].time, std::move(fault)};
        });
    }

    std::mutex mutex_;
    std::map<fs::path, Verdict> verdicts_;
    BackgroundJob job_;
};
static PictureCheck s_check;

std::vector<Picture> list_pictures(const fs::path& replacements) {
    std::vector<Picture> pictures;
    u64 all_bytes = 0;
    for (const fs::directory_entry& entry : fs::recursive_directory_iterator(replacements)) {
        if (entry.is_symlink()) throw std::runtime_error("Linked replacement files are not supported.");
        if (!entry.is_regular_file() || !texture_image_extension(entry.path().string())) continue;
        const std::string name = entry.path().filename().string();
        const std::optional<DuckTextureKey> key = duck_texture_parse_name(name);
        if (!key) throw std::runtime_error("Invalid replacement filename: " + name);
        const u64 size = entry.file_size();
        all_bytes += size;
        if (!size || size > TEXTURE_BYTES_MAX || all_bytes > ALL_BYTES_MAX || pictures.size() == IMAGES_MAX)
            throw std::runtime_error("Replacement image exceeds installer limits.");
        pictures.push_back({entry.path(), *key, size, entry.last_write_time()});
    }
    return pictures;
}

constexpr char NOTHING[] = "No texture pack installed";

// Checks a folder and returns the message for the player. `root` stays empty if no pack is installed.
std::string examine(const std::string& given, const std::string& game_id, std::string* root) {
    fs::path folder = given;
    if (!folder.has_filename()) folder = folder.parent_path();
    if (!fs::is_directory(folder)) return std::string(NOTHING) + " - selected folder is missing.";
    if (folder.filename() == "replacements") folder = folder.parent_path();
    const std::string id = normalized(game_id);
    const std::vector<fs::path> packs = find_packs(folder, [&](const fs::path& below) { return is_for_game(below, id); });
    if (packs.empty())
        throw std::runtime_error("Incompatible or unidentified pack: no target for " + game_id +
                                 ". Select a matching game-ID folder or a pack declaring game_ids in texture-pack.toml.");
    if (packs.size() > 1) throw std::runtime_error("Several compatible packs found; select the desired pack folder.");
    std::string error;
    const std::unique_ptr<DuckTexturePack> pack = DuckTexturePack::open(packs[0].string(), &error);
    if (!pack) throw std::runtime_error(error);
    if (pack->duplicates() || !pack->notes().empty())
        throw std::runtime_error(pack->notes().empty() ? "Ambiguous replacement names." : pack->notes());
    const std::vector<Picture> pictures = list_pictures(packs[0] / "replacements");
    if (pictures.empty()) return NOTHING;
    const bool all_known = s_check.run(pictures);
    if (pictures.size() != pack->entries().size())
        throw std::runtime_error("Incomplete or aliased pack: replacement/image counts differ.");
    *root = fs::absolute(packs[0]).lexically_normal().string();
    return "Installed - " + std::to_string(pictures.size()) +
           (all_known ? " validated images" : " images, still being checked") + "; target " + game_id +
           ". Asset coverage depends on the pack.";
}

} // namespace

// Returns true if the folder has pictures of either kind of pack, in the place where such a pack keeps them.
static bool has_pictures(const fs::path& folder) {
    const auto is_picture = [](const fs::directory_entry& entry) {
        const fs::path& path = entry.path();
        return texture_image_extension(path.string()) &&
               (duck_texture_parse_name(path.filename().string()) || hd_texture_parse_key(path.stem().string()));
    };
    const fs::path inside = folder / "replacements";
    return std::ranges::any_of(fs::directory_iterator(folder), is_picture) ||
           (fs::is_directory(inside) && std::ranges::any_of(fs::recursive_directory_iterator(inside), is_picture));
}

// Returns the folder to configure for a pack. Pictures named by hash belong directly into that folder, but people also put them
// into its subfolder "replacements", where the other kind of pack has its pictures.
static fs::path folder_to_configure(const fs::path& pack) {
    const auto is_named_by_hash = [](const fs::path& folder) {
        return HdTexturePack::open(folder.string(), nullptr) != nullptr;
    };
    const fs::path inside = pack / "replacements";
    if (!is_named_by_hash(inside) || is_named_by_hash(pack)) return pack;
    const std::unique_ptr<DuckTexturePack> other_kind = DuckTexturePack::open(pack.string(), nullptr);
    return other_kind && !other_kind->entries().empty() ? pack : inside;
}

std::string gpu_hd_textures_find_pack(const std::string& chosen, const std::string& game_id) {
    if (fs::path(chosen).filename() == "replacements") return chosen;
    try {
        std::vector<fs::path> packs = find_packs(chosen, has_pictures);
        if (packs.size() > 1)
            std::erase_if(packs, [id = normalized(game_id)](const fs::path& pack) { return !is_for_game(pack, id); });
        return packs.size() == 1 ? folder_to_configure(packs[0]).string() : chosen;
    } catch (const std::exception&) { // the folder is unreadable, or has too much in it
        return chosen;
    }
}

bool gpu_hd_textures_is_validating() { return s_check.is_busy(); }
void gpu_hd_textures_stop_validating() { s_check.stop(); }

bool gpu_hd_textures_validate_install(const std::string& folder, const std::string& game_id, std::string* out_root,
                                      std::string* message) {
    std::string root, text;
    try {
        text = folder.empty() ? NOTHING : examine(folder, game_id, &root);
    } catch (const std::exception& e) {
        root.clear();
        text = std::string("Not installed - ") + e.what();
    }
    if (out_root) *out_root = root;
    if (message) *message = text;
    return !root.empty();
}

// Loads packs whose pictures are named by what they replace: finds the pictures, and reads config.yaml. Bad files and lines are
// skipped, and mentioned in notes().
#include "textures/duck_pack.h"

#include "common/text.h"
#include "platform/files.h"
#include "textures/hash_pack.h"

#include <charconv>
#include <filesystem>
#include <sstream>

namespace fs = std::filesystem;

namespace {

constexpr size_t ENTRIES_MAX = 262144, VISITS_MAX = 1 << 20;

std::string unquote(const std::string& text) {
    const std::string value = trimmed(text);
    if (value.size() >= 2 && value.front() == value.back() && (value.front() == '\'' || value.front() == '"'))
        return value.substr(1, value.size() - 2);
    return trimmed(value.substr(0, value.find(" #")));
}

bool has_prefix(const std::string& name) {
    return name.starts_with("texupload-") || name.starts_with("texpage-") || name.starts_with("vram-write-");
}

// Returns true if the file is meant to be a replacement, even if its name can't be parsed: the pack's notes then mention it.
// Files named by CRC-32 belong to the other kind of pack.
bool is_meant_to_show(const fs::path& file) {
    const std::string name = file.filename().string();
    return has_prefix(name) || (texture_image_extension(name) && !hd_texture_parse_key(file.stem().string()));
}

// Returns true if the pictures are in the pack's own folder instead of its subfolder "replacements".
bool has_loose_pictures(const fs::path& root) {
    std::error_code error;
    for (fs::directory_iterator at(root, error), end; !error && at != end; at.increment(error)) {
        const std::string name = at->path().filename().string();
        if (has_prefix(name) && texture_image_extension(name)) return true;
    }
    return false;
}

} // namespace

void DuckTexturePack::note(const std::string& text) {
    constexpr size_t LONG_ENOUGH = 2048;
    note_count_++;
    if (notes_.size() >= LONG_ENOUGH) return;
    if (!notes_.empty()) notes_ += "; ";
    notes_ += text;
}

void DuckTexturePack::add_entry(const DuckTextureKey& key, const std::string& path) {
    const auto [known, added] = names_.try_emplace(duck_texture_stem(key), u32(entries_.size()));
    if (!added) {
        Entry& entry = entries_[known->second];
        duplicate_count_ += !entry.duplicate;
        entry.duplicate = true;
        return;
    }
    const u32 position = u32(entries_.size());
    if (key.kind == 0) {
        upload_entries_[key.texture_mode][key.source_hash].push_back(position);
        search_.add(key.source_width, key.source_height, key.source_hash);
    } else {
        const u64 place = u64(key.offset_x) << 48 | u64(key.offset_y) << 32 | u64(key.width) << 16 | key.height;
        std::vector<PageRegion>& regions = page_regions_[key.texture_mode];
        const auto [region, is_new] = region_numbers_[key.texture_mode].try_emplace(place, u32(regions.size()));
        if (is_new) regions.push_back({vram_rect(key.offset_x, key.offset_y, key.width, key.height), {}});
        regions[region->second].entries[key.source_hash].push_back(position);
        page_palettes_[key.texture_mode][{key.palette_min, key.palette_max}].insert(key.palette_hash);
    }
    entries_.push_back({key, path});
}

std::string DuckTexturePack::scan() {
    std::error_code error;
    const fs::file_status status = fs::status(replacements_dir_, error);
    if (status.type() == fs::file_type::none) return "cannot inspect replacement directory: " + error.message();
    if (!fs::is_directory(status)) return "";
    std::vector<fs::path> files;
    size_t visits = 0;
    constexpr int DEEPEST = 16;
    fs::recursive_directory_iterator at(replacements_dir_, fs::directory_options::skip_permission_denied, error), end;
    for (; !error && at != end; at.increment(error)) {
        if (++visits > VISITS_MAX) return "texture replacement directory scan limit exceeded";
        if (at.depth() >= DEEPEST) {
            note("replacement nesting exceeds 16 levels");
            at.disable_recursion_pending();
        }
        if (at->path() == dumps_dir_) at.disable_recursion_pending();
        std::error_code unreadable;
        const std::string name = at->path().filename().string();
        if (!at->is_regular_file(unreadable) || !is_meant_to_show(at->path())) continue;
        if (!texture_image_extension(name))
            note("unsupported replacement image format: " + name);
        else if (files.size() == ENTRIES_MAX)
            return "texture replacement file limit (262144) exceeded";
        else
            files.push_back(at->path());
    }
    if (error) return "cannot scan replacement directory: " + error.message();
    std::sort(files.begin(), files.end()); // makes the order independent of the file system
    for (const fs::path& file : files) {
        const std::string name = file.filename().string();
        if (const auto key = duck_texture_parse_name(name))
            add_entry(*key, file.string());
        else
            unnamed_.insert(file);
    }
    return "";
}

std::unique_ptr<DuckTexturePack> DuckTexturePack::open(const std::string& given, std::string* error) {
    const auto fail = [&](const std::string& why) {
        if (error) *error = why;
        return nullptr;
    };
    if (given.empty()) return fail("texture pack root is unset");
    std::error_code problem;
    fs::path root = fs::absolute(given, problem).lexically_normal();
    if (problem || (fs::exists(root, problem) && !fs::is_directory(root, problem)))
        return fail("texture pack root is not a directory");
    if (!root.has_filename()) root = root.parent_path(); // the path ended in a separator
    auto pack = std::make_unique<DuckTexturePack>();
    const bool is_inside = lowered(root.filename().string()) == "replacements";
    pack->replacements_dir_ = (is_inside || has_loose_pictures(root) ? root : root / "replacements").string();
    if (is_inside) root = root.parent_path();
    pack->root_ = root.string();
    pack->dumps_dir_ = (root / "dumps").string();
    const std::string wrong = pack->scan();
    if (!wrong.empty()) return fail(wrong);
    pack->read_config();
    for (const fs::path& file : pack->unnamed_)
        pack->note("invalid or unsupported replacement filename: " + file.filename().string());
    if (pack->entries_.size() > ENTRIES_MAX) return fail("texture replacement entry limit (262144) exceeded");
    pack->hashes_.set_kept(std::min(pack->options_.MaxHashCacheEntries, 4096u));
    pack->images.set_budget(u64(std::min(pack->options_.MaxReplacementCacheVRAMUsage, 64u)) << 20);
    return pack;
}

std::vector<ImageCache::Picture> DuckTexturePack::pictures() const {
    std::vector<ImageCache::Picture> pictures;
    for (size_t i = 0; i < entries_.size(); i++)
        if (!entries_[i].duplicate) pictures.push_back({i + 1, entries_[i].key.source_hash, entries_[i].path});
    return pictures;
}

// --- config.yaml ---

namespace {

struct Option {
    const char* key;
    u16 DuckTextureOptions::*number;
    bool DuckTextureOptions::*flag;
    u32 DuckTextureOptions::*cache;
};
// clang-format off
#define NUMBER(name) {#name, &DuckTextureOptions::name, nullptr, nullptr}
#define FLAG(name) {#name, nullptr, &DuckTextureOptions::name, nullptr}
#define CACHE(name) {#name, nullptr, nullptr, &DuckTextureOptions::name}
const Option OPTIONS[] = {
    NUMBER(MaxVRAMWriteSplits), NUMBER(MaxVRAMWriteCoalesceWidth), NUMBER(MaxVRAMWriteCoalesceHeight),
    NUMBER(DumpTextureWidthThreshold), NUMBER(DumpTextureHeightThreshold), NUMBER(DumpVRAMWriteWidthThreshold),
    NUMBER(DumpVRAMWriteHeightThreshold), FLAG(DumpTexturePages), FLAG(DumpFullTexturePages),
    FLAG(DumpTextureForceAlphaChannel), FLAG(DumpVRAMWriteForceAlphaChannel), FLAG(DumpC16Textures),
    FLAG(ReducePaletteRange), FLAG(ConvertCopiesToWrites), FLAG(ReplacementScaleLinearFilter),
    CACHE(MaxHashCacheEntries), CACHE(MaxHashCacheVRAMUsageMB), CACHE(MaxReplacementCacheVRAMUsage)};
// clang-format on

template <typename T> bool read_number(const std::string& text, T& out) {
    T value = 0;
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), value);
    const bool good = !text.empty() && error == std::errc() && end == text.data() + text.size();
    if (good) out = value;
    return good;
}

bool read_flag(const std::string& text, bool& out) {
    const std::string word = lowered(text);
    const bool yes = word == "true" || word == "1" || word == "yes" || word == "on";
    const bool no = word == "false" || word == "0" || word == "no" || word == "off";
    if (yes || no) out = yes;
    return yes || no;
}

} // namespace

void DuckTexturePack::read_alias(const std::string& name, const std::string& target) {
    const std::optional<DuckTextureKey> key = duck_texture_parse_name(name);
    if (!key) return note("invalid alias key");
    const fs::path path = target;
    bool inside = !target.empty() && path.is_relative() && !path.has_root_path() && texture_image_extension(target);
    for (const fs::path& element : path) inside &= element != "..";
    if (!inside) return note("unsupported alias path");
    const std::string file = (fs::path(replacements_dir_) / path).lexically_normal().string();
    if (!file_exists(file)) return note("alias target missing");
    unnamed_.erase(file);
    if (!names_.count(duck_texture_stem(*key))) add_entry(*key, file);
}

void DuckTexturePack::read_config() {
    std::string text, line;
    const FileRead read = read_text_file((fs::path(root_) / "config.yaml").string(), text, 1 << 20);
    if (read == FileRead::missing) return;
    if (read == FileRead::failed) return note("config.yaml exceeds 1 MiB");
    std::istringstream lines(text);
    bool in_aliases = false;
    while (std::getline(lines, line)) {
        constexpr size_t LONGEST = 4096;
        const std::string content = trimmed(line);
        if (content.empty() || content[0] == '#') continue;
        const size_t colon = content.find(':');
        if (line.size() > LONGEST || colon == std::string::npos) {
            note(line.size() > LONGEST ? "oversized config.yaml line" : "unsupported config.yaml syntax");
            continue;
        }
        const std::string key = unquote(content.substr(0, colon));
        std::string value = unquote(content.substr(colon + 1));
        if (line[0] == ' ' || line[0] == '\t') {
            if (!in_aliases) {
                note("unsupported nested config.yaml option: " + key);
                continue;
            }
            if (value == "|" || value == "|-" || value == ">" || value == ">-") {
                const bool more = bool(std::getline(lines, line));
                const size_t indent = more ? line.find_first_not_of(" \t") : std::string::npos;
                if (indent == std::string::npos || indent < 4) {
                    note("unsupported alias block");
                    continue;
                }
                value = trimmed(line);
            }
            read_alias(key, value);
            continue;
        }
        in_aliases = key == "Aliases";
        if (in_aliases) continue;
        const Option* option =
            std::find_if(std::begin(OPTIONS), std::end(OPTIONS), [&](const Option& o) { return o.key == key; });
        if (option == std::end(OPTIONS))
            note("unsupported config.yaml option: " + key);
        else if (option->number && !read_number(value, options_.*option->number))
            note("invalid config.yaml integer: " + key);
        else if (option->flag && !read_flag(value, options_.*option->flag))
            note("invalid config.yaml boolean: " + key);
        else if (option->cache && !read_number(value, options_.*option->cache))
            note("invalid config.yaml cache limit: " + key);
    }
}

// Finds the pictures of packs that are named by hash, and tracks what the game uploads.
#include "textures/hash_pack.h"

#include "common/bytes.h"
#include "common/crc32.h"
#include "common/text.h"
#include "platform/files.h"

#include <cstdlib>
#include <filesystem>
#include <fmt/format.h>
#include <sstream>

namespace fs = std::filesystem;

// --- Names ---

namespace {

std::optional<u32> hex32(const std::string& text) {
    if (text.empty() || text.size() > 8 || text.find_first_not_of("0123456789abcdefABCDEF") != std::string::npos) return {};
    return u32(std::strtoul(text.c_str(), nullptr, 16));
}

std::optional<u64> key_of_file(const fs::path& path) {
    return lowered(path.extension().string()) == ".png" ? hd_texture_parse_key(path.stem().string()) : std::nullopt;
}

} // namespace

std::optional<u64> hd_texture_parse_key(const std::string& text) {
    const size_t dash = text.find('-');
    if (dash == std::string::npos) return {};
    const std::string palette = text.substr(dash + 1);
    const std::optional<u32> hash = hex32(text.substr(0, dash));
    const std::optional<u32> second = lowered(palette) == "index" ? ANY_PALETTE : hex32(palette);
    if (!hash || !second) return {};
    return u64(*hash) << 32 | *second;
}

u32 hd_texture_crc32_words_le(const u16* words, size_t count) {
    static_assert(std::endian::native == std::endian::little);
    return words && count ? crc32_compute(words, count * 2) : 0;
}

u32 hd_texture_hash_clut(const u16* vram, u32 x, u32 y, int mode) {
    if (!vram || mode > 1) return 0;
    u16 palette[256];
    const u32 count = mode ? 256 : 16;
    for (u32 i = 0; i < count; i++) palette[i] = vram[(y % VRAM_H) * VRAM_W + (x + i) % VRAM_W];
    return hd_texture_crc32_words_le(palette, count);
}

// --- Finding the pictures ---

namespace {

constexpr char FOLDER_SUFFIX[] = "-texture-replacements", HASHES[] = "Hashes.ini";

std::map<u64, std::string> read_aliases(const fs::path& file) {
    std::map<u64, std::string> aliases;
    std::string text, line;
    if (read_text_file(file.string(), text, 64 << 20) != FileRead::ok) return aliases;
    std::istringstream lines(text);
    while (std::getline(lines, line)) {
        line = trimmed(line);
        const size_t equals = line.find('=');
        if (line.empty() || line[0] == '#' || line[0] == '[' || equals == std::string::npos) continue;
        const std::optional<u64> key = hd_texture_parse_key(trimmed(line.substr(0, equals)));
        const std::string value = trimmed(line.substr(equals + 1));
        if (key && !value.empty()) aliases[*key] = value;
    }
    return aliases;
}

struct Layout {
    fs::path pictures, aliases;
    const char* wrong = nullptr;
};

Layout find_layout(const fs::path& root) {
    std::error_code error;
    std::vector<fs::path> folders;
    for (const fs::directory_entry& entry : fs::directory_iterator(root, error)) {
        if (entry.is_regular_file(error) && key_of_file(entry.path())) {
            const bool here = fs::is_regular_file(root / HASHES, error);
            return {root, (here ? root : root.parent_path()) / HASHES};
        }
        if (entry.is_directory(error) && lowered(entry.path().filename().string()).ends_with(FOLDER_SUFFIX))
            folders.push_back(entry.path());
    }
    if (!fs::is_regular_file(root / HASHES, error))
        return {{}, {}, "no numeric PNGs or Hashes.ini + replacement directory found"};
    if (folders.size() != 1) return {{}, {}, "pack root must contain exactly one *-texture-replacements directory"};
    return {folders[0], root / HASHES};
}

} // namespace

std::unique_ptr<HdTexturePack> HdTexturePack::open(const std::string& given, std::string* error) {
    const auto fail = [&](const std::string& why) {
        if (error) *error = why;
        return nullptr;
    };
    std::error_code problem;
    const fs::path root = fs::absolute(given, problem).lexically_normal();
    if (problem || !fs::is_directory(root, problem)) return fail("HD asset root is not a directory");
    const Layout layout = find_layout(root);
    if (layout.wrong) return fail(layout.wrong);

    const std::map<u64, std::string> aliases = read_aliases(layout.aliases);
    std::vector<fs::path> files;
    for (const fs::directory_entry& entry : fs::directory_iterator(layout.pictures, problem))
        if (entry.is_regular_file(problem) && key_of_file(entry.path())) files.push_back(entry.path());
    if (problem) return fail("failed to scan replacement directory");
    if (files.empty()) return fail("replacement directory has no numeric PNGs");
    std::sort(files.begin(), files.end()); // makes the order independent of the file system

    auto pack = std::make_unique<HdTexturePack>();
    for (const fs::path& file : files) {
        const u64 key = *key_of_file(file);
        const auto [known, added] = pack->entries_.try_emplace(key);
        Entry& entry = known->second;
        if (!added) {
            pack->ambiguous_ += !entry.ambiguous;
            entry.ambiguous = true;
            continue;
        }
        const auto alias = aliases.find(key);
        entry = {file.lexically_normal().string(), alias == aliases.end() ? "" : alias->second};
        pack->textures_.insert(u32(key >> 32));
    }
    u32 identity = 2166136261u;
    for (const auto& [key, entry] : pack->entries_)
        for (int shift = 0; shift < 64; shift += 8) identity = (identity ^ (key >> shift & 0xFF)) * 16777619u;
    pack->identity_ = identity ? identity : 1;
    return pack;
}

std::vector<ImageCache::Picture> HdTexturePack::pictures() const {
    std::vector<ImageCache::Picture> pictures;
    for (const auto& [key, entry] : entries_)
        if (!entry.ambiguous) pictures.push_back({key, key >> 32, entry.path});
    return pictures;
}

// --- Uploads ---

namespace {

std::vector<HdTexturePack::Fragment> uncovered_parts(const HdTexturePack::Fragment& f, const VramRect& cover) {
    std::vector<HdTexturePack::Fragment> remains;
    if (!f.at.overlaps(cover)) return {f};
    each_uncovered_part(f.at, cover, [&](const VramRect& part) {
        remains.push_back({part, f.src_x + part.x0 - f.at.x0, f.src_y + part.y0 - f.at.y0});
    });
    return remains;
}

void cut(std::vector<HdTexturePack::Fragment>& fragments, const VramRect& cover) {
    std::vector<HdTexturePack::Fragment> kept;
    for (const HdTexturePack::Fragment& f : fragments)
        for (const HdTexturePack::Fragment& piece : uncovered_parts(f, cover)) kept.push_back(piece);
    fragments = std::move(kept);
}

VramRect bounds_of(const std::vector<HdTexturePack::Fragment>& fragments) {
    VramRect bounds;
    for (const HdTexturePack::Fragment& f : fragments) bounds.add(f.at);
    return bounds;
}

} // namespace

void HdTexturePack::rebuild_index() {
    index_.clear();
    for (const auto& [serial, upload] : tracking_.uploads) index_.add(upload.bounds, serial);
}

u32 HdTexturePack::track_upload(u32 x, u32 y, u32 w, u32 h, const u16* pixels) {
    invalidate(x, y, w, h);
    const u64 serial = tracking_.next_serial++;
    Upload& upload = tracking_.uploads[serial] = {hd_texture_crc32_words_le(pixels, size_t(w) * h), w, h, {}, {}};
    // An upload that wraps around VRAM's edges has several parts.
    each_part(x, y, w, h, [&](const VramRect& part) {
        upload.fragments.push_back({part, (part.x0 - x) % VRAM_W, (part.y0 - y) % VRAM_H});
    });
    upload.bounds = bounds_of(upload.fragments);
    index_.add(upload.bounds, serial);
    if (has_texture(upload.hash)) places_.remember(vram_rect(x % VRAM_W, y % VRAM_H, w, h));
    return upload.hash;
}

void HdTexturePack::invalidate(u32 x, u32 y, u32 w, u32 h) {
    if (!w || !h || w > VRAM_W || h > VRAM_H) return;
    each_part(x, y, w, h, [&](const VramRect& part) {
        if (!index_.any(part)) return;
        for (u64 serial : index_.under(std::array{part})) {
            const auto at = tracking_.uploads.find(serial);
            if (!part.overlaps(at->second.bounds)) continue;
            cut(at->second.fragments, part);
            if (!at->second.fragments.empty()) continue;
            index_.remove(at->second.bounds, serial);
            tracking_.uploads.erase(at);
        }
    });
}

void HdTexturePack::reset_tracking() {
    tracking_.uploads.clear();
    index_.clear();
}

void HdTexturePack::restage(const u16* vram, const VramRect& replaced) {
    invalidate(u32(replaced.x0), u32(replaced.y0), u32(replaced.width()), u32(replaced.height()));
    const std::deque<VramRect> places = places_.all();
    for (const VramRect& area : places) {
        if (!area.overlaps(replaced)) continue;
        const std::vector<u16> words = vram_words(vram, area);
        if (has_texture(hd_texture_crc32_words_le(words.data(), words.size())))
            track_upload(area.x0, area.y0, area.width(), area.height(), words.data());
    }
}

void HdTexturePack::take_tracking(HdTexturePack& old) {
    tracking_ = std::move(old.tracking_);
    places_ = old.places_;
    rebuild_index();
}

int HdTexturePack::debug_uploads_at(u32 x, u32 y, std::string* json) const {
    int count = 0;
    const VramRect point = vram_rect(x, y, 1, 1);
    for (auto at = tracking_.uploads.rbegin(); at != tracking_.uploads.rend(); ++at) { // the latest first
        const auto& [serial, upload] = *at;
        for (const Fragment& f : upload.fragments) {
            if (!f.at.has(point)) continue;
            *json += fmt::format(
                R"({}{{"serial":{},"hash":"{:08x}","w":{},"h":{},"rect":[{},{},{},{}],"src":[{},{}],"in_pack":{}}})",
                count++ ? "," : "", serial, upload.hash, upload.width, upload.height, f.at.x0, f.at.y0, f.at.width(),
                f.at.height(), f.src_x, f.src_y, int(has_texture(upload.hash)));
            break;
        }
    }
    return count;
}

// --- Matching ---

static bool covers(const HdTexturePack::Upload& upload, const VramRect& area) {
    std::vector<HdTexturePack::Fragment> left = {{area, 0, 0}};
    for (const HdTexturePack::Fragment& f : upload.fragments) cut(left, f.at);
    return left.empty();
}

HdTexturePack::MatchResult HdTexturePack::match(const HdTextureDrawQuery& q, Match* out) const {
    const u32 per_word = q.texels_per_word();
    const auto ranges = [](u32 low, u32 high) { // texels wrap around at the page's end
        return high < low ? std::vector<std::pair<u32, u32>>{{low, 255}, {0, high}}
                          : std::vector<std::pair<u32, u32>>{{low, high}};
    };
    std::vector<VramRect> sampled;
    for (auto [v0, v1] : ranges(q.v_min, q.v_max))
        for (auto [u0, u1] : ranges(q.u_min, q.u_max))
            each_part(q.page_x + u0 / per_word, q.page_y + v0, u1 / per_word - u0 / per_word + 1, v1 - v0 + 1,
                      [&](const VramRect& part) { sampled.push_back(part); });

    const u32 palette = hd_texture_hash_clut(q.vram, q.clut_x, q.clut_y, q.mode);
    const Upload* found = nullptr;
    for (u64 serial : index_.under(sampled)) {
        const Upload& upload = tracking_.uploads.at(serial);
        auto entry = entries_.find(u64(upload.hash) << 32 | palette);
        if (entry == entries_.end() && q.mode != 2) entry = entries_.find(u64(upload.hash) << 32 | ANY_PALETTE);
        if (entry == entries_.end()) continue;
        if (!std::all_of(sampled.begin(), sampled.end(), [&](const VramRect& area) { return covers(upload, area); })) continue;
        if (entry->second.ambiguous || found) return AMBIGUOUS;
        found = &upload;
        *out = {entry->first, &entry->second, upload.width, upload.height, 0, 0};
    }
    if (!found) return NO_MATCH;
    const VramRect first = vram_rect((q.page_x + q.u_min / per_word) % VRAM_W, (q.page_y + q.v_min) % VRAM_H, 1, 1);
    for (const Fragment& f : found->fragments) {
        if (!f.at.has(first)) continue;
        out->src_x = first.x0 - f.at.x0 + f.src_x;
        out->src_y = first.y0 - f.at.y0 + f.src_y;
        break;
    }
    return MATCHED;
}

// --- What savestates keep ---

namespace {
constexpr u32 TRACKING_MAGIC = 0x31544448, TRACKING_VERSION = 1; // "HDT1"
constexpr u32 UPLOADS_MAX = 8192, FRAGMENTS_MAX = 0x40000;
constexpr size_t TRACKING_BYTES_MAX = 8 << 20;

// Returns true if any two fragments overlap. Goes from top to bottom, so that each fragment is only compared with those in the
// same rows.
bool overlap(std::vector<HdTexturePack::Fragment> fragments) {
    std::ranges::sort(fragments, {}, [](const HdTexturePack::Fragment& f) { return f.at.y0; });
    std::vector<VramRect> beside;
    for (const HdTexturePack::Fragment& f : fragments) {
        std::erase_if(beside, [&](const VramRect& above) { return above.y1 < f.at.y0; });
        if (std::ranges::any_of(beside, [&](const VramRect& other) { return other.overlaps(f.at); })) return true;
        beside.push_back(f.at);
    }
    return false;
}

bool is_valid(const HdTexturePack::Upload& u) {
    if (u.width - 1 >= VRAM_W || u.height - 1 >= VRAM_H || u.fragments.empty()) return false;
    for (const HdTexturePack::Fragment& f : u.fragments) {
        if (!f.at.valid() || !ALL_VRAM.has(f.at)) return false;
        if (f.src_x + f.at.width() > u.width || f.src_y + f.at.height() > u.height) return false;
    }
    return !overlap(u.fragments);
}
} // namespace

static void write_tracking(ByteWriter& out, u64 next_serial, const HdTexturePack::Uploads& uploads) {
    out.put_u32(TRACKING_MAGIC);
    out.put_u32(TRACKING_VERSION);
    out.put_u64(next_serial);
    out.put_u32(u32(uploads.size()));
    out.put_u32(0);
    for (const auto& [serial, u] : uploads) {
        out.put_u64(serial);
        out.put_u32(u.hash);
        out.put_u16(u16(u.width));
        out.put_u16(u16(u.height));
        out.put_u32(u32(u.fragments.size()));
        for (const HdTexturePack::Fragment& f : u.fragments)
            for (int value : {f.at.x0, f.at.y0, f.at.width(), f.at.height(), int(f.src_x), int(f.src_y)})
                out.put_u16(u16(value));
    }
}

std::vector<u8> HdTexturePack::save_tracking() const {
    size_t fragments = 0;
    for (const auto& [serial, upload] : tracking_.uploads) fragments += upload.fragments.size();
    ByteWriter size;
    write_tracking(size, tracking_.next_serial, tracking_.uploads);
    if (tracking_.uploads.size() > UPLOADS_MAX || fragments > FRAGMENTS_MAX || size.size() > TRACKING_BYTES_MAX) return {};
    std::vector<u8> data(size.size());
    ByteWriter out(data.data(), data.size());
    write_tracking(out, tracking_.next_serial, tracking_.uploads);
    return data;
}

std::optional<HdTexturePack::Tracking> HdTexturePack::parse_tracking(const u8* data, size_t size) {
    if (size > TRACKING_BYTES_MAX) return {};
    ByteReader in(data, size);
    Tracking tracking;
    const u32 magic = in.get_u32(), version = in.get_u32();
    tracking.next_serial = in.get_u64();
    const u32 count = in.get_u32(), reserved = in.get_u32();
    if (in.failed() || magic != TRACKING_MAGIC || version != TRACKING_VERSION || !tracking.next_serial || reserved ||
        count > UPLOADS_MAX)
        return {};
    for (u32 i = 0; i < count; i++) {
        Upload u = {};
        const u64 serial = in.get_u64();
        u.hash = in.get_u32();
        u.width = in.get_u16();
        u.height = in.get_u16();
        const u32 fragments = in.get_u32();
        for (u32 k = 0; k < fragments && !in.failed(); k++) {
            const u16 x = in.get_u16(), y = in.get_u16(), w = in.get_u16(), h = in.get_u16();
            Fragment f = {vram_rect(x, y, w, h), 0, 0};
            f.src_x = in.get_u16(), f.src_y = in.get_u16();
            u.fragments.push_back(f);
        }
        if (in.failed() || !is_valid(u) || !serial || serial >= tracking.next_serial) return {};
        u.bounds = bounds_of(u.fragments);
        if (!tracking.uploads.emplace(serial, std::move(u)).second) return {};
    }
    if (in.remaining()) return {};
    return tracking;
}

bool HdTexturePack::load_tracking(const u8* data, size_t size) {
    std::optional<Tracking> tracking = parse_tracking(data, size);
    if (!tracking) return false;
    tracking_ = std::move(*tracking);
    rebuild_index();
    return true;
}

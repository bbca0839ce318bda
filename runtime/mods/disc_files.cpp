// Reads files of the mounted disc, including the plan's changes, and determines which disc that is.
#include "runtime/core/game_start.h"
#include "runtime/disc/iso_reader.h"
#include "runtime/mods/mod_runtime_local.h"
#include "runtime/netplay/netplay.h"

#include <algorithm>
#include <optional>

using namespace PSXTovelV4;
namespace fs = std::filesystem;

enum : u32 { LARGEST_FILE = 737280000, PROGRESS_STEP = 2 << 20 };

// --- Which disc ---

static void (*s_progress_hook)();
static const char* (*s_mounted_path)();
static int (*s_mounted_number)();

void PSXTovelV4::mod_runtime_set_progress_hook(void (*hook)()) { s_progress_hook = hook; }

void PSXTovelV4::mod_runtime_set_mounted_disc_resolver(const char* (*path)(), int (*number)()) {
    s_mounted_path = path;
    s_mounted_number = number;
}

int psx_mod_mounted_disc() { return s_mounted_number ? s_mounted_number() : 0; }

static fs::path mounted_disc() {
    const fs::path &ours = mods().effective_disc, &stock = mods().measured_disc;
    if (!s_mounted_path) return ours.empty() ? stock : ours;
    const char* path = s_mounted_path();
    std::error_code problem;
    if (!path || !*path) return {};
    return !ours.empty() && fs::equivalent(path, stock, problem) ? ours : fs::path(path);
}

// --- Reading ---

static bool read_sector(PS1::ISOReader& disc, u32 sector, u8* data) {
    u8 raw[RAW_SECTOR_SIZE];
    if (!disc.ReadRawSector(sector, raw)) {
        if (!disc.ReadSector(sector, data)) return false;
        patch_user_data(sector, data);
        return !mods().disc.rejected;
    }
    const bool is_mode1 = raw[15] == 1;
    if (!is_mode1 && (raw[15] != 2 || raw[18] & 0x20)) return false; // files don't have such sectors
    patch_raw_sector(sector, raw);
    if (is_mode1) patch_user_data(sector, raw + 16);
    std::copy_n(raw + (is_mode1 ? 16 : 24), USER_DATA_SIZE, data);
    return !mods().disc.rejected;
}

// Finds a file on the mounted disc. Returns null on success, or an error message.
static const char* open_file(const std::string& path, PS1::ISOReader& disc, PS1::ISOFileEntry& entry) {
    const fs::path image = mods().initialized ? mounted_disc() : fs::path();
    if (image.empty()) return "no disc mounted";
    if (!disc.Open(image.string())) return "cannot open disc";
    const auto read = [&](u32 sector, u8* data) { return read_sector(disc, sector, data); };
    const std::optional<PS1::ISOFileEntry> found = PS1::find_disc_file(read, path);
    if (!found || found->directory) return "not found on the disc";
    entry = *found;
    return nullptr;
}

static bool is_fit(const PS1::ISOFileEntry& entry) { return entry.size && entry.size <= LARGEST_FILE; }

// Reads a file and passes the data of each sector to `take`. Returns the number of the first sector that
// couldn't be read, if any.
template <typename Take>
static std::optional<u32> read_file(PS1::ISOReader& disc, const PS1::ISOFileEntry& entry, const Take& take) {
    for (u32 at = 0; at < entry.size; at += USER_DATA_SIZE) {
        if (s_progress_hook && at % PROGRESS_STEP == 0) s_progress_hook();
        u8 data[USER_DATA_SIZE];
        if (!read_sector(disc, entry.lba + at / USER_DATA_SIZE, data)) return entry.lba + at / USER_DATA_SIZE;
        take(at, data);
    }
    if (s_progress_hook) s_progress_hook();
    return {};
}

int psx_mod_disc_file_extent(const char* path, u32* sector, u32* size) {
    PS1::ISOReader disc;
    PS1::ISOFileEntry entry;
    if (!path || open_file(path, disc, entry) || !is_fit(entry)) return 0;
    *sector = entry.lba;
    *size = entry.size;
    return 1;
}

int psx_mod_read_disc_file(const char* path, u8* out, u32 capacity, u32* size) {
    PS1::ISOReader disc;
    PS1::ISOFileEntry entry;
    if (!path || open_file(path, disc, entry) || !is_fit(entry)) return 0;
    if (out || capacity) {
        if (!out || capacity < entry.size) return 0;
        const auto copy = [&](u32 at, const u8* data) {
            std::copy_n(data, std::min(entry.size - at, USER_DATA_SIZE), out + at);
        };
        if (read_file(disc, entry, copy)) return 0;
    }
    *size = entry.size;
    return 1;
}

bool PSXTovelV4::mod_runtime_read_disc_file_sectors(const std::string& path, u32 maximum, std::vector<u8>& out, u32& sector,
                                                    u32& size, std::string* error) {
    out.clear();
    PS1::ISOReader disc;
    PS1::ISOFileEntry entry;
    if (const char* problem = open_file(path, disc, entry)) return set_error(error, path + ": " + problem);
    if (!is_fit(entry) || (maximum && entry.size > maximum))
        return set_error(error, path + ": unsupported size " + std::to_string(entry.size));
    const auto append = [&](u32, const u8* data) { out.insert(out.end(), data, data + USER_DATA_SIZE); };
    if (const std::optional<u32> bad = read_file(disc, entry, append)) {
        out.clear();
        return set_error(error, path + ": unreadable sector " + std::to_string(*bad));
    }
    sector = entry.lba;
    size = entry.size;
    return true;
}

// --- Which disc the game wants ---

static PsxModDiscRequest s_request;
static const ModResolution::Plugin* s_request_owner;

int psx_mod_set_disc_request_provider(PsxModDiscRequest provider) {
    if (provider && (!mods().activating || !mods().scope.plugin || psx_netplay_active())) return 0;
    s_request = provider;
    s_request_owner = mods().scope.plugin;
    return 1;
}

int PSXTovelV4::mod_runtime_disc_request(u32* flags) {
    *flags = 0;
    if (!s_request || !has_plan() || psx_netplay_active() || !game_has_started()) return 0;
    return as_plugin(*s_request_owner, nullptr, [&] { return s_request(flags); });
}

// Finds the files that belong to a slot, and reads what is in them.
#include "common/bytes.h"
#include "common/log.h"
#include "platform/drives.h"
#include "platform/files.h"
#include "runtime/gpu/display.h"
#include "runtime/state/savestate_local.h"
#include "runtime/state/sections.h"
#include "runtime/state/state_file.h"
#include "runtime/state/state_polls.h"

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <sys/stat.h>

namespace {

constexpr char DISC[] = "_disc";

struct Slots {
    bool configured, open = true;
    StateIdentity identity;
    std::string folder, disc, content; // `disc` and `content` are parts of the file names
    StateHome home;
} s_slots;

std::string file_of(int slot, const char* extension) {
    if (!s_slots.configured || !s_slots.open || slot < 0 || slot >= STATE_SLOTS) return {};
    char entry[16], number[16];
    snprintf(entry, sizeof entry, "state_%08X", s_slots.identity.entry_pc);
    snprintf(number, sizeof number, "_slot%02d.", slot);
    return s_slots.folder + (s_slots.folder.empty() ? "" : "/") + entry + s_slots.disc + s_slots.content + number + extension;
}

} // namespace

// --- Paths ---

void savestate_configure(const std::string& root, u32 bios_checksum, u32 entry_pc, const std::string& bios_token,
                         u32 openbios_wordsum, const std::string& game) {
    state_polls_start();
    s_slots.configured = true;
    s_slots.identity = {bios_checksum, entry_pc};
    s_slots.folder = root;
    while (s_slots.folder.size() > 1 && s_slots.folder.ends_with('/')) s_slots.folder.pop_back();
    if (root.empty()) return;
    const std::string old_folder = bios_token.empty() ? "" : s_slots.folder;
    for (const std::string& part : {bios_token, game})
        if (!part.empty()) s_slots.folder += "/" + part;
    s_slots.home.path = std::filesystem::path(root).parent_path();
    const auto prepare = [=, folder = s_slots.folder, has_others = !s_slots.disc.empty()](Slots& found) {
        if (!old_folder.empty()) move_old_states(old_folder, openbios_wordsum);
        std::error_code error;
        std::filesystem::create_directories(folder, error);
        if (error) log_warn("cannot create the savestates folder %s: %s", folder.c_str(), error.message().c_str());
        found.home.drive = drive_of(folder);
        found.home.id = folder_id(found.home.path);
        share_states_of_first_disc(folder, has_others);
    };
    ask_drive(s_slots.folder, s_slots, prepare);
}

void savestate_set_disc_scope(int disc) { s_slots.disc = disc > 0 ? DISC + std::to_string(disc) : ""; }
int savestate_disc_scope() { return s_slots.disc.empty() ? 0 : atoi(s_slots.disc.c_str() + strlen(DISC)); }
void savestate_set_program(u64 checksum) { g_state_program = checksum; }

bool savestate_set_content_scope(const std::string& digest) {
    const bool is_digest = digest.size() == 64 && digest.find_first_not_of("0123456789abcdef") == std::string::npos;
    const bool open = digest.empty() || is_digest;
    const std::string content = is_digest ? "_mods_" + digest : "";
    if (open != s_slots.open || content != s_slots.content) savestate_cancel_requests();
    s_slots.open = open;
    s_slots.content = content;
    return open;
}

bool state_slots_configured() { return s_slots.configured; }
bool state_slots_open() { return s_slots.open; }
StateIdentity state_identity() { return s_slots.identity; }
void savestate_get_integrity(u32* bios_checksum, u32* entry_pc) {
    *bios_checksum = s_slots.identity.bios_checksum;
    *entry_pc = s_slots.identity.entry_pc;
}
const StateHome& state_home() { return s_slots.home; }

std::string savestate_slot_path(int slot) { return file_of(slot, "pst"); }
std::string state_thumbnail_path(int slot) { return file_of(slot, "thumb"); }
std::string state_textures_path(int slot) { return file_of(slot, "hdres"); }

// --- Contents ---

// Returns false while the drive of the slots doesn't answer, or only answers with errors. The game continues, but the content
// of the slots isn't known.
bool savestates_can_be_read() {
    const std::string path = savestate_slot_path(0);
    std::error_code ignored;
    return drive_answers(path) && std::filesystem::status(path, ignored).type() != std::filesystem::file_type::none;
}

bool savestate_slot_exists(int slot) { return savestates_can_be_read() && file_size(savestate_slot_path(slot)) > 0; }

i64 savestate_slot_mtime(int slot) {
    struct stat info;
    return savestates_can_be_read() && stat(savestate_slot_path(slot).c_str(), &info) == 0 ? i64(info.st_mtime) : 0;
}

std::string make_state_folder(const std::string& state_path, const StateHome& home) {
    const std::filesystem::path folder = std::filesystem::path(state_path).parent_path();
    std::error_code problem;
    if (!std::filesystem::exists(folder, problem)) {
        if (drive_of(folder) != home.drive) return folder.string() + ": the drive was removed";
        if (folder_id(home.path) != home.id) return folder.string() + ": the folder no longer exists";
    }
    std::filesystem::create_directories(folder, problem);
    return problem ? "can't create " + folder.string() + ": " + problem.message() : "";
}

bool savestate_read_slot(int slot, std::vector<u8>& out) {
    return savestates_can_be_read() && read_file(savestate_slot_path(slot), out, 64 << 20) == FileRead::ok;
}

bool savestate_write_slot(int slot, const void* data, size_t size) {
    const std::string path = savestate_slot_path(slot);
    if (!size || path.empty() || !make_state_folder(path, s_slots.home).empty()) return false;
    if (!write_file_atomic(path, data, size)) return false;
    std::error_code ignored;
    // The picture and the textures belong to the state that was in the slot before.
    for (const std::string& other : {state_thumbnail_path(slot), state_textures_path(slot)})
        std::filesystem::remove(other, ignored);
    return true;
}

std::vector<u8> state_file_start(const std::string& path) {
    std::vector<u8> start(2048);
    FILE* file = path.empty() ? nullptr : fopen(path.c_str(), "rb");
    start.resize(file ? fread(start.data(), 1, start.size(), file) : 0);
    if (file) fclose(file);
    return start;
}

static bool fits(const std::vector<u8>& start, std::string* reason) {
    if (!start.empty())
        return boot_state_check_buffer(start.data(), start.size(), s_slots.identity.bios_checksum, s_slots.identity.entry_pc,
                                       reason);
    if (reason) *reason = s_slots.configured ? "missing" : "not_configured";
    return false;
}

bool savestate_slot_compatible(int slot, std::string* reason) {
    return fits(state_file_start(savestate_slot_path(slot)), reason);
}

const SlotFault* savestate_slot_fault(int slot) {
    static constexpr SlotFault OTHER_MEMORY = {"8 MIB MEMORY", "Cannot load: saved with 8 MiB of memory", false},
                               USUAL_MEMORY = {"2 MIB MEMORY", "Cannot load: saved without 8 MiB of memory", false},
                               OTHER_MODS = {"OTHER MODS", "Cannot load: saved with other mods", false},
                               OTHER_VERSION = {"OTHER VERSION", "Cannot load: saved by another version of psxtovel", false},
                               OTHER_BIOS = {"OTHER BIOS", "Cannot load: saved with another BIOS or BIOS version", false},
                               OTHER_GAME = {"OTHER GAME", "Cannot load: saved in another game", false},
                               NO_STATE = {"DAMAGED", "Cannot load: the file is damaged", false},
                               OTHER_PROGRAM = {"OTHER PROGRAM",
                                                "Saved in another version of this game. Load it again to try it anyway.", true};
    const std::vector<u8> start = state_file_start(savestate_slot_path(slot));
    std::string reason;
    if (fits(start, &reason)) {
        const u64 program = boot_state_program(start.data(), start.size());
        return program && g_state_program && program != g_state_program ? &OTHER_PROGRAM : nullptr;
    }
    const auto says = [&](const char* what) { return reason.find(what) != reason.npos; };
    if (start.empty()) return nullptr;
    if (says("main_ram=")) return says("main_ram=8") ? &OTHER_MEMORY : &USUAL_MEMORY;
    if (says("memory_layout")) return &OTHER_MODS; // mods have allocated another amount of memory
    if (says("magic=") || says("truncated") || says("too_large")) return &NO_STATE;
    if (says("entry=")) return &OTHER_GAME;
    return says("bios=") && !says("version=") && !says("codegen") ? &OTHER_BIOS : &OTHER_VERSION;
}

std::string savestate_slot_elsewhere(int slot) {
    char first[16], last[16];
    snprintf(first, sizeof first, "state_%08X", s_slots.identity.entry_pc);
    snprintf(last, sizeof last, "_slot%02d.pst", slot);
    std::string found;
    if (!savestates_can_be_read()) return "";
    std::error_code error;
    for (std::filesystem::directory_iterator at(s_slots.folder, error), end; !error && at != end; at.increment(error)) {
        const std::string name = at->path().filename();
        if (!name.starts_with(first) || !name.ends_with(last)) continue;
        const std::string scope = name.substr(strlen(first), name.size() - strlen(first) - strlen(last));
        if (scope == s_slots.disc + s_slots.content) return ""; // the slot isn't empty
        if (scope.ends_with(s_slots.content) && scope.starts_with(DISC))
            found = "ON DISC " + std::to_string(atoi(scope.c_str() + strlen(DISC)));
        else if (found.empty())
            // The disc is unknown if the state was saved when the title's description had only one disc.
            found = scope == s_slots.content ? "DISC UNKNOWN" : "OTHER MODS";
    }
    return found;
}

// --- Pictures ---

static constexpr u32 THUMBNAIL_MAGIC = 0x48545350; // "PSTH"
static constexpr size_t THUMBNAIL_HEADER = 12, THUMBNAIL_BYTES = THUMBNAIL_HEADER + sizeof StateThumbnail::pixels;

void savestate_capture_thumb(StateThumbnail& out) { gpu_display_thumbnail(out.pixels, out.WIDTH, out.HEIGHT); }

std::vector<u8> state_thumbnail_file(const StateThumbnail& thumbnail) {
    std::vector<u8> file(THUMBNAIL_BYTES);
    ByteWriter writer(file.data(), file.size());
    writer.put_u32(THUMBNAIL_MAGIC);
    writer.put_u32(thumbnail.WIDTH);
    writer.put_u32(thumbnail.HEIGHT);
    writer.value(thumbnail.pixels);
    return file;
}

bool savestate_read_thumb(int slot, StateThumbnail& out) {
    std::vector<u8> file;
    const std::string path = state_thumbnail_path(slot);
    if (path.empty() || read_file(path, file, THUMBNAIL_BYTES) != FileRead::ok) return false;
    ByteReader in(file.data(), file.size());
    if (in.get_u32() != THUMBNAIL_MAGIC || in.get_u32() != out.WIDTH || in.get_u32() != out.HEIGHT) return false;
    in.value(out.pixels);
    return in.finished();
}

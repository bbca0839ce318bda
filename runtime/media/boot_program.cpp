#include "runtime/media/boot_program.h"

#include "common/text.h"
#include "platform/drives.h"
#include "platform/files.h"
#include "runtime/core/dispatch.h"
#include "runtime/core/game_start.h"
#include "runtime/devices/cdrom/cdrom.h"
#include "runtime/disc/exe_file.h"
#include "runtime/disc/iso_reader.h"
#include "runtime/memory/code_tracking.h"
#include "runtime/memory/memory.h"

#include <algorithm>
#include <fstream>
#include <span>

namespace fs = std::filesystem;

// --- On the disc ---

// Returns the file that SYSTEM.CNF names in its line "BOOT = cdrom:\NAME;1". The file may be in any folder.
static std::string read_boot_name(PS1::ISOReader& disc) {
    char text[2048] = {};
    disc.ReadFile("SYSTEM.CNF", text, sizeof text - 1);
    const size_t device = lowered(std::string(text)).find("cdrom:");
    if (device == std::string::npos) return {};
    const char* name = text + device + 6;
    name += strspn(name, "\\/");
    return std::string(name, strcspn(name, "\t\n\r ;"));
}

// Reads the program's file from its start until `bytes` is full. Returns the number of bytes read.
static u64 read_program(const BootProgram& program, std::span<u8> bytes) {
    if (program.disc.empty()) {
        if (!is_file_or_drive(program.file)) return 0;
        std::ifstream file(program.file, std::ios::binary);
        return u64(file.read(reinterpret_cast<char*>(bytes.data()), i64(bytes.size())).gcount());
    }
    PS1::ISOReader disc;
    return disc.Open(program.disc.string()) ? disc.ReadFile(program.file, bytes.data(), bytes.size()) : 0;
}

static bool read_header(BootProgram& program) {
    u8 start[EXE_HEADER_BYTES];
    ExeHeader header;
    if (program.file.empty() || read_exe_header({start, read_program(program, start)}, g_psx_ram_size, header)) return false;
    program.entry = header.entry;
    program.load_address = header.load_address;
    program.size = header.size;
    return true;
}

// Returns the loader's own bytes from the game's entry point on. As long as RAM still holds these bytes, the
// game hasn't been loaded.
static std::vector<u8> read_covered(const BootProgram& loader, u32 entry) {
    const u32 offset = entry - loader.load_address;
    if (offset >= loader.size) return {};
    std::vector<u8> file(EXE_HEADER_BYTES + loader.size);
    file.resize(read_program(loader, file));
    return {file.begin() + std::min<i64>(EXE_HEADER_BYTES + offset, i64(file.size())), file.end()};
}

static BootProgram look_for_program(const fs::path& path, const fs::path& described) {
    PS1::ISOReader disc;
    if (!disc.Open(path.string())) return {};
    const std::string name = read_boot_name(disc);
    BootProgram booted = {name.empty() ? "PSX.EXE" : name, 0, 0, 0, path, {}};
    const bool boots = read_header(booted);
    const std::string wanted = described.filename().string();
    if (boots && same_in_any_case(booted.file.substr(booted.file.find_last_of("/\\") + 1), wanted)) return booted;

    // The copy on the disc is preferred, because another edition of the game may begin at another address.
    BootProgram loaded = {wanted, 0, 0, 0, path, {}}, local = {described.string(), 0, 0, 0, {}, {}};
    if (read_header(loaded)) {
        if (boots) loaded.loader = read_covered(booted, loaded.entry);
        return loaded;
    }
    return read_header(local) ? local : boots ? booted : BootProgram();
}

BootProgram find_boot_program(const fs::path& path, const fs::path& described) {
    BootProgram program = {};
    ask_drive(path, program, [=](BootProgram& found) { found = look_for_program(path, described); });
    return program;
}

std::vector<u8> read_boot_program(const BootProgram& program) {
    std::vector<u8> file;
    if (program.file.empty()) return file;
    ask_drive(program.disc.empty() ? program.file : program.disc.string(), file, [program](std::vector<u8>& found) {
        found.resize(EXE_HEADER_BYTES + std::min<u32>(program.size, RAM_BYTES_MAX));
        if (read_program(program, found) != found.size()) found.clear();
    });
    return file;
}

// --- In memory ---

static BootProgram s_program;
static bool s_known; // whether psx_program_loaded was called for s_program

const BootProgram& boot_program() { return s_program; }
bool is_own_title(const BootProgram& program) { return fs::path(program.file).filename() == TITLE_PROGRAM; }
bool boot_program_is_own_title() { return is_own_title(s_program); }

static bool game_is_there() {
    const std::vector<u8>& loader = s_program.loader;
    const u32 at = s_program.entry & g_psx_ram_mask;
    const size_t size = std::min<size_t>(loader.size(), g_psx_ram_size - at);
    return !size || memcmp(memory_get_ram_ptr() + at, loader.data(), size);
}

static void game_starts(CPUState*) {
    s_known = true;
    const u32 at = s_program.load_address & g_psx_ram_mask;
    psx_program_loaded(s_program.load_address, memory_get_ram_ptr() + at, std::min(s_program.size, g_psx_ram_size - at));
    dirty_ram_clear_image_baseline();
    if (boot_program_is_own_title())
        memory_clear_low_boot_scratch(); // the game relies on zeros where the kernel leaves a copy of its vectors
    cdrom_notify_game_started();
}

std::string boot_program_fingerprint(const BootProgram& program) {
    const std::vector<u8> file = read_boot_program(program);
    return file.empty() ? "" : sha256_text(file).substr(0, 16);
}

bool disc_is_damaged() { return cdrom_found_damage() || (cdrom_has_disc() && read_boot_program(s_program).empty()); }

// Uses the code from the program's file, because the RAM in a savestate may have changed since the program was loaded.
void boot_program_was_restored() {
    if (s_known || !game_has_started()) return;
    const std::vector<u8> file = read_boot_program(s_program);
    if (file.empty()) return;
    psx_program_loaded(s_program.load_address, file.data() + EXE_HEADER_BYTES, u32(file.size()) - EXE_HEADER_BYTES);
    overlay_watch_invalidate_after_ram_restore();
    s_known = true;
}

void expect_boot_program(const BootProgram& program) {
    s_program = program;
    s_known = false;
    game_start_call(game_is_there, game_starts);
    game_start_expect(program.entry);
}

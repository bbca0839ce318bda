#include "runtime/host/boot_program.h"

#include "common/text.h"
#include "runtime/core/dispatch.h"
#include "runtime/devices/cdrom/cdrom.h"
#include "runtime/diagnostics/dispatch_trace.h"
#include "runtime/disc/exe_file.h"
#include "runtime/disc/iso_reader.h"
#include "runtime/memory/code_tracking.h"
#include "runtime/memory/memory.h"

#include <algorithm>

// --- On the disc ---

// The file that "BOOT = cdrom:\NAME;1" names in SYSTEM.CNF, in any folder.
static std::string read_boot_name(PS1::ISOReader& disc) {
    char text[2048] = {};
    disc.ReadFile("SYSTEM.CNF", text, sizeof text - 1);
    const size_t device = lowered(std::string(text)).find("cdrom:");
    if (device == std::string::npos) return {};
    const char* name = text + device + 6;
    name += strspn(name, "\\/");
    return std::string(name, strcspn(name, "\t\n\r ;"));
}

BootProgram find_boot_program(const std::filesystem::path& path) {
    BootProgram program = {};
    PS1::ISOReader disc;
    if (!disc.Open(path.string())) return program;
    std::string name = read_boot_name(disc);
    if (name.empty()) name = "PSX.EXE";
    u8 start[EXE_HEADER_BYTES];
    ExeHeader header;
    const u64 length = disc.ReadFile(name, start, sizeof start);
    if (!read_exe_header({start, length}, g_psx_ram_size, header))
        program = {name, header.entry, header.load_address, header.size, path};
    return program;
}

// --- In memory ---

static BootProgram s_program;
static bool s_known; // its text, to the runtime

bool boot_program_is_own_title() { return s_program.file == "SLZZ_090.17"; }

static void game_has_started(CPUState*) {
    s_known = true;
    const u32 at = s_program.load_address & g_psx_ram_mask;
    psx_program_loaded(s_program.load_address, memory_get_ram_ptr() + at,
                       std::min(s_program.size, g_psx_ram_size - at));
    dirty_ram_clear_image_baseline();
    if (boot_program_is_own_title())
        memory_clear_low_boot_scratch(); // it counts on zeros where the kernel leaves its vectors' copy
    cdrom_notify_game_started();
}

// Empty when it can't be read.
static std::vector<u8> read_program() {
    if (s_program.file.empty()) return {};
    std::vector<u8> file(EXE_HEADER_BYTES + std::min<u32>(s_program.size, RAM_BYTES_MAX));
    PS1::ISOReader disc;
    if (!disc.Open(s_program.disc.string()) ||
        disc.ReadFile(s_program.file, file.data(), file.size()) != file.size())
        return {};
    return file;
}

std::string boot_program_fingerprint() {
    const std::vector<u8> file = read_program();
    return file.empty() ? "" : sha256_text(file).substr(0, 16);
}

// What the state holds has changed since the program was loaded: its text comes from the disc.
void boot_program_was_restored() {
    if (s_known || !fntrace_is_game_started()) return;
    const std::vector<u8> file = read_program();
    if (file.empty()) return;
    psx_program_loaded(s_program.load_address, file.data() + EXE_HEADER_BYTES,
                       u32(file.size()) - EXE_HEADER_BYTES);
    overlay_watch_invalidate_after_ram_restore();
    s_known = true;
}

void expect_boot_program(const BootProgram& program) {
    s_program = program;
    s_known = false;
    fntrace_on_game_start(game_has_started);
    fntrace_set_game_range(program.entry);
}

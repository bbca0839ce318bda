// Runs the guest's program: reads its file, boots the kernel until the program can start, and ends the run.
#include "common/log.h"
#include "openbios_symbols.h"
#include "platform/files.h"
#include "runtime/core/cycles.h"
#include "runtime/core/dispatch.h"
#include "runtime/core/events.h"
#include "runtime/core/game_start.h"
#include "runtime/core/interrupts.h"
#include "runtime/core/run_loop.h"
#include "runtime/core/traps.h"
#include "runtime/disc/exe_file.h"
#include "runtime/interpreter/lockstep.h"
#include "runtime/memory/memory.h"
#include "runtime/reports/kernel_fault.h"
#include "runtime/reports/quit.h"
#include "runtime/state/savestate.h"
#include "runtime/state/self_check.h"
#include "runtime/state/state_file.h"
#include "tools/run_exe/run_exe.h"

static struct : ExeHeader {
    std::vector<u8> file;
    const u8* body() const { return file.data() + EXE_HEADER_BYTES; }
} s_program;
// Entry point of the running program. States are only valid for the program that they were saved with.
static u32 s_entry_pc;
static int s_exit_code;
static u64 s_last_cycle;

int read_program(Start& start) {
    const char* path = g_options.program;
    if (!path) return GO_ON;
    std::string error;
    if (read_file(path, s_program.file, EXE_HEADER_BYTES + u32(RAM_BYTES_MAX), &error) != FileRead::ok)
        refuse("cannot read program", error.c_str());
    if (const char* fault = read_exe_header(s_program.file, g_psx_ram_size, s_program)) refuse(fault, path);
    if (s_program.size > s_program.file.size() - EXE_HEADER_BYTES) refuse("program is truncated", path);
    if (!s_program.stack) s_program.stack = 0x801FFF00;
    start.title.entry_pc = s_entry_pc = s_program.entry;
    return GO_ON;
}

int expect_disc_program(Start& start) {
    if (g_options.program) return GO_ON; // this program is started instead of the disc's
    const int result = expect_game(start);
    s_entry_pc = boot_program().entry;
    return result;
}

// --- Start-up ---

static void stop_here(CPUState*, void*) { psx_stop_guest(); }

static void boot_kernel(CPUState* cpu) {
    psx_set_stop_address(0, OPENBIOS_boot_file_step, stop_here, nullptr);
    psx_scheduler_run(cpu);
    psx_set_stop_address(0, 0, nullptr, nullptr);
}

static void start_program(CPUState* cpu) {
    psx_host_write_block(s_program.load_address, s_program.body(), s_program.size);
    for (u32 i = 0; i < s_program.bss_size; i++) psx_host_write_byte(s_program.bss + i, 0);
    psx_program_loaded(s_program.load_address, s_program.body(), s_program.size);
    game_start_expect(s_program.entry);
    cpu->gpr[4] = 1;
    cpu->gpr[5] = 0;
    cpu->gpr[28] = s_program.gp;
    cpu->gpr[29] = cpu->gpr[30] = s_program.stack;
    cpu->gpr[31] = OPENBIOS_program_ended;
    psx_scheduler_resume_at(s_program.entry);
}

static void load_state(CPUState* cpu, const char* path) {
    StateBytes file;
    std::string error;
    if (read_file(path, file, 64 << 20, &error) != FileRead::ok) refuse("cannot read state", error.c_str());
    s_entry_pc = boot_state_entry_pc(file.data(), file.size());
    if (s_program.size) psx_program_loaded(s_program.load_address, s_program.body(), s_program.size);
    if (!boot_state_load_buffer(file.data(), file.size(), memory_get_bios_checksum(), s_entry_pc, cpu))
        refuse("cannot use state", path);
    g_state_hooks->loaded();
    press_buttons();
    psx_scheduler_resume_at(cpu->pc);
}

int reach_program(Start& start) {
    u64 begin = 0;
    if (g_options.load) {
        load_state(start.cpu, g_options.load);
        begin = psx_get_cycle_count() - interrupts_get_cycles_since_vblank(); // start of the frame in which the state was saved
    } else if (g_options.program) {
        boot_kernel(start.cpu);
        begin = psx_get_cycle_count();
    }
    if (g_options.seconds > 0) s_last_cycle = begin + u64(g_options.seconds * CYCLES_PER_SECOND);
    return GO_ON;
}

// --- The end ---

// Ends the run, and saves the state if an option asks for it. `cpu` must hold all of the guest's registers. `pc` is the address
// at which the guest would continue.
static void end_run(CPUState* cpu, u32 pc) {
    CPUState state = *cpu;
    state.pc = pc;
    if (g_options.save && !boot_state_save(&state, memory_get_bios_checksum(), s_entry_pc, g_options.save))
        refuse("cannot write", g_options.save);
    psx_stop_guest();
}

static void program_has_ended(CPUState* cpu, void*) {
    kernel_fault_report(cpu);
    s_exit_code = int(cpu->gpr[2] & 0xFF);
    end_run(cpu, cpu->pc);
}

// Warns if the guest doesn't return from its exception handler, for example because it has overwritten the kernel's handler.
void warn_about_hanging_guest() {
    enum { A_SECOND = 60 }; // frames
    static int s_frames_inside;
    const bool is_at_vector = (physical_address(g_guest_place.pc) & ~0xFu) == 0x80; // after a fault or a call of the kernel
    s_frames_inside = psx_get_in_exception() || is_at_vector ? s_frames_inside + 1 : 0;
    if (s_frames_inside == A_SECOND && g_options.debug_port < 0) // while debugging, the guest may be stopped there on purpose
        log_warn("the guest hangs: it has been in its exception handler for a second, at 0x%08X", g_guest_place.pc);
}

void end_when_time_is_up() {
    if (!s_last_cycle || psx_get_cycle_count() < s_last_cycle) return;
    s_exit_code = EXIT_TIMEOUT;
    // The run stops at the next poll, because the guest's registers may not be in the context here.
    psx_poll_soon();
    if (psx_get_cycle_count() >= s_last_cycle + CYCLES_PER_SECOND) psx_stop_guest(); // the guest never gets to a poll
}

int run_guest(const Start& start) {
    if (session_quit_requested()) return EXIT_SUCCESS; // the window was closed while the kernel booted
    psx_poll_add([](CPUState* cpu, u32 pc) {
        if (s_exit_code == EXIT_TIMEOUT) end_run(cpu, pc);
    });
    if (g_options.self_check) psx_selfcheck_start(60);
    if (g_options.lockstep) ls_set_window(0, ~0u);
    psx_set_stop_address(0, OPENBIOS_program_ended, program_has_ended, nullptr);
    if (start.bios == OWN_BIOS) kernel_fault_watch(OPENBIOS_system_error);
    if (g_options.program && !g_options.load) start_program(start.cpu);
    if (!psx_scheduler_run(start.cpu)) trap_jump_to_null(start.cpu);
    return session_quit_requested() ? EXIT_SUCCESS : s_exit_code;
}

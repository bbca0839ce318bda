// Runs one PS-X EXE on the runtime: its console output is ours, and so is its exit code.
#include "common/bytes.h"
#include "common/crc32.h"
#include "common/png.h"
#include "common/sha256.h"
#include "common/text.h"
#include "openbios_symbols.h"
#include "platform/clock.h"
#include "platform/files.h"
#include "runtime/core/cycles.h"
#include "runtime/core/dispatch.h"
#include "runtime/core/events.h"
#include "runtime/core/interrupts.h"
#include "runtime/core/run_loop.h"
#include "runtime/core/traps.h"
#include "runtime/debug_server/debug_server.h"
#include "runtime/devices/cdrom/cdrom.h"
#include "runtime/devices/memcard/memcard.h"
#include "runtime/devices/sio/pads.h"
#include "runtime/devices/spu/spu.h"
#include "runtime/diagnostics/crash_report.h"
#include "runtime/diagnostics/dispatch_trace.h"
#include "runtime/diagnostics/guest_tty.h"
#include "runtime/disc/disc_identity.h"
#include "runtime/disc/disc_path.h"
#include "runtime/disc/exe_file.h"
#include "runtime/frame/frame.h"
#include "runtime/frame/present.h"
#include "runtime/gpu/gpu.h"
#include "runtime/gpu/precise.h"
#include "runtime/gte/enhancements.h"
#include "runtime/host/boot_program.h"
#include "runtime/host/kernel_fault.h"
#include "runtime/host/machine.h"
#include "runtime/host/session.h"
#include "runtime/input/players.h"
#include "runtime/interpreter/lockstep.h"
#include "runtime/memory/memory.h"
#include "runtime/mods/enhancements.h"
#include "runtime/mods/mod_runtime.h"
#include "runtime/opengl/gl_renderer.h"
#include "runtime/overlay/bios_module.h"
#include "runtime/overlay/overlay.h"
#include "runtime/precision/precision.h"
#include "runtime/state/self_check.h"
#include "runtime/state/state_file.h"
#include "runtime/widescreen/backdrops.h"
#include "runtime/widescreen/primitives.h"
#include "runtime/widescreen/widescreen.h"
#include "tools/pad_script.h"

#include <SDL3/SDL.h>
#include <cstdio>
#include <cstdlib>
#include <cstring>

namespace {

constexpr u32 CYCLES_A_SECOND = 33868800;
enum { EXIT_BAD_INPUT = 2, EXIT_TIMEOUT = 124 };

const char HELP[] = R"(run_exe PROGRAM [options]
  PROGRAM           a PS-X EXE; may be left out with --disc and --load
  --disc IMAGE      put this disc into the drive, and boot from it when there is no PROGRAM
  --seconds N       end after N seconds of guest time, with exit code 124
  --bios FILE       another BIOS image than our own
  --pad SCRIPT      press buttons of the first pad: "60: start; 70:; 200: cross + up", or a file with such lines.
                    Each names a frame since power-on, and what is held from there on
  --card1 FILE      memory cards; made, formatted, when they don't exist
  --card2 FILE
  --save FILE       write the machine's state at the end of the run
  --load FILE       start from such a state. A PROGRAM only tells then which translated code belongs to it
  --interpret       run no translated code, but for that of --overlays
  --overlays FOLDER translate what the program loads while it runs, and keep it there as libraries. The guest waits
                    meanwhile, so that it finds them at the same time in each run. The same with the image of --bios
  --mods FOLDER     with the mods that are chosen there (mods/mod_packages.h)
  --window          show and play it, at the console's speed
  --opengl SCALE    draw with the OpenGL renderer at that scale; needs a display
  --vulkan SCALE    the same with Vulkan, in a window
  --precise         vertices where the program's sums put them, and textures in perspective. --report says how often
  --wide MODE       as a picture of 16:9, whose 3D is squeezed for it ("ratio") or has more columns ("native")
  --debug-port N    let tools/debug_client.py look into the guest and steer it; 0 is port 4370. Every user of this machine
                    may connect, and write files with your rights
  --vram FILE.png   write the whole video memory at the end, as large as it is drawn
  --wav FILE.wav    record the sound
  --self-check      run every frame twice, and end with exit code 1 if any came out different
  --lockstep        check translated code against the interpreter all along, and end with exit code 1 if it went wrong
  --report          end with the cycle count and a digest of the machine
A program that crashes leaves psx_last_run_report.json and psx_crash.txt in the working folder, and exit code 1. With
--debug-port it can then still be looked into, until the client says "quit".
)";

struct Options {
    const char* program = nullptr;
    const char* bios = OWN_BIOS;
    const char* disc = nullptr;
    const char* vram = nullptr;
    const char* wav = nullptr;
    const char* pad = nullptr;
    const char* save = nullptr;
    const char* load = nullptr;
    const char* overlays = nullptr;
    const char* mods = nullptr;
    MemcardChoice cards[CARD_SLOTS] = {};
    double seconds = 0;
    int debug_port = -1;
    int renderer = GR_SOFTWARE;
    int scale = 0;
    int wide = WS_OFF;
    bool precise = false;
    bool interpret = false;
    bool window = false;
    bool self_check = false;
    bool lockstep = false;
    bool report = false;
};

struct Program : ExeHeader {
    std::vector<u8> file;
    const u8* body() const { return file.data() + EXE_HEADER_BYTES; }
};

[[noreturn]] void refuse(const char* what, const char* detail) {
    fprintf(stderr, "run_exe: %s%s%s\n", what, detail ? ": " : "", detail ? detail : "");
    exit(EXIT_BAD_INPUT);
}

Options read_options(int argc, char** argv) {
    Options options;
    for (int i = 1; i < argc; i++) {
        const char* arg = argv[i];
        auto value = [&]() -> const char* {
            if (i + 1 >= argc) refuse("value missing for", arg);
            return argv[++i];
        };
        if (!strcmp(arg, "--help")) {
            fputs(HELP, stdout);
            exit(0);
        } else if (!strcmp(arg, "--seconds")) {
            options.seconds = atof(value());
            if (!(options.seconds > 0)) refuse("not a number of seconds", argv[i]);
        } else if (!strcmp(arg, "--debug-port")) {
            char* end;
            const long port = strtol(value(), &end, 10);
            if (*end || port < 0 || port > 0xFFFF) refuse("not a port", argv[i]);
            options.debug_port = int(port);
        } else if (!strcmp(arg, "--opengl") || !strcmp(arg, "--vulkan")) {
            options.renderer = !strcmp(arg, "--opengl") ? GR_OPENGL : GR_VULKAN;
            options.scale = atoi(value());
            if (options.scale < 1) refuse("not a scale", argv[i]);
            options.window |= options.renderer == GR_VULKAN;
        } else if (!strcmp(arg, "--bios")) {
            options.bios = value();
        } else if (!strcmp(arg, "--disc")) {
            options.disc = value();
        } else if (!strcmp(arg, "--vram")) {
            options.vram = value();
        } else if (!strcmp(arg, "--wav")) {
            options.wav = value();
        } else if (!strcmp(arg, "--save")) {
            options.save = value();
        } else if (!strcmp(arg, "--overlays")) {
            options.overlays = value();
        } else if (!strcmp(arg, "--mods")) {
            options.mods = value();
        } else if (!strcmp(arg, "--load")) {
            options.load = value();
        } else if (!strcmp(arg, "--pad")) {
            options.pad = value();
        } else if (!strcmp(arg, "--card1") || !strcmp(arg, "--card2")) {
            options.cards[arg[6] - '1'] = {value(), true};
        } else if (!strcmp(arg, "--precise")) {
            options.precise = true;
        } else if (!strcmp(arg, "--wide")) {
            const char* mode = value();
            options.wide = !strcmp(mode, "ratio") ? WS_RATIO : !strcmp(mode, "native") ? WS_NATIVE_WIDE : WS_OFF;
            if (options.wide == WS_OFF) refuse("not a way to be wide", mode);
        } else if (!strcmp(arg, "--interpret")) {
            options.interpret = true;
        } else if (!strcmp(arg, "--window")) {
            options.window = true;
        } else if (!strcmp(arg, "--self-check")) {
            options.self_check = true;
        } else if (!strcmp(arg, "--lockstep")) {
            options.lockstep = true;
        } else if (!strcmp(arg, "--report")) {
            options.report = true;
        } else if (arg[0] == '-') {
            refuse("unknown option", arg);
        } else if (options.program) {
            refuse("more than one program", arg);
        } else {
            options.program = arg;
        }
    }
    if (!options.program && !options.disc && !options.load) refuse("neither program nor disc given; see --help", nullptr);
    return options;
}

Program read_program(const char* path) {
    Program program;
    std::string error;
    if (read_file(path, program.file, EXE_HEADER_BYTES + (u32)RAM_BYTES_MAX, &error) != FileRead::ok)
        refuse("cannot read program", error.c_str());
    if (const char* fault = read_exe_header(program.file, g_psx_ram_size, program)) refuse(fault, path);
    if (program.size > program.file.size() - EXE_HEADER_BYTES) refuse("program is cut short", path);
    if (!program.stack) program.stack = 0x801FFF00;
    return program;
}

// --- The run -------------------------------------------------------------------------------------------------

int s_exit_code;
u64 s_last_cycle;
const char* s_save; // where the state goes at the end
u32 s_entry_pc;

void stop_here(CPUState*, void*) { psx_stop_guest(); }

// The guest's context is complete, and it would go on at pc.
void end_run(CPUState* cpu, u32 pc) {
    CPUState state = *cpu;
    state.pc = pc;
    if (s_save && !boot_state_save(&state, memory_get_bios_checksum(), s_entry_pc, s_save)) refuse("cannot write", s_save);
    psx_stop_guest();
}

void program_has_ended(CPUState* cpu, void*) {
    kernel_fault_report(cpu);
    s_exit_code = (int)(cpu->gpr[2] & 0xFF);
    end_run(cpu, cpu->pc);
}

void end_run_when_time_is_up(CPUState* cpu, u32 pc) {
    if (s_exit_code == EXIT_TIMEOUT) end_run(cpu, pc);
}

void check_time() {
    if (!s_last_cycle || psx_get_cycle_count() < s_last_cycle) return;
    s_exit_code = EXIT_TIMEOUT;
    psx_poll_soon(); // in here the guest's registers may be elsewhere
    if (psx_get_cycle_count() >= s_last_cycle + CYCLES_A_SECOND) psx_stop_guest(); // it never comes there
}

std::vector<PadScriptEntry> s_pad_script;

void press_buttons() {
    if (!s_pad_script.empty()) sio_set_pad_state_slot(0, pad_script_buttons(s_pad_script, interrupts_vblank_count()));
}

void translate_overlays() {
    do {
        native_overlays_frame();
        if (native_overlays_are_busy()) sleep_ns(1'000'000);
    } while (native_overlays_are_busy());
}

void end_frame() {
    press_buttons();
    translate_overlays();
    debug_server_end_frame();
    check_time();
}

void count_frame() { // as the window's frame does
    g_frame_count++;
    end_frame();
}

void show_frame() {
    sdl_vblank_present();
    end_frame();
}

void check_frame() {
    count_frame();
    psx_selfcheck_finish_frame();
}

// Returns the exit code.
int report_self_check() {
    const SelfCheckResult& result = psx_selfcheck_result();
    printf("self-check: %llu frames, %llu different", (unsigned long long)result.frames, (unsigned long long)result.differing);
    if (result.differing)
        printf("; first frame %llu in %s, byte 0x%X", (unsigned long long)result.first_frame, result.section, result.offset);
    printf("\n");
    return result.differing != 0;
}

int report_lockstep() {
    char difference[512];
    ls_get_diverge_json(difference, sizeof difference);
    printf("lockstep: %s\n", difference);
    return ls_difference().found();
}

void plug_in(const Options& options) {
    std::string error;
    if (options.pad && !read_pad_script(options.pad, s_pad_script, error)) refuse("pad script", error.c_str());
    sio_set_pad_connected(0, true);
    press_buttons();
    memcard_init_slots(nullptr, options.cards);
    for (u32 slot = 0; slot < CARD_SLOTS; slot++)
        if (options.cards[slot].enabled && !memcard_is_present(int(slot)))
            refuse("cannot use memory card", options.cards[slot].path);
}

void draw_behind_the_scenes() {
    SDL_InitSubSystem(SDL_INIT_VIDEO);
    gl_renderer_window_attributes();
    SDL_Window* window = SDL_CreateWindow("run_exe", 320, 240, SDL_WINDOW_OPENGL | SDL_WINDOW_HIDDEN);
    if (!window || !gl_renderer_init_context(window)) refuse("cannot use OpenGL", SDL_GetError());
}

void open_window(const char* program) {
    SessionOptions options;
    options.window.title = program;
    if (!session_start(options)) exit(EXIT_FAILURE);
}

// `boots`: the kernel is to start its program.
void insert_disc(const char* path, bool boots) {
    const PSXTovelV4::DiscPathResolution found = PSXTovelV4::resolve_disc_path(path);
    const std::filesystem::path& image = found.mount_path;
    cdrom_init(image.c_str());
    if (!cdrom_has_disc()) refuse("cannot use disc image", found.note.empty() ? path : found.note.c_str());
    const BootProgram program = find_boot_program(image);
    s_entry_pc = program.entry;
    if (boots) expect_boot_program(program);
}

void start_mods(const Options& options) {
    using namespace PSXTovelV4;
    register_builtin_plugins();
    const std::string game = options.disc ? identify_disc(options.disc).serial : "";
    std::string error;
    if (!mod_runtime_initialize(options.mods, game, s_entry_pc, {}, &error) ||
        !mod_runtime_commit(options.disc ? options.disc : "", &error, true))
        refuse("cannot use mods", error.c_str());
    if (const std::string disc = mod_runtime_effective_disc_path(); !disc.empty()) cdrom_init(disc.c_str());
    mod_runtime_activate_plugins();
    if (const char* problem = mod_runtime_activation_error()) refuse("cannot use mods", problem);
    mod_runtime_enable_disc_patches();
}

void boot_kernel(CPUState* cpu) {
    psx_set_stop_address(0, OPENBIOS_boot_file_step, stop_here, nullptr);
    psx_scheduler_run(cpu);
    psx_set_stop_address(0, 0, nullptr, nullptr);
}

void start_program(CPUState* cpu, const Program& program) {
    psx_host_write_block(program.load_address, program.body(), program.size);
    for (u32 i = 0; i < program.bss_size; i++) psx_host_write_byte(program.bss + i, 0);
    psx_program_loaded(program.load_address, program.body(), program.size);
    fntrace_set_game_range(program.entry);
    s_entry_pc = program.entry;
    cpu->gpr[4] = 1;
    cpu->gpr[5] = 0;
    cpu->gpr[28] = program.gp;
    cpu->gpr[29] = cpu->gpr[30] = program.stack;
    cpu->gpr[31] = OPENBIOS_program_ended;
    psx_scheduler_resume_at(program.entry);
}

// Returns the cycle at which the run begins: that of the frame in which the state was taken.
u64 load_state(CPUState* cpu, const char* path, const Program& program) {
    StateBytes file;
    std::string error;
    if (read_file(path, file, 64 << 20, &error) != FileRead::ok) refuse("cannot read state", error.c_str());
    s_entry_pc = boot_state_entry_pc(file.data(), file.size());
    if (program.size) psx_program_loaded(program.load_address, program.body(), program.size);
    if (!boot_state_load_buffer(file.data(), file.size(), memory_get_bios_checksum(), s_entry_pc, cpu))
        refuse("cannot use state", path);
    press_buttons();
    psx_scheduler_resume_at(cpu->pc);
    return psx_get_cycle_count() - interrupts_get_cycles_since_vblank();
}

void start_overlays(const Options& options) {
    OverlayOptions overlays;
    overlays.cache_root = options.overlays;
    overlays.game_id = std::filesystem::path(options.disc ? options.disc : options.program).stem();
    native_overlays_start(overlays);
}

// Our own is part of the program; others that are built like it can be translated now.
void translate_bios(const Options& options) {
    PsxBiosImage image = *psx_bios_active->image;
    image.crc32 = crc32_compute(memory_get_bios_ptr(), BIOS_ROM_BYTES);
    std::string error;
    const PsxBiosBackend* backend = psx_bios_module_acquire({options.bios, &image, options.overlays}, error);
    if (!backend) refuse("cannot translate the BIOS", error.c_str());
    psx_bios_activate(backend);
}

void end_overlays() {
    native_overlays_end();
    const OverlayCounters functions = overlay_loader_get_counters();
    fprintf(stderr, "overlays: %u of %u libraries loaded, %llu of %llu functions; %s\n", overlay_loader_library_count(true),
            overlay_loader_library_count(false), (unsigned long long)functions.loaded, (unsigned long long)functions.functions,
            overlay_loader_last_msg());
    if (!psx_bios_active->image->bundled)
        fprintf(stderr, "bios: %llu calls of its translated code\n", (unsigned long long)g_dispatch_static_hits);
}

// --- More than the console shows ---

// With all rules that find out by themselves what is what.
void widen_picture(int mode) {
    gpu_ws_set_gte_game_mode(1);
    gpu_ws_set_auto_ui_squash(1);
    gpu_ws_set_nw_hud_corners(1);
    gpu_ws_set_nw_phase_backdrop(1);
    gpu_ws_configure(16, 9, 0, 0, mode);
    if (mode == WS_RATIO) gte_set_display_aspect(16, 9);
    g_video_aspect_num = 16, g_video_aspect_den = 9; // of the window, if there is one
}

void arm_precise_geometry() {
    gte_geometry_correction_set(1);
    gpu_texture_correction_set(1);
}

void report_precision() {
    PGXPStats stats;
    pgxp_get_stats(&stats);
    u64 textured, in_perspective;
    gpu_texture_correction_stats(&textured, &in_perspective, nullptr, nullptr, nullptr);
    const auto percent = [](u64 part, u64 all) { return all ? 100.0 * double(part) / double(all) : 0; };
    const u64 triangles = stats.tri_precise + stats.tri_mixed + stats.tri_native;
    printf("precise: %.1f%% of %llu triangles, %.1f%% in part; %.1f%% of %llu textured ones in perspective\n",
           percent(stats.tri_precise, triangles), (unsigned long long)triangles, percent(stats.tri_mixed, triangles),
           percent(in_perspective, textured), (unsigned long long)textured);
}

// --- Sound ---------------------------------------------------------------------------------------------------

FILE* s_wav;

void record(i16* frames, int count) { fwrite(frames, 4, (size_t)count, s_wav); }

void write_wav_header() {
    const u32 rate = 44100, size = (u32)ftell(s_wav) - 44;
    u8 bytes[44];
    ByteWriter header(bytes, sizeof bytes);
    header.bytes("RIFF", 4);
    header.put_u32(36 + size);
    header.bytes("WAVEfmt ", 8);
    header.put_u32(16);
    header.put_u16(1); // PCM
    header.put_u16(2);
    header.put_u32(rate);
    header.put_u32(rate * 4);
    header.put_u16(4);
    header.put_u16(16);
    header.bytes("data", 4);
    header.put_u32(size);
    rewind(s_wav);
    fwrite(bytes, sizeof bytes, 1, s_wav);
}

void start_recording(const char* path) {
    s_wav = fopen(path, "wb");
    if (!s_wav) refuse("cannot write", path);
    fseek(s_wav, 44, SEEK_SET);
    spu_set_pcm_overlay(record);
}

bool end_recording() {
    spu_catch_up();
    write_wav_header();
    const bool failed = ferror(s_wav);
    return !fclose(s_wav) && !failed;
}

// --- What is left of it ------------------------------------------------------------------------------------------

// As large as it is drawn.
bool write_vram(const char* path) {
    const u32 scale = u32(gr_scale()), w = VRAM_WIDTH * scale, h = VRAM_HEIGHT * scale;
    std::vector<u32> picture(size_t(w) * h);
    gr_render_display_hires(picture.data(), w * sizeof(u32), 0, 0, VRAM_WIDTH, VRAM_HEIGHT);
    std::vector<u8> pixels;
    pixels.reserve(picture.size() * 3);
    for (const u32 pixel : picture)
        for (const int shift : {16, 8, 0}) pixels.push_back(u8(pixel >> shift));
    return png_write(path, w, h, 3, pixels.data(), PngData::compressed);
}

// What a program had drawn and played when the machine had to stop is worth most.
const char* s_vram;
void save_what_a_fault_leaves() {
    if (!g_psx_fatal_reason) return;
    if (s_vram) write_vram(s_vram);
    if (s_wav) end_recording();
}

void print_report(const CPUState* cpu) {
    PsxSha256Ctx digest;
    psx_sha256_init(&digest);
    auto add = [&](const void* data, size_t size) { psx_sha256_update(&digest, data, size); };
    add(cpu->gpr, sizeof cpu->gpr);
    add(&cpu->hi, 8);
    add(cpu->cop0, sizeof cpu->cop0 + sizeof cpu->gte_data + sizeof cpu->gte_ctrl);
    add(memory_get_ram_ptr(), memory_get_ram_bytes());
    add(memory_get_scratchpad_ptr(), SCRATCHPAD_BYTES);
    add(gpu_get_vram(), gpu_get_vram_bytes());
    spu_catch_up(); // a window asks for its sound more often
    add(spu_get_ram_ptr(), spu_get_ram_bytes());
    u8 hash[32];
    psx_sha256_final(&digest, hash);
    printf("cycles=%llu digest=%s\n", (unsigned long long)psx_get_cycle_count(), hex_text(hash).c_str());
}

} // namespace

int main(int argc, char** argv) {
    Options options = read_options(argc, argv);
    Program program = {};
    if (options.program) program = read_program(options.program);
    setvbuf(stdout, nullptr, _IOLBF, 0); // who reads it through a pipe wants to see each line as it comes
    psx_guest_tty_redirect(stdout);
    PsxCodeTables tables = g_translated_code;
    if (options.overlays) tables.overlays = nullptr;
    gr_set_backend(options.renderer);
    gr_set_scale(options.scale);
    CPUState* cpu = machine_init(options.bios, options.interpret ? nullptr : &tables);
    if (options.overlays) start_overlays(options);
    if (options.overlays && strcmp(options.bios, OWN_BIOS)) translate_bios(options);
    plug_in(options);
    if (options.disc) insert_disc(options.disc, !options.program);
    if (options.wide != WS_OFF) widen_picture(options.wide);
    if (options.precise) arm_precise_geometry();
    if (options.mods) start_mods(options);
    if (options.wav) start_recording(options.wav);
    s_vram = options.vram;
    atexit(save_what_a_fault_leaves);
    if (options.window) open_window(options.program);
    if (options.renderer == GR_OPENGL && !options.window) draw_behind_the_scenes();
    gpu_set_vblank_callback(options.window ? show_frame : options.self_check ? check_frame : count_frame);
    if (options.debug_port >= 0 && !debug_server_init(options.debug_port)) exit(EXIT_BAD_INPUT);
    u64 start = 0;
    if (options.load) {
        start = load_state(cpu, options.load, program);
    } else if (options.program) {
        boot_kernel(cpu);
        start = psx_get_cycle_count();
    }
    if (options.seconds > 0) s_last_cycle = start + (u64)(options.seconds * CYCLES_A_SECOND);
    psx_poll_add(end_run_when_time_is_up);
    s_save = options.save;
    if (options.self_check) psx_selfcheck_start(60);
    if (options.lockstep) ls_set_window(0, ~0u);
    if (!session_quit_requested()) {
        psx_set_stop_address(0, OPENBIOS_program_ended, program_has_ended, nullptr);
        if (!strcmp(options.bios, OWN_BIOS)) kernel_fault_watch(OPENBIOS_system_error);
        if (options.program && !options.load) start_program(cpu, program);
        if (!psx_scheduler_run(cpu)) trap_jump_to_null(cpu);
    }
    debug_server_shutdown();
    if (options.overlays) end_overlays();
    if (session_quit_requested()) s_exit_code = 0;
    if (options.vram && !write_vram(options.vram)) refuse("cannot write", options.vram); // the window takes the renderer along
    if (options.window) session_end();
    fflush(stdout);
    if (options.wav && !end_recording()) refuse("cannot write", options.wav);
    if (options.report && options.precise) report_precision();
    if (options.report) print_report(cpu);
    if (options.self_check) return report_self_check();
    if (options.lockstep && report_lockstep()) return 1;
    return s_exit_code;
}

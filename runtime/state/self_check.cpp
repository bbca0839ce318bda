#include "runtime/state/self_check.h"

#include "common/bytes.h"
#include "common/log.h"
#include "platform/environment.h"
#include "runtime/core/events.h"
#include "runtime/core/idle_skip.h"
#include "runtime/core/interrupts.h"
#include "runtime/core/run_loop.h"
#include "runtime/devices/memcard/memcard.h"
#include "runtime/devices/sio/pads.h"
#include "runtime/state/history.h"
#include "runtime/state/sections.h"
#include "runtime/state/state_file.h"
#include "runtime/state/state_polls.h"
#include "runtime/widescreen/widescreen.h"

#include <algorithm>
#include <array>
#include <cstring>

namespace {

constexpr int PORTS = 2;

struct PadInput {
    u16 buttons;
    u8 sticks[4], negcon[3];
};

enum Phase { OFF, BEGIN, FIRST_RUN, SECOND_RUN };

// --- Input ---

PadInput get_input(int port) {
    PadInput input;
    input.buttons = u16(sio_get_pad_buttons_slot(port));
    sio_get_pad_sticks(port, input.sticks);
    sio_get_pad_negcon(port, input.negcon);
    return input;
}
// Sets a port's input, which isn't part of a state.
void set_input(int port, const PadInput& in) {
    sio_set_pad_state_slot(port, in.buttons);
    sio_set_pad_sticks(port, in.sticks[0], in.sticks[1], in.sticks[2], in.sticks[3]);
    sio_set_pad_negcon(port, in.negcon[0], in.negcon[1], in.negcon[2]);
}

// --- Memory cards: not part of the machine, but both runs have to start with the same content ---

using CardFrame = std::array<u8, CARD_FRAME_BYTES>;

std::vector<CardFrame> read_cards() {
    std::vector<CardFrame> frames;
    for (int slot = 0; slot < int(CARD_SLOTS); slot++)
        for (u32 frame = 0; frame < CARD_FRAMES && memcard_is_present(slot); frame++)
            memcard_read_sector(slot, frame, frames.emplace_back().data());
    return frames;
}

void put_cards_back(const std::vector<CardFrame>& before) {
    size_t i = 0;
    for (int slot = 0; slot < int(CARD_SLOTS); slot++)
        for (u32 frame = 0; frame < CARD_FRAMES && memcard_is_present(slot) && i < before.size(); frame++, i++) {
            CardFrame now;
            memcard_read_sector(slot, frame, now.data());
            if (now != before[i]) memcard_write_sector(slot, frame, before[i].data());
        }
}

// --- State ---

struct {
    Phase phase;
    size_t length; // number of frames in a stretch
    size_t frame;  // current frame of the stretch
    bool frame_ended;
    bool differs; // the second run of this stretch has differed from the first
    u64 first_vblank;
    StateBytes start;
    std::vector<CardFrame> cards;
    // State of the widescreen engine, which isn't part of a savestate. The geometry engine uses it if the picture is squeezed.
    WidescreenMoment wide;
    StateHistory first_run;      // state of the machine after each frame
    std::vector<PadInput> input; // input of both ports, at the start and after each frame
    bool mash;
    SelfCheckResult result;
} s_check;

void note_input() {
    for (int port = 0; port < PORTS; port++) s_check.input.push_back(get_input(port));
}
void repeat_input(size_t frame) {
    for (int port = 0; port < PORTS; port++) set_input(port, s_check.input[frame * PORTS + size_t(port)]);
}

// --- Comparing ---

struct Comparison {
    std::span<const u8> expected;
    size_t at = 0;
    size_t first_difference = ~size_t{0};
};

void compare(void* context, const void* data, size_t size) {
    Comparison& c = *static_cast<Comparison*>(context);
    if (c.first_difference == ~size_t{0}) {
        const size_t common = std::min(size, c.expected.size() - std::min(c.at, c.expected.size()));
        const u8 *a = static_cast<const u8*>(data), *b = c.expected.data() + c.at;
        if (common < size || memcmp(a, b, size) != 0)
            c.first_difference = c.at + size_t(std::mismatch(a, a + common, b).first - a);
    }
    c.at += size;
}

// Finds the section of a state that contains this byte.
void locate(std::span<const u8> state, size_t byte, SelfCheckResult& result) {
    constexpr size_t HEADER = 36;
    ByteReader in(state.data(), state.size());
    in.take(HEADER);
    while (in.remaining()) {
        const u32 tag = in.get_u32();
        in.get_u32();
        const size_t size = in.get_u64(), start = in.position();
        if (!in.take(size) || byte >= start + size) continue;
        for (const StateSection& section : state_sections())
            if (section.tag == tag) result.section = section.name;
        result.offset = byte > start ? u32(byte - start) : 0;
        return;
    }
}

void check_frame(const CPUState& cpu) {
    Comparison comparison = {s_check.first_run.look_back(s_check.length - 1 - s_check.frame)};
    boot_state_visit(&cpu, 0, 0, compare, &comparison);
    SelfCheckResult& result = s_check.result;
    result.frames++;
    if (comparison.first_difference == ~size_t{0}) return;
    result.differing++;
    if (s_check.differs) return; // later differences mostly follow from the first one
    s_check.differs = true;
    SelfCheckResult here = result;
    here.first_frame = s_check.first_vblank + 1 + s_check.frame;
    locate(comparison.expected, comparison.first_difference, here);
    log_error("selfcheck: frame %llu differs when run again: %s, byte 0x%X", (unsigned long long)here.first_frame, here.section,
              here.offset);
    if (result.differing == 1) result = here;
}

// --- The two runs ---

void begin_stretch(const CPUState& cpu) {
    boot_state_save_raw(&cpu, 0, 0, s_check.start);
    s_check.cards = read_cards();
    ws_note_moment(s_check.wide);
    s_check.first_vblank = interrupts_vblank_count();
    s_check.first_run.clear();
    s_check.first_run.set_limit(s_check.length);
    s_check.input.clear();
    note_input();
    s_check.frame = 0;
    s_check.phase = FIRST_RUN;
}

void record_frame(const CPUState& cpu) {
    s_check.first_run.begin();
    boot_state_visit(
        &cpu, 0, 0, [](void* run, const void* data, size_t size) { static_cast<StateHistory*>(run)->put(data, size); },
        &s_check.first_run);
    s_check.first_run.end();
}

bool go_back(CPUState& cpu) {
    s_check.frame = 0;
    s_check.differs = false;
    s_check.phase = SECOND_RUN;
    put_cards_back(s_check.cards);
    if (!boot_state_load_buffer(s_check.start.data(), s_check.start.size(), 0, 0, &cpu)) {
        log_error("selfcheck: can't load the state that was just saved");
        s_check.phase = OFF;
        psx_idle_skip_witness(WITNESS_SELF_CHECK, false);
        return false;
    }
    ws_return_to(s_check.wide);
    repeat_input(0);
    interrupts_set_vblank_count(s_check.first_vblank);
    return true;
}

// Records or compares a frame. Returns true if the first run has ended, and the machine was put back to the start of the
// stretch.
bool end_frame(CPUState& cpu, u32 pc) {
    CPUState at_pc = cpu;
    at_pc.pc = pc;
    switch (s_check.phase) {
    case OFF: return false;
    case BEGIN: begin_stretch(at_pc); return false;
    case FIRST_RUN:
        record_frame(at_pc);
        if (++s_check.frame < s_check.length) return false;
        return go_back(cpu);
    case SECOND_RUN:
        check_frame(at_pc);
        if (++s_check.frame == s_check.length) begin_stretch(at_pc);
        return false;
    }
    return false;
}

} // namespace

// --- For the host ---

void psx_selfcheck_init() {
    s_check.mash = env_is_1("PSX_SELFCHECK_MASH");
    if (const int frames = env_number("PSX_SELFCHECK", 0); frames > 0) psx_selfcheck_start(frames);
}

void psx_selfcheck_start(int frames) {
    s_check.length = size_t(std::clamp(frames, 1, 600));
    s_check.phase = BEGIN;
    s_check.result = {};
    psx_idle_skip_witness(WITNESS_SELF_CHECK, true);
    state_polls_start();
}

bool psx_selfcheck_enabled() { return s_check.phase != OFF; }
bool psx_selfcheck_resim_active() { return s_check.phase == SECOND_RUN; }

void psx_selfcheck_finish_frame() {
    if (s_check.phase == OFF) return;
    if (s_check.phase == FIRST_RUN) note_input();
    if (s_check.phase == SECOND_RUN) repeat_input(s_check.frame + 1);
    s_check.frame_ended = true;
    psx_poll_soon();
}

void psx_selfcheck_poll(CPUState* cpu, u32 pc) {
    if (!s_check.frame_ended || !state_can_resume_at(pc)) return;
    s_check.frame_ended = false;
    if (end_frame(*cpu, pc)) psx_scheduler_resume_at(cpu->pc); // doesn't return
}

// Presses another set of buttons every few frames if PSX_SELFCHECK_MASH=1 is set.
bool psx_selfcheck_mash_override(u16* buttons) {
    if (!s_check.mash || s_check.phase == OFF) return false;
    constexpr u32 FRAMES_HELD = 8;
    const u32 random = u32(interrupts_vblank_count()) / FRAMES_HELD * 0x9E3779B1u;
    *buttons = u16(~(random >> 16 & random));
    return true;
}

const SelfCheckResult& psx_selfcheck_result() { return s_check.result; }

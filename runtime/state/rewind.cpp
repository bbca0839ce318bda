#include "runtime/state/rewind.h"

#include "common/overlay_picture.h"
#include "config/host_keymap.h"
#include "runtime/core/interrupts.h"
#include "runtime/core/run_loop.h"
#include "runtime/core/timers.h"
#include "runtime/devices/cdrom/cdrom.h"
#include "runtime/gpu/display.h"
#include "runtime/include/console.h"
#include "runtime/netplay/netplay.h"
#include "runtime/state/history.h"
#include "runtime/state/savestate.h"
#include "runtime/state/state_file.h"
#include "runtime/state/state_polls.h"

#include <algorithm>
#include <array>
#include <utility>

bool g_rewind_enabled;

namespace {

// A picture in the browser's film strip.
struct Thumbnail {
    static constexpr int WIDTH = 64, HEIGHT = 48;
    std::array<u32, WIDTH * HEIGHT> pixels;
    // Time played when the picture was taken. The intervals vary, because states aren't taken while the guest is saving.
    u64 played;
};

struct {
    u32 bios_checksum, entry_pc;
    int interval = 15;
    int frames; // number of frames since the last state
    u64 played; // time played in cycles; savestates change the guest's own clock
    StateHistory states;
    std::deque<Thumbnail> film; // one picture for each of the states
    bool blocked;
} s_recorder;

struct {
    bool open, continue_there, changed;
    size_t steps; // number of states back from the latest one
    float slide;
    u64 last_tick;
    int held_direction;
    u64 next_step; // time of the next step while a direction is held
    // If these keys were held when the browser was opened, they only count after they have been released.
    bool accept_held, cancel_held;
    int width = 640;
    OverlayPicture picture;
} s_browser;

// --- Recording ---

void record(const CPUState& cpu, u32 pc) {
    CPUState at_pc = cpu;
    at_pc.pc = pc;
    s_recorder.frames = 0;
    s_recorder.states.begin();
    boot_state_visit(
        &at_pc, s_recorder.bios_checksum, s_recorder.entry_pc,
        [](void* states, const void* data, size_t size) { static_cast<StateHistory*>(states)->put(data, size); },
        &s_recorder.states);
    s_recorder.states.end();
    Thumbnail& thumbnail = s_recorder.film.emplace_back();
    gpu_display_thumbnail(thumbnail.pixels.data(), thumbnail.WIDTH, thumbnail.HEIGHT);
    thumbnail.played = s_recorder.played;
    while (s_recorder.film.size() > s_recorder.states.count()) s_recorder.film.pop_front();
}

// --- Going back ---

bool restore(CPUState& cpu) {
    const size_t steps = s_browser.steps;
    const std::span<const u8> state = s_recorder.states.look_back(steps);
    CheckedState checked;
    if (!checked.read(state.data(), state.size(), s_recorder.bios_checksum, s_recorder.entry_pc)) return false;
    checked.apply(&cpu);
    s_recorder.states.forget_newer_than(steps);
    s_recorder.film.resize(s_recorder.states.count());
    s_browser.steps = 0; // the browser is still shown while it slides out
    s_recorder.frames = 0;
    s_recorder.played = s_recorder.film.back().played;
    cdrom_accelerate_after_savestate();
    if (g_state_hooks) g_state_hooks->rb_snap_loaded();
    return true;
}

void close_browser() {
    s_browser.open = false;
    s_browser.changed = true;
}

void move(int direction) {
    const size_t last = s_recorder.states.count() ? s_recorder.states.count() - 1 : 0;
    if (direction < 0 && s_browser.steps < last) s_browser.steps++;
    if (direction > 0 && s_browser.steps > 0) s_browser.steps--;
    s_browser.changed = true;
}

// --- The picture ---

// Draws a strip for the lower edge of the window. The chosen state is in the middle, and older ones are to its left.
void draw_browser(OverlayPicture& picture) {
    constexpr int HEIGHT = 130, PITCH = 70, FILM_TOP = 32;
    const int width = s_browser.width, middle = (width - Thumbnail::WIDTH) / 2;
    constexpr u32 BACKGROUND = 0xE0181818, WHITE = 0xFFFFFFFF, GRAY = 0xFFA0A0A0, CHOSEN = 0xFFFFC040;
    draw::clear(picture, width, HEIGHT, BACKGROUND);
    draw::text(picture, 8, 8, 2, WHITE, "REWIND");
    draw::text(picture, 120, 8, 2, GRAY, "LEFT / RIGHT");
    draw::text_centered(picture, HEIGHT - 42, 2, GRAY, "ENTER / CROSS: CONTINUE FROM HERE");
    draw::text_centered(picture, HEIGHT - 22, 2, GRAY, host_keymap_close_hint(HOST_REWIND));
    const int count = int(s_recorder.film.size()), chosen = count - 1 - int(s_browser.steps);
    if (!count) return draw::text_centered(picture, FILM_TOP + 16, 2, GRAY, "NO SNAPSHOTS YET");

    char position[64];
    snprintf(position, sizeof position, "%d/%d  -%.1f s", chosen + 1, count,
             double(s_recorder.played - s_recorder.film[size_t(chosen)].played) / CYCLES_PER_SECOND);
    draw::text(picture, width - 8 - int(strlen(position)) * 16, 8, 2, WHITE, position);
    draw::box(picture, middle - 3, FILM_TOP - 3, Thumbnail::WIDTH + 6, Thumbnail::HEIGHT + 6, CHOSEN);
    for (int i = std::max(chosen - 4, 0); i <= std::min(chosen + 4, count - 1); i++)
        draw::image(picture, middle + (i - chosen) * PITCH, FILM_TOP, s_recorder.film[size_t(i)].pixels.data(),
                    Thumbnail::WIDTH, Thumbnail::HEIGHT);
}

} // namespace

// --- Start-up ---

void psx_rewind_set_enabled(bool on) {
    state_polls_start();
    g_rewind_enabled = on;
    if (on) return;
    close_browser();
    psx_rewind_discard_history();
}
void psx_rewind_set_depth(int states) { s_recorder.states.set_limit(size_t(std::clamp(states, 50, 200))); }
void psx_rewind_set_interval(int frames) { s_recorder.interval = std::clamp(frames, 1, 30); }
void psx_rewind_configure(u32 bios_checksum, u32 entry_pc) {
    s_recorder.bios_checksum = bios_checksum;
    s_recorder.entry_pc = entry_pc;
    psx_rewind_discard_history();
}
void psx_rewind_shutdown() { psx_rewind_set_enabled(false); }

// --- Running ---

void psx_rewind_note_frame() {
    if (!g_rewind_enabled || s_recorder.blocked) return;
    s_recorder.played += g_psx_vblank_cycles;
    if (++s_recorder.frames >= s_recorder.interval) psx_poll_soon();
}

void psx_rewind_poll(CPUState* cpu, u32 pc) {
    if (state_has_to_wait(s_browser.continue_there)) return;
    if (s_browser.continue_there) {
        s_browser.continue_there = false;
        if (restore(*cpu)) psx_scheduler_resume_at(cpu->pc); // doesn't return
    }
    if (g_rewind_enabled && !s_recorder.blocked && s_recorder.frames >= s_recorder.interval && state_can_resume_at(pc))
        record(*cpu, pc);
}

void psx_rewind_present_tick(u64 ms) {
    constexpr float MS_TO_SLIDE = 180;
    const float step = float(std::min<u64>(ms - s_browser.last_tick, 50)) / MS_TO_SLIDE;
    s_browser.last_tick = ms;
    s_browser.slide = std::clamp(s_browser.slide + (s_browser.open ? step : -step), 0.0f, 1.0f);
}

// --- The browser ---

bool psx_rewind_is_open() { return s_browser.open; }

void psx_rewind_toggle() {
    if (s_browser.open) return close_browser();
    if (!g_rewind_enabled || s_recorder.blocked || psx_netplay_active()) return;
    s_browser.open = s_browser.changed = true;
    s_browser.steps = 0;
    s_browser.held_direction = 0;
    s_browser.next_step = ~u64{0};
    s_browser.accept_held = s_browser.cancel_held = true;
}

void psx_rewind_nav_held(bool left, bool right, bool accept, bool cancel, u64 ms) {
    constexpr u64 BEFORE_REPEATING_MS = 350, REPEAT_MS = 80;
    if (!s_browser.open) return;
    const int direction = int(right) - int(left);
    if (direction != s_browser.held_direction) {
        s_browser.next_step = ms + BEFORE_REPEATING_MS;
        if (direction) move(direction);
    } else if (direction && ms >= s_browser.next_step) {
        s_browser.next_step = ms + REPEAT_MS;
        move(direction);
    }
    s_browser.held_direction = direction;

    const bool accepts = accept && !s_browser.accept_held, cancels = cancel && !s_browser.cancel_held;
    s_browser.accept_held = accept;
    s_browser.cancel_held = cancel;
    if (!accepts && !cancels) return;
    close_browser();
    if (!accepts || !s_recorder.states.count()) return;
    s_browser.continue_there = true;
    psx_poll_soon();
}

void psx_rewind_set_title_blocked(bool blocked) {
    s_recorder.blocked = blocked;
    if (!blocked) return;
    if (s_browser.open) close_browser();
    psx_rewind_discard_history();
}
bool psx_rewind_title_blocked() { return s_recorder.blocked; }

int psx_rewind_discard_history() {
    const int count = psx_rewind_snap_count();
    s_recorder.states.clear();
    s_recorder.film.clear();
    s_recorder.frames = 0;
    s_browser.steps = 0;
    s_browser.continue_there = false;
    s_browser.changed = true;
    return count;
}

// --- What the player sees ---

float psx_rewind_slide() { return s_browser.slide; }
bool psx_rewind_needs_present() { return s_browser.open || s_browser.slide > 0; }
void psx_rewind_set_width(int width) { s_browser.changed |= std::exchange(s_browser.width, width) != width; }

bool psx_rewind_overlay_image(const u32** pixels, int* width, int* height) {
    constexpr float BARELY_VISIBLE = 0.01f;
    const bool visible = s_browser.open || s_browser.slide > BARELY_VISIBLE;
    if (visible && s_browser.changed) {
        draw_browser(s_browser.picture);
        s_browser.changed = false;
    }
    *pixels = visible ? s_browser.picture.pixels.data() : nullptr;
    *width = visible ? s_browser.picture.width : 0;
    *height = visible ? s_browser.picture.height : 0;
    return visible;
}

int psx_rewind_snap_count() { return int(s_recorder.states.count()); }
size_t psx_rewind_memory() { return s_recorder.states.memory(); }

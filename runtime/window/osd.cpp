#include "runtime/window/osd.h"

#include "common/text.h"
#include "platform/clock.h"
#include "runtime/state/rewind.h"
#include "runtime/state/slot_menu.h"
#include "runtime/window/menu_host.h"
#include "runtime/window/osd_draw.h"

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <mutex>
#include <string>
#include <utility>
#include <vector>

namespace {

constexpr int TEXT_BYTES = 64, MESSAGE_BYTES = 3 * TEXT_BYTES, DEFAULT_MS = 2000;

struct Warning {
    std::string text;
    int ms;
};
struct Osd {
    char message[MESSAGE_BYTES], status[TEXT_BYTES], diagnostics[2][TEXT_BYTES];
    u64 message_end, volume_end;   // when the message and the volume bar disappear, in milliseconds; 0 if not shown
    std::vector<Warning> warnings; // the oldest comes first
    bool warns;                    // true if the current message is the first warning
    int volume;
    bool needs_clear; // true if the window still shows something that has disappeared
    bool no_lines;    // true if the status line and the diagnostics are hidden
    OsdImage text, bar;
    int room = 1032; // widest image for the text, in pixels
    bool text_changed, bar_changed;
};
Osd s_osd;
std::mutex s_mutex;

u64 end_after(int ms) { return psx_host_mono_ms() + u64(ms > 0 ? ms : DEFAULT_MS); }

// Copies a text. Returns whether it has changed.
template <size_t N> bool set_text(char (&to)[N], const char* from) {
    char text[N];
    snprintf(text, sizeof text, "%s", from ? from : "");
    if (!strcmp(to, text)) return false;
    if (!*text) s_osd.needs_clear = true;
    memcpy(to, text, sizeof text);
    s_osd.text_changed = true;
    return true;
}

void expire() {
    const u64 now = psx_host_mono_ms();
    if (s_osd.message_end && now >= s_osd.message_end) {
        s_osd.message_end = 0;
        set_text(s_osd.message, "");
        if (std::exchange(s_osd.warns, false)) s_osd.warnings.erase(s_osd.warnings.begin());
    }
    if (!s_osd.message_end && !s_osd.warnings.empty()) {
        const Warning& next = s_osd.warnings.front();
        set_text(s_osd.message, next.text.c_str());
        s_osd.message_end = end_after(next.ms);
        s_osd.warns = true;
    }
    if (s_osd.volume_end && now >= s_osd.volume_end) {
        s_osd.volume_end = 0;
        s_osd.needs_clear = true;
    }
}

bool has_lines() { return !s_osd.no_lines && (*s_osd.status || *s_osd.diagnostics[0] || *s_osd.diagnostics[1]); }
bool has_text() { return *s_osd.message || has_lines(); }

void break_lines(char* text, int columns) {
    char *start = text, *space = nullptr;
    for (char* at = text; *at; at++) {
        if (*at == ' ') space = at;
        if (*at == '\n') start = at + 1, space = nullptr;
        if (at - start < columns || !space) continue;
        *space = '\n';
        start = space + 1;
        space = nullptr;
    }
}

// Redraws the text. A message replaces the status line; each diagnostic has a line of its own.
void redraw_text() {
    const char* lines[] = {*s_osd.message ? s_osd.message : s_osd.status, s_osd.diagnostics[0], s_osd.diagnostics[1]};
    char text[MESSAGE_BYTES + 2 * TEXT_BYTES + 3] = "";
    for (const char* line : lines) {
        if (!*line || (s_osd.no_lines && line != s_osd.message)) continue;
        if (*text) strcat(text, "\n");
        strcat(text, line);
    }
    std::string plain = as_ascii(text);
    break_lines(plain.data(), osd_columns(s_osd.room));
    osd_draw_text(plain.c_str(), s_osd.text);
    s_osd.text.version++;
    s_osd.text_changed = false;
}

void hand_out(const OsdImage& from, OsdImage& to) {
    if (to.version == from.version) return;
    to.version = from.version;
    to.width = from.width;
    to.height = from.height;
    std::copy_n(from.pixels, from.width * from.height, to.pixels);
}

} // namespace

void host_osd_push(const char* text, int ms) {
    if (!text || !*text) return;
    std::lock_guard lock(s_mutex);
    set_text(s_osd.message, text);
    s_osd.message_end = end_after(ms);
    s_osd.warns = false;
}

void host_osd_warn(const char* text, int ms) {
    std::lock_guard lock(s_mutex);
    const auto is_same = [&](const Warning& other) { return other.text == text; };
    if (*text && std::ranges::none_of(s_osd.warnings, is_same)) s_osd.warnings.push_back({text, ms});
}

void host_osd_retract(const char* text) {
    std::lock_guard lock(s_mutex);
    if (!strcmp(s_osd.message, text)) {
        s_osd.warns = false;
        s_osd.message_end = 0;
        set_text(s_osd.message, "");
    }
    std::erase_if(s_osd.warnings, [&](const Warning& other) { return other.text == text; });
}

bool host_osd_has_message() {
    std::lock_guard lock(s_mutex);
    expire();
    return *s_osd.message;
}

void host_osd_set_status(const char* text) {
    std::lock_guard lock(s_mutex);
    set_text(s_osd.status, text);
}

void host_osd_set_diagnostics(const char* line1, const char* line2) {
    std::lock_guard lock(s_mutex);
    set_text(s_osd.diagnostics[0], line1);
    set_text(s_osd.diagnostics[1], line2);
}

void host_osd_show_lines(bool on) {
    std::lock_guard lock(s_mutex);
    s_osd.no_lines = !on;
    s_osd.text_changed = s_osd.needs_clear = true;
}

void host_osd_show_volume(int percent, int ms) {
    std::lock_guard lock(s_mutex);
    s_osd.volume = std::clamp(percent, 0, 100);
    s_osd.volume_end = end_after(ms);
    s_osd.bar_changed = true;
}

OsdLayout host_osd_layout(int width, int height) {
    constexpr int DESIGNED_HEIGHT = 480, MARGIN = 8, LARGEST = 8;
    const int scale = std::clamp(height / DESIGNED_HEIGHT, 1, LARGEST);
    return {scale, MARGIN * scale, width / scale - 2 * MARGIN};
}

bool host_osd_image(OsdImage& text, int room) {
    std::lock_guard lock(s_mutex);
    expire();
    if (!has_text()) return false;
    if (room && std::exchange(s_osd.room, room) != room) s_osd.text_changed = true;
    if (s_osd.text_changed) redraw_text();
    hand_out(s_osd.text, text);
    return true;
}

bool host_osd_volume_image(OsdImage& bar) {
    std::lock_guard lock(s_mutex);
    expire();
    if (!s_osd.volume_end) return false;
    if (s_osd.bar_changed) {
        osd_draw_volume(s_osd.volume, s_osd.bar);
        s_osd.bar.version++;
        s_osd.bar_changed = false;
    }
    hand_out(s_osd.bar, bar);
    return true;
}

bool host_osd_needs_present() {
    if (psx_rewind_needs_present() || psx_savestate_menu_needs_present() || psx_host_ui_capture_active()) return true;
    std::lock_guard lock(s_mutex);
    expire();
    return has_text() || s_osd.volume_end || s_osd.needs_clear;
}

void host_osd_present_done() {
    std::lock_guard lock(s_mutex);
    s_osd.needs_clear = false;
}

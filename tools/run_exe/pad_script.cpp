#include "tools/run_exe/pad_script.h"

#include "common/text.h"
#include "platform/files.h"
#include "runtime/devices/sio/pads.h"

#include <algorithm>
#include <charconv>

// The names of the buttons, in the order of their bits.
static const char* const BUTTONS[16] = {"select", "l3", "r3", "start", "up",       "right",  "down",  "left",
                                        "l2",     "r2", "l1", "r1",    "triangle", "circle", "cross", "square"};

// Calls `take` with each trimmed piece until it returns false.
template <typename Take> static bool split(const std::string& text, const char* separators, Take take) {
    for (size_t start = 0; start <= text.size();) {
        const size_t end = std::min(text.find_first_of(separators, start), text.size());
        if (!take(trimmed(text.substr(start, end - start)))) return false;
        start = end + 1;
    }
    return true;
}

static bool press(const std::string& name, u16& buttons) {
    const auto* found = std::find(std::begin(BUTTONS), std::end(BUTTONS), name);
    if (found == std::end(BUTTONS)) return false;
    buttons &= ~(1 << (found - BUTTONS));
    return true;
}

static bool read_entry(const std::string& text, PadScriptEntry& entry) {
    const char* end = text.data() + text.size();
    const auto [colon, error] = std::from_chars(text.data(), end, entry.frame);
    if (error != std::errc() || colon == end || *colon != ':') return false;
    entry.buttons = PAD_NO_BUTTONS;
    const std::string names = trimmed(std::string(colon + 1, end));
    return names.empty() || split(names, "+", [&](const std::string& name) { return press(name, entry.buttons); });
}

bool read_pad_script(const std::string& argument, std::vector<PadScriptEntry>& out, std::string& error) {
    std::string text = argument;
    const bool is_file = file_exists(argument) || (!argument.empty() && argument.find(':') == argument.npos);
    if (is_file && read_text_file(argument, text, 1 << 20, &error) != FileRead::ok) return false;
    return split(text, "\n;", [&](const std::string& line) {
        const std::string entry = trimmed(line.substr(0, line.find('#')));
        if (entry.empty()) return true;
        out.push_back({});
        if (read_entry(entry, out.back()) && (out.size() < 2 || out.end()[-2].frame <= out.back().frame)) return true;
        error = "not \"FRAME: BUTTON + BUTTON\", or earlier than the previous entry: " + entry;
        return false;
    });
}

u16 pad_script_buttons(const std::vector<PadScriptEntry>& script, u64 frame) {
    const auto next = std::upper_bound(script.begin(), script.end(), frame,
                                       [](u64 at, const PadScriptEntry& entry) { return at < entry.frame; });
    return next == script.begin() ? u16(PAD_NO_BUTTONS) : next[-1].buttons;
}

#include "config/host_keymap.h"

#include "common/ini_lines.h"
#include "common/log.h"
#include "common/text.h"
#include "config/keybinds.h"
#include "platform/files.h"

#include <SDL3/SDL.h>
#include <vector>

namespace {

struct Binding {
    u32 keycode;
    int scancode;
    u32 modifiers;
};

using Bindings = std::vector<Binding>;

struct Action {
    const char* name;
    const char* usual; // default keys, in the syntax of config.ini
    Bindings bindings = {}, default_bindings = {};
};

Action s_actions[HOST_ACTIONS] = {
    {"fullscreen", "Alt+Return, Ctrl+F"},
    {"turbo", "Tab"},
    {"volumeup", "Keypad +"},
    {"volumedown", "Keypad -"},
    {"displayperf", "F"},
    {"rewind", "F8"},
    {"savestatemenu", "F7"},
    {"scanlines", "F6"},
    {"turbotoggle", "F9"},
    {"capturemark", "Ctrl+M"},
    {"openlauncher", "Escape, Ctrl+L, F10"},
};

const struct {
    const char* prefix;
    u32 modifiers;
} MODIFIERS[] = {{"Ctrl+", SDL_KMOD_CTRL}, {"Alt+", SDL_KMOD_ALT}, {"Shift+", SDL_KMOD_SHIFT}};

// Returns which kinds of modifiers are held. Left and right modifiers count as the same. Caps Lock and the like are ignored.
u32 kinds_of(u32 modifiers) {
    u32 kinds = 0;
    for (const auto& m : MODIFIERS)
        if (modifiers & m.modifiers) kinds |= m.modifiers;
    return kinds;
}

// --- Reading ---

// Removes prefixes such as "Ctrl+" from the text, and returns their modifiers.
u32 take_modifiers(std::string& text) {
    u32 modifiers = 0;
    for (bool taken = true; taken;) {
        taken = false;
        for (const auto& m : MODIFIERS) {
            const std::string prefix = m.prefix;
            if (!same_in_any_case(text.substr(0, prefix.size()), prefix)) continue;
            text = trimmed(text.substr(prefix.size()));
            modifiers |= m.modifiers;
            taken = true;
        }
    }
    return modifiers;
}

void bind(Bindings& bindings, std::string text) {
    constexpr size_t MOST = 4;
    const std::string lower = lowered(text);
    if (text.empty() || lower == "none" || lower == "(unbound)") return;
    Binding binding = {};
    binding.modifiers = take_modifiers(text);
    if (same_in_any_case(text, "Enter")) text = "Return"; // most keyboards say Enter, but SDL says Return
    binding.keycode = SDL_GetKeyFromName(text.c_str());
    binding.scancode = SDL_GetScancodeFromName(text.c_str());
    if (!binding.keycode)
        log_plain_error("host_keymap: unknown key '%s'", text.c_str());
    else if (bindings.size() < MOST)
        bindings.push_back(binding);
}

// Returns true if the comma is a key rather than a separator: only modifiers come before it, and nothing follows.
bool is_comma_key(const std::string& value, size_t start, size_t comma) {
    std::string before = trimmed(value.substr(start, comma - start));
    take_modifiers(before);
    const std::string behind = trimmed(value.substr(comma + 1));
    return before.empty() && (behind.empty() || behind[0] == ',');
}

Bindings bindings_of(const std::string& value) {
    Bindings bindings;
    for (size_t start = 0; start < value.size();) {
        size_t end = value.find(',', start);
        if (end != value.npos && is_comma_key(value, start, end)) end = value.find(',', end + 1);
        end = std::min(end, value.size());
        bind(bindings, trimmed(value.substr(start, end - start)));
        start = end + 1;
    }
    return bindings;
}

void read_bindings(const std::string& text) {
    bool in_section = false;
    const auto enter_section = [&](const std::string& name) { in_section = name == "keymap"; };
    const auto set_value = [&](const std::string& key, const std::string& value) {
        for (Action& action : s_actions)
            if (in_section && key == action.name) action.bindings = bindings_of(value);
    };
    read_ini(text, IniComments::behind_blanks, enter_section, set_value);
}

// --- Labels ---

// Returns a word for a punctuation mark, because these marks are hard to tell apart in the menus' font.
std::string word_for(char sign) {
    static const struct {
        const char *signs, *word;
    } words[] = {{"'\"", "APOS"}, {"+", "PLUS"},  {",<", "COMMA"}, {"-_", "MINUS"}, {".>", "DOT"},  {"/?", "SLASH"},
                 {":;", "SEMI"},  {"=", "EQUAL"}, {"[{", "LBRK"},  {"\\|", "BSLH"}, {"]}", "RBRK"}, {"`~", "GRAVE"}};
    for (const auto& word : words)
        if (std::string(word.signs).find(sign) != std::string::npos) return word.word;
    return std::string(1, sign);
}

std::string modifiers_of(const Binding& binding) {
    std::string text;
    for (const auto& m : MODIFIERS)
        if (binding.modifiers & m.modifiers) text += m.prefix;
    return text;
}

std::string label_of_key(u32 keycode) {
    const std::string name = SDL_GetKeyName(keycode);
    if (name.empty()) return "?";
    std::string label = name.size() == 1 ? word_for(name[0]) : name;
    for (char& letter : label) {
        letter = uppered(letter);
        if (letter < ' ' || letter > 'Z') letter = '?';
    }
    return label;
}

// Returns false if the menus can't show the label. Their font only has ASCII, so the label of "Ö" is "??".
bool fits_font(const std::string& label) { return label.find('?') == std::string::npos; }

} // namespace

void host_keymap_load(const std::string& path) {
    for (Action& action : s_actions) action.bindings = action.default_bindings = bindings_of(action.usual);
    std::string text, error;
    if (read_text_file(path, text, 1 << 20, &error) == FileRead::failed)
        log_warn("using the default hotkeys: %s", error.c_str());
    read_bindings(text);
}

static bool match(const Bindings& bindings, u32 keycode, int scancode, u32 modifiers) {
    for (const Binding& binding : bindings) {
        if (binding.modifiers != kinds_of(modifiers)) continue;
        if (binding.keycode == keycode || (scancode > 0 && binding.scancode == scancode)) return true;
    }
    return false;
}

bool host_keymap_match_event(int action, u32 keycode, int scancode, u32 modifiers) {
    return action >= 0 && action < HOST_ACTIONS && match(s_actions[action].bindings, keycode, scancode, modifiers);
}

bool host_keymap_match_default(int action, u32 keycode, int scancode, u32 modifiers) {
    return action >= 0 && action < HOST_ACTIONS && match(s_actions[action].default_bindings, keycode, scancode, modifiers);
}

int host_keymap_down(int action, const bool keys[512], u32 modifiers) {
    if (!keys || action < 0 || action >= HOST_ACTIONS) return 0;
    for (const Binding& binding : s_actions[action].bindings) {
        const bool is_key = binding.scancode > 0 && binding.scancode < 512;
        if (is_key && binding.modifiers == kinds_of(modifiers) && keys[binding.scancode]) return binding.scancode;
    }
    return 0;
}

std::string host_keymap_label(int action) {
    if (action < 0 || action >= HOST_ACTIONS || s_actions[action].bindings.empty()) return "";
    const Binding& binding = s_actions[action].bindings[0];
    return modifiers_of(binding) + label_of_key(binding.keycode);
}

bool host_keymap_opens_menu(u32 keycode, int scancode, u32 modifiers) {
    if (!host_keymap_match_default(HOST_OPEN_MENU, keycode, scancode, modifiers))
        return host_keymap_match_event(HOST_OPEN_MENU, keycode, scancode, modifiers);
    for (int action = 0; action < HOST_ACTIONS; action++)
        if (action != HOST_OPEN_MENU && host_keymap_match_event(action, keycode, scancode, modifiers)) return false;
    return true;
}

std::string host_keymap_menu_key() {
    const Action& menu = s_actions[HOST_OPEN_MENU];
    for (const Bindings* bindings : {&menu.bindings, &menu.default_bindings})
        for (const Binding& b : *bindings)
            if (fits_font(label_of_key(b.keycode)) && !psx_keybinds_uses_control(1, b.scancode) &&
                host_keymap_opens_menu(b.keycode, b.scancode, b.modifiers))
                return modifiers_of(b) + SDL_GetKeyName(b.keycode);
    return "";
}

std::string host_keymap_close_hint(int action) {
    const std::string key = uppered(host_keymap_label(action));
    return key.empty() || !fits_font(key) ? "ESC / CIRCLE: BACK" : "ESC / " + key + " / CIRCLE: BACK";
}

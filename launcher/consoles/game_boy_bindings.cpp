// The Game Boy's bindings. Each of eight buttons has two keys, which are stored in runtime_prefs.ini as lines like
// "keyboard.up.0=key:82", among others. Each key can be bound only once.
#include "common/ini_lines.h"
#include "launcher/consoles/binding_store.h"
#include "platform/files.h"

#include <fmt/core.h>
#include <vector>

enum { ROWS = 8, SLOTS = 2, SCANCODES = 512 };

static constexpr const char* s_rows[ROWS] = {"up", "down", "left", "right", "a", "b", "start", "select"};
static constexpr u32 s_usual[ROWS][SLOTS] = {{82, 26}, {81, 22}, {80, 4}, {79, 7}, {29, 13}, {27, 14}, {40, 0}, {42, 229}};

static u32 s_keys[ROWS][SLOTS];
static std::string s_path;

static std::string line_start(u32 row, u32 slot) { return fmt::format("keyboard.{}.{}", s_rows[row], slot); }

static std::string key_before(const std::string& line) { return lowered(trimmed(line.substr(0, line.find('=')))); }

static void save() {
    std::string text;
    if (read_text_file(s_path, text, 1 << 20) == FileRead::failed) return;
    std::vector<std::string> lines;
    for_each_piece(text, '\n', [&](const std::string& line) { lines.push_back(line); });
    while (!lines.empty() && lines.back().empty()) lines.pop_back();
    for (u32 row = 0; row < ROWS; row++)
        for (u32 slot = 0; slot < SLOTS; slot++) {
            const std::string start = line_start(row, slot);
            const u32 key = s_keys[row][slot];
            const std::string wanted = start + "=" + (key ? fmt::format("key:{}", key) : "none");
            const auto at =
                std::find_if(lines.begin(), lines.end(), [&](const std::string& line) { return key_before(line) == start; });
            if (at == lines.end())
                lines.push_back(wanted);
            else
                *at = wanted;
        }
    text.clear();
    for (const std::string& line : lines) text += line + "\n";
    write_file_atomic(s_path, text.data(), text.size());
}

// If a key is bound several times, keeps only the first binding that the player chose, or else the first one.
static void keep_one_place(u32 key) {
    u32* kept = nullptr;
    for (const bool chosen : {true, false})
        for (u32 slot = 0; slot < SLOTS; slot++)
            for (u32 row = 0; row < ROWS; row++)
                if (!kept && s_keys[row][slot] == key && (key != s_usual[row][slot]) == chosen) kept = &s_keys[row][slot];
    for (auto& row : s_keys)
        for (u32& other : row)
            if (other == key && &other != kept) other = 0;
}

static void load(const std::string& path) {
    s_path = path;
    memcpy(s_keys, s_usual, sizeof s_keys);
    std::string text;
    read_text_file(path, text, 1 << 20);
    read_ini(
        text, IniComments::whole_lines, [](const std::string&) {},
        [](const std::string& key, const std::string& value) {
            for (u32 row = 0; row < ROWS; row++)
                for (u32 slot = 0; slot < SLOTS; slot++) {
                    u32 code = 0;
                    if (key != line_start(row, slot)) continue;
                    s_keys[row][slot] = sscanf(value.c_str(), "key:%u", &code) == 1 && code < SCANCODES ? code : 0;
                }
        });
    for (u32 code = 1; code < SCANCODES; code++) keep_one_place(code);
}

static bool is_key(int player, u32 row, u32 slot) { return player == 0 && row < ROWS && slot < SLOTS; }

static u32 key(int player, u32 row, u32 slot) { return is_key(player, row, slot) ? s_keys[row][slot] : 0; }

static void set_key(int player, u32 row, u32 slot, u32 key) {
    if (!is_key(player, row, slot) || key >= SCANCODES) return;
    for (auto& others : s_keys)
        for (u32& other : others)
            if (other == key) other = 0;
    s_keys[row][slot] = key;
    save();
}

static void reset_keys(int player) {
    if (player != 0) return;
    memcpy(s_keys, s_usual, sizeof s_keys);
    save();
}

const ConsoleBindings GAME_BOY_BINDINGS = {"gb",    "runtime_prefs.ini", load,   key, set_key, nullptr,
                                           nullptr, reset_keys,          nullptr};

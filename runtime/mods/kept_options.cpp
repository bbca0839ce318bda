#include "runtime/mods/kept_options.h"

#include "common/json.h"
#include "common/log.h"
#include "platform/files.h"
#include "runtime/core/game_start.h"
#include "runtime/hooks/sites.h"
#include "runtime/include/guest_instruction.h"
#include "runtime/memory/memory.h"

#include <algorithm>
#include <climits>
#include <cstdlib>
#include <cstring>
#include <fmt/format.h>
#include <sstream>
#include <utility>

using PSXTovelV4::GameOption;

namespace {

enum { VERSION = 1 };
enum : u32 { MOST = 32 };

struct Kept {
    char name[32];
    u32 address, size;
    i64 min, max;
    u32 saved;
    bool has_saved;
    // True if the game hasn't stored its first value yet. That store will write the saved value instead.
    bool awaits_store;
    // True if it was logged that the game never stored a first value.
    bool was_logged;
};
Kept s_options[MOST];
u32 s_count;
std::string s_file;
// False if the file couldn't be read or is from a newer version. The file isn't overwritten then.
bool s_may_write;
struct {
    int opened, matched, rejected, version_rejected;
} s_reading; // statistics about the file's lines

} // namespace

// --- The file ---

static void take_line(const std::string& line) {
    const size_t equals = line.find('=');
    if (line.empty() || line[0] == '#' || equals == std::string::npos) return;
    const std::string name = line.substr(0, equals), text = line.substr(equals + 1);
    char* end;
    const i64 value = strtoll(text.c_str(), &end, 0);
    if (end == text.c_str()) return;
    if (name == "format_version") s_reading.version_rejected = value > VERSION;
    for (u32 i = 0; i < s_count; i++) {
        Kept& option = s_options[i];
        if (name != option.name) continue;
        const bool fits = value >= option.min && value <= option.max && value >= 0 && value >> 8 * option.size == 0;
        (fits ? s_reading.matched : s_reading.rejected)++;
        if (!fits) continue;
        option.saved = u32(value);
        option.has_saved = true;
    }
}

static void read_saved() {
    std::string text, line, error;
    const FileRead result = read_text_file(s_file, text, 1 << 16, &error);
    s_may_write = result != FileRead::failed;
    if (!s_may_write) log_warn("using the game's default options; changes won't be saved: %s", error.c_str());
    if (result != FileRead::ok) return;
    s_reading.opened = 1;
    std::istringstream lines(text);
    while (!s_reading.version_rejected && std::getline(lines, line)) take_line(line);
    if (!s_reading.version_rejected) return;
    s_may_write = false;
    s_reading.matched = 0;
    for (Kept& option : s_options) option.has_saved = false;
}

static u32 value_in_memory(const Kept& option) {
    u32 word = 0;
    psx_peek_word(option.address & ~3u, &word);
    return word >> 8 * (option.address & 3) & (option.size == 1 ? 0xFF : 0xFFFF);
}

void game_options_save_now() {
    if (!game_has_started()) return;
    std::string text = "# Persistent game options. Written by the runtime on exit.\nformat_version=1\n";
    bool is_worth_it = s_reading.matched;
    for (u32 i = 0; i < s_count; i++) {
        if (s_options[i].awaits_store && !std::exchange(s_options[i].was_logged, true))
            log_info("'%s' keeps its saved value: the game never stored it at its init_store_pc", s_options[i].name);
        const u32 value = s_options[i].awaits_store ? s_options[i].saved : value_in_memory(s_options[i]);
        text += s_options[i].name + ("=" + std::to_string(value)) + "\n";
        is_worth_it |= value != 0;
    }
    if (is_worth_it && s_may_write) write_file_atomic(s_file, text.data(), text.size());
}

// --- The game's first store ---

u32 psx_game_option_store(u32 address, u32 value) {
    for (u32 i = 0; i < s_count; i++)
        if (s_options[i].has_saved && physical_address(s_options[i].address) == physical_address(address))
            return s_options[i].saved;
    return value;
}

// Replaces the options' bytes in the game's store with the saved values. The other bytes keep the game's own values, because a
// store may be wider than an option.
static void store_saved(CPUState* cpu, SiteStep& step, void*) {
    const Instruction store = {step.instruction};
    const u32 width = store.opcode() == OP_SB ? 1 : store.opcode() == OP_SH ? 2 : store.opcode() == OP_SW ? 4 : 0;
    const u32 address = cpu->gpr[store.rs()] + u32(i32(i16(step.instruction))) + u32(step.shift);
    const u32 usual = cpu->gpr[store.rt()];
    u32 value = usual;
    for (u32 i = 0; i < s_count; i++) {
        const u32 offset = physical_address(s_options[i].address) - physical_address(address);
        if (offset >= width) continue; // `width` is 0 if other code is here now
        const u32 bits = (s_options[i].size == 1 ? 0xFF : 0xFFFF) << 8 * offset;
        const u32 saved = psx_game_option_store(s_options[i].address, usual >> 8 * offset) << 8 * offset;
        value = (value & ~bits) | (saved & bits);
        s_options[i].awaits_store = false;
    }
    if (value == usual) return;
    (width == 1 ? cpu->write_byte : width == 2 ? cpu->write_half : cpu->write_word)(address, value);
    step.done = true;
}

// --- Start-up ---

void game_options_configure(const std::string& file, const std::vector<GameOption>& options) {
    if (file.empty() || options.empty()) return;
    s_file = file;
    s_reading = {};
    s_count = 0;
    for (const GameOption& from : options) {
        if (s_count == MOST) break;
        Kept& option = s_options[s_count++];
        option = {{}, from.addr, from.size == 2 ? 2u : 1u, INT32_MIN, INT32_MAX, 0, false, false, false};
        if (from.has_range) option.min = from.min, option.max = from.max;
        const std::string& name = from.name.empty() ? "f" : from.name;
        name.copy(option.name, sizeof option.name - 1);
        for (char& c : option.name) // the name must fit in a line "name=value"
            if (c && (u8(c) < ' ' || strchr("=\"\\", c))) c = '_';
        if (!from.init_store_pc)
            log_warn("game_options.toml: '%s' has no init_store_pc, so it is saved but never restored", option.name);
    }
    read_saved();
    if (!s_reading.matched) return;
    for (u32 i = 0; i < s_count; i++) {
        s_options[i].awaits_store = options[i].init_store_pc && s_options[i].has_saved;
        if (s_options[i].awaits_store) site_add(options[i].init_store_pc, store_saved, nullptr);
    }
    log_info("%d of the game's options loaded from the last run", s_reading.matched);
}

// --- For the debug server ---

std::string game_options_debug_json() {
    std::string fields;
    for (u32 i = 0; i < s_count; i++) {
        const Kept& option = s_options[i];
        fields += fmt::format(R"({}{{"name":"{}","addr":"0x{:08X}","size":{},"min":{},"max":{},"loaded":{},)"
                              R"("valid":{},"cur":{}}})",
                              i ? "," : "", option.name, option.address, option.size, option.min, option.max, option.saved,
                              int(option.has_saved), value_in_memory(option));
    }
    return fmt::format(R"({{"count":{},"have_file":{},"fopen":{},"matched":{},"rejected":{},"version_rejected":{},)"
                       R"("format_version":{},"path":{},"fields":[{}]}})",
                       s_count, int(s_reading.matched > 0), s_reading.opened, s_reading.matched, s_reading.rejected,
                       s_reading.version_rejected, int(VERSION), json_string(s_file), fields);
}

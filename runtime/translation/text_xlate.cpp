#include "runtime/translation/text_xlate_local.h"

#include "common/json.h"
#include "common/text.h"
#include "platform/environment.h"
#include "runtime/diagnostics/dispatch_trace.h"
#include "runtime/gpu/gpu.h"
#include "runtime/memory/text_memory.h"

#include <algorithm>
#include <cstring>
#include <fmt/ranges.h>

namespace {

struct CapturedText {
    u8 bytes[96]; // the beginning of the text
    u16 length;
    Term term;
    u32 address, pc, ra; // where the text was seen last
    u64 count;
};

enum : u32 { A0 = 4, A3 = 7, RA = 31, MOST_CAPTURED = 60000, LONGEST = 512 };

std::string s_folder, s_language = "en";
TextTables s_tables;
bool s_captures;
std::unordered_map<u64, CapturedText> s_captured; // the key is the hash of the text
u64 s_calls, s_hits;

} // namespace

// --- A text in a register ---

static void capture(u64 hash, const TextRecord& record, u32 address, u32 pc, u32 ra) {
    const bool ends_before = !is_text_address(address - 1) || text_byte(address - 1) == 0 ||
                             (text_byte(address - 1) == 0xFF && text_byte(address - 2) == 0xFF);
    if (!ends_before || !sj_capture_worthy(record.span())) return;
    auto found = s_captured.find(hash);
    if (found == s_captured.end()) {
        if (s_captured.size() >= MOST_CAPTURED) return;
        found = s_captured.emplace(hash, CapturedText()).first;
        CapturedText& text = found->second;
        memcpy(text.bytes, record.bytes, std::min<size_t>(record.length, sizeof text.bytes));
        text.length = u16(record.length);
        text.term = record.term;
    }
    CapturedText& text = found->second;
    text.address = address, text.pc = pc, text.ra = ra;
    text.count++;
}

// Returns true if the text has no unexpected control characters. Other data may look like text, but usually contains some.
static bool is_plain(const TextRecord& record) {
    static const bool all_are = env_is_1("PSX_XLATE_ALLOW_NUL");
    if (all_are || record.term == Term::ffff) return true;
    for (u32 i = 0; i < record.length; i++) {
        const u8 c = record.bytes[i];
        if (sj_is_lead(c))
            i++;
        else if (c < 0x20 && c != 0x0A && c != 0x10)
            return false;
    }
    return true;
}

// Returns an empty vector if the translation is too long.
static std::vector<u8> translated(const XlateEntry& entry, Term term) {
    static const bool always_low_first = env_is_1("PSX_XLATE_LE");
    std::vector<u8> text;
    for (const u16 code : sj_encode(entry.text)) {
        if (code != CODE_LINE || term == Term::ffff)
            sj_append(text, code, always_low_first || entry.low_first);
        else if (entry.has_lines)
            text.push_back('\n');
    }
    if (text.empty() || text.size() > LONGEST) return {};
    text.insert(text.end(), term == Term::ffff ? 2 : 1, term == Term::ffff ? 0xFF : 0);
    return text;
}

static void look_at(CPUState* cpu, u32 pc, u32 argument) {
    u32& reg = cpu->gpr[argument];
    if (!s_captures && !s_tables.beginnings[text_byte(reg)]) return;
    TextRecord record;
    if (!is_text_address(reg) || !sj_read_record(reg, record)) return;
    const u64 hash = text_hash(record.span());
    if (s_captures) capture(hash, record, reg, pc, cpu->gpr[RA]);
    const auto entry = s_tables.applies ? s_tables.entries.find(hash) : s_tables.entries.end();
    if (entry == s_tables.entries.end() || !is_plain(record)) return;
    const Term term = entry->second.term == Term::nul ? record.term : entry->second.term;
    const std::vector<u8> text = translated(entry->second, term);
    const u32 copy = text.empty() ? 0 : text_memory_put(text);
    if (!copy) return;
    reg = copy;
    s_hits++;
}

static void look_at_call(CPUState* cpu, u32 pc) {
    constexpr u32 PATCH_EVERY = 512;
    if (s_calls++ % PATCH_EVERY == 0 && s_tables.applies) patch_fixed_texts(s_tables);
    for (u32 r = A0; r <= A3; r++) look_at(cpu, pc, r);
}

// --- Video memory ---

static void text_xlate_vram_upload(int x, int y, int w, int h) { patch_vram(s_tables, x, y, w, h); }

// --- Start-up ---

static void load() {
    restore_fixed_texts(); // otherwise, the new translations wouldn't find their originals
    s_tables = load_text_tables(s_folder, s_language);
    g_gpu_upload_hook = s_tables.applies && !s_tables.vram.empty() ? text_xlate_vram_upload : nullptr;
    fntrace_watch_calls(s_tables.applies || s_captures ? look_at_call : nullptr);
}

void text_xlate_init(const std::string& project_folder, const std::string& language) {
    const char* forced = env_text("PSX_LANG");
    if (*forced)
        s_language = forced;
    else if (!language.empty())
        s_language = language;
    if (!project_folder.empty()) s_folder = project_folder + "/translations";
    const char captures = *env_text("PSX_XLATE_CAPTURE");
    if (captures == '0' || captures == '1') s_captures = captures == '1';
    load();
}

u32 text_xlate_checksum() { return s_tables.applies ? s_tables.checksum : 0; }

void text_xlate_on_savestate_loaded() {
    forget_fixed_texts();
    if (s_tables.applies) patch_fixed_texts(s_tables);
}

// --- For the debug server ---

static std::string stats_json() {
    const auto pending = [](const auto& rows, auto done) { return std::ranges::count(rows, false, done); };
    const auto labels = pending(s_tables.labels, &GlyphLabel::patched);
    const auto messages = pending(s_tables.messages, &MsgInplace::patched);
    u64 applied = 0;
    for (const VramPatch& patch : s_tables.vram) applied += patch.applied;
    return fmt::format(R"({{"lang":{},"apply":{},"capture":{},"table_entries":{},"distinct_captured":{},"calls":{},"hits":{},)"
                       R"("glyph_labels":{},"glyph_patched":{},"glyph_pending":{},"vram_patches":{},"vram_applied":{},)"
                       R"("msg_inplace":{},"msg_inplace_patched":{},"msg_inplace_pending":{}}})",
                       json_string(s_language), s_tables.applies, s_captures, s_tables.entries.size(), s_captured.size(),
                       s_calls, s_hits, s_tables.labels.size(), i64(s_tables.labels.size()) - labels, labels,
                       s_tables.vram.size(), applied, s_tables.messages.size(), i64(s_tables.messages.size()) - messages,
                       messages);
}

template <typename Rows, typename Tell> static std::string list_json(const Rows& rows, Tell tell) {
    constexpr size_t MOST = 1 << 20;
    std::string json;
    for (const auto& row : rows) {
        if (json.size() >= MOST) break;
        const std::string element = tell(row);
        if (!element.empty()) json += (json.empty() ? "" : ",") + element;
    }
    return "[" + json + "]";
}

static std::string captured_json(bool untranslated_only) {
    return list_json(s_captured, [&](const auto& row) -> std::string {
        const auto& [hash, text] = row;
        const bool translated = s_tables.entries.contains(hash);
        if (translated && untranslated_only) return "";
        const std::span<const u8> bytes(text.bytes, std::min<size_t>(text.length, sizeof text.bytes));
        return fmt::format(R"({{"hash":"{:016x}","addr":"{:08x}","pc":"{:08x}","ra":"{:08x}","len":{},"count":{},)"
                           R"("term":"{}","xl":{},"hex":"{}"}})",
                           hash, text.address, text.pc, text.ra, text.length, text.count,
                           text.term == Term::ffff ? "ffff" : "nul", translated, hex_text(bytes));
    });
}

static std::string vram_patches_json() {
    const int applied = s_tables.applies ? patch_vram(s_tables, 0, 0, VRAM_W, VRAM_H) : 0;
    return fmt::format(R"({{"applied_now":{},"patches":{}}})", applied, list_json(s_tables.vram, [](const VramPatch& patch) {
                           return fmt::format(R"({{"x":{},"y":{},"w":{},"h":{},"applied":{}}})", patch.x, patch.y, patch.w,
                                              patch.h, patch.applied);
                       }));
}

static std::string labels_json() {
    return list_json(s_tables.labels, [](const GlyphLabel& label) {
        return fmt::format(R"({{"addr":"{:08x}","width":{},"patched":{},"en":{}}})", label.address, label.width, label.patched,
                           json_string(label.text));
    });
}

std::string text_xlate_debug_json(const std::string& command) {
    if (command == "stats") return stats_json();
    if (command == "vpatch") return vram_patches_json();
    if (command == "glyph") return labels_json();
    if (command != "reload") return captured_json(command == "todo");
    load();
    return fmt::format(R"({{"reloaded":true,"entries":{}}})", s_tables.entries.size());
}

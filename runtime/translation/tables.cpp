// Reads the translation tables. Invalid rows and files are left out.
#include "common/crc32.h"
#include "common/log.h"
#include "common/toml_text.h"
#include "platform/files.h"
#include "runtime/gpu/gpu.h"
#include "runtime/translation/text_xlate_local.h"

#include <algorithm>
#include <filesystem>
#include <set>

using Row = toml::value;

// --- Values of a row ---

static std::string text_of(const Row& value) { return value.is_string() ? toml::get<std::string>(value) : ""; }
static std::string text_of(const Row& row, const std::string& key) { return row.contains(key) ? text_of(row.at(key)) : ""; }

// Returns the text of a row in this language, or in English if there is none.
static std::string text_of(const Row& row, const std::string& language, const char* ending) {
    const std::string key = language + ending;
    return text_of(row, row.contains(key) ? key : std::string("en") + ending);
}

static i64 number_of(const Row& row, const char* key, i64 otherwise = 0) {
    return row.contains(key) && row.at(key).is_integer() ? row.at(key).as_integer() : otherwise;
}

// An address that was written without 0x is read as a decimal number, which is far outside memory.
static bool is_address(const Row& value) { return value.is_integer() && is_text_address(u32(value.as_integer())); }

static u32 address_of(const Row& row, const char* key) { // returns 0 if there is no address
    return row.contains(key) && is_address(row.at(key)) ? u32(row.at(key).as_integer()) : 0;
}

static int digit(char c) {
    return c >= '0' && c <= '9' ? c - '0' : (c | 32) >= 'a' && (c | 32) <= 'f' ? (c | 32) - 'a' + 10 : -1;
}

static std::vector<u8> bytes_of(const std::string& hex) {
    std::vector<u8> bytes;
    for (size_t i = 0; i + 1 < hex.size(); i += 2) {
        const int high = digit(hex[i]), low = digit(hex[i + 1]);
        if (high < 0 || low < 0) return {};
        bytes.push_back(u8(high << 4 | low));
    }
    return bytes;
}

static std::vector<u16> pixels_of(const std::string& hex) {
    const std::vector<u8> bytes = bytes_of(hex);
    std::vector<u16> pixels;
    if (bytes.size() % 2 == 0)
        for (size_t i = 0; i < bytes.size(); i += 2) pixels.push_back(u16(bytes[i] | bytes[i + 1] << 8));
    return pixels;
}

static Term term_of(const std::string& name) {
    return name == "ffff" || name == "FFFF" ? Term::ffff : name == "none" ? Term::none : Term::nul;
}

// --- Rows ---

// Returns false if a value that the row needs is missing or wrong.
static bool read_entry(const Row& row, const std::string& language, TextTables& tables) {
    const std::vector<u8> source = bytes_of(text_of(row, "src_hex"));
    const std::string text = text_of(row, language, "");
    tables.has_full_width |= std::ranges::any_of(source, sj_is_lead); // also counts entries whose translation is still missing
    if (source.empty() || text.empty()) return false;
    const Term term = term_of(text_of(row, "term"));
    const int byte_order = sj_byte_order(source);
    tables.entries[text_hash(source)] = {text, term, byte_order < 0, sj_has_lines(source)};
    tables.beginnings.set(source[0]);
    if (const u32 address = address_of(row, "ram_addr")) {
        tables.messages.push_back({address, source, text, term, false});
        tables.byte_order += byte_order;
    }
    return true;
}

static bool read_label(const Row& row, const std::string& language, TextTables& tables) {
    GlyphLabel label = {address_of(row, "addr"), u32(number_of(row, "width")), bytes_of(text_of(row, "src_hex")),
                        text_of(row, language, ""), false};
    tables.has_full_width |= std::ranges::any_of(label.source, sj_is_lead);
    constexpr u32 WIDEST = 512;
    if (!label.address || label.source.empty() || label.width < label.source.size() || label.width > WIDEST ||
        label.text.empty())
        return false;
    tables.byte_order += sj_byte_order(label.source);
    tables.labels.push_back(std::move(label));
    return true;
}

static bool read_vram_patch(const Row& row, const std::string& language, TextTables& tables) {
    const i64 x = number_of(row, "x", -1), y = number_of(row, "y", -1);
    const i64 w = number_of(row, "w"), h = number_of(row, "h");
    if (x < 0 || y < 0 || w < 1 || h < 1 || x > VRAM_W || y > VRAM_H || w > VRAM_W - x || h > VRAM_H - y) return false;
    VramPatch patch = {
        int(x), int(y), int(w), int(h), pixels_of(text_of(row, "src_hex")), pixels_of(text_of(row, language, "_hex")), 0};
    if (patch.source.size() != size_t(w * h) || patch.replacement.size() != size_t(w * h)) return false;
    tables.vram.push_back(std::move(patch));
    return true;
}

static bool read_separator(const Row& row, const std::string&, TextTables& tables) {
    const u32 address = address_of(row, "addr");
    if (address) tables.separators.push_back({address});
    return address != 0;
}

// --- Files ---

// Values that a row doesn't need. If they are invalid, the author of the table gets a warning.
static constexpr struct Doubtful {
    const char* key;
    bool (*is_good)(const Row&);
    const char* should_be;
} DOUBTFUL[] = {
    {"src_hex", [](const Row& value) { return text_of(value).size() % 2 == 0; }, "two digits per byte"},
    {"term", [](const Row& value) { return text_of(value) == "nul" || term_of(text_of(value)) != Term::nul; },
     "\"nul\", \"ffff\" or \"none\""},
    {"ram_addr", is_address, "an address, such as 0x80012340"},
};

// Warns once per file about each kind of value.
static void warn_about_bad_values(const Row& row, std::set<std::string>& told) {
    for (const Doubtful& value : DOUBTFUL)
        if (row.contains(value.key) && !value.is_good(row.at(value.key)) && told.insert(value.key).second)
            log_warn("%s: %s in line %zu should be %s", row.location().file_name().c_str(), value.key,
                     line_of(row.at(value.key)), value.should_be);
}

static constexpr struct Kind {
    const char* key;
    bool (*read)(const Row&, const std::string&, TextTables&);
} KINDS[] = {{"entry", read_entry}, {"glyph_label", read_label}, {"vram_patch", read_vram_patch}, {"msg_sep", read_separator}};

static void read_rows(const Row& document, const Kind& kind, const std::string& language, TextTables& tables) {
    if (!document.contains(kind.key) || !document.at(kind.key).is_array()) return;
    size_t left_out = 0, first = 0;
    std::set<std::string> told;
    for (const Row& row : document.at(kind.key).as_array())
        if (row.is_table() && kind.read(row, language, tables))
            warn_about_bad_values(row, told);
        else if (!left_out++)
            first = line_of(row);
    if (left_out)
        log_warn("%s: ignoring %zu incomplete or invalid [[%s]]; the first is in line %zu",
                 document.location().file_name().c_str(), left_out, kind.key, first);
}

static bool read_tables(const std::string& path, const std::string& language, bool applies, TextTables& tables) {
    constexpr u64 LARGEST = 64 << 20;
    std::string text, fault;
    Row document;
    try {
        if (read_text_file(path, text, LARGEST, &fault) != FileRead::ok) throw std::runtime_error(fault);
        document = parse_toml(text, path);
    } catch (const std::exception& problem) {
        log_error("translation ignored: %s", problem.what());
        return false;
    }
    tables.checksum += toml_checksum(document); // a sum, because the files come in any order
    for (const auto& [key, value] : document.as_table())
        if (std::ranges::find(KINDS, key, &Kind::key) == std::end(KINDS))
            log_warn("%s: unknown key %s; is it misspelled?", path.c_str(), key.c_str());
        else if (!value.is_array())
            log_warn("%s: %s should be [[%s]]", path.c_str(), key.c_str(), key.c_str());
    // Entries are read even if translation is off, because captured text is looked up in them.
    for (const Kind& kind : KINDS)
        if (applies || kind.read == read_entry) read_rows(document, kind, language, tables);
    return true;
}

TextTables load_text_tables(const std::string& folder, const std::string& language) {
    namespace fs = std::filesystem;
    TextTables tables = {};
    tables.checksum = crc32_compute(language.data(), language.size());
    std::error_code problem;
    if (folder.empty() || !fs::exists(folder, problem)) return tables;
    const bool applies = !language.empty() && language != "jp" && language != "off";
    for (fs::directory_iterator at(folder, problem), end; !problem && at != end; at.increment(problem))
        if (at->path().extension() == ".toml" && file_exists(at->path()))
            tables.files += read_tables(at->path(), language, applies, tables);
    if (applies && !tables.has_full_width && !(tables.entries.empty() && tables.labels.empty())) {
        log_warn("%s: texts ignored: the originals have no full-width characters (Shift-JIS), so this game can't show "
                 "translations",
                 folder.c_str());
        tables.entries.clear(), tables.labels.clear(), tables.messages.clear();
    }
    tables.applies = applies && !(tables.entries.empty() && tables.labels.empty() && tables.vram.empty() &&
                                  tables.messages.empty() && tables.separators.empty());
    log_plain_error("[xlate] loaded %zu entries + %zu glyph-labels + %zu vram-patches + %zu msg-inplace from %d "
                    "file(s) in %s (lang=%s apply=%s)",
                    tables.entries.size(), tables.labels.size(), tables.vram.size(), tables.messages.size(), tables.files,
                    folder.c_str(), language.c_str(), tables.applies ? "on" : "off");
    return tables;
}

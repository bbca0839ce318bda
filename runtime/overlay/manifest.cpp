#include "runtime/overlay/manifest.h"

#include "common/crc32.h"
#include "platform/files.h"
#include "runtime/include/console.h"

#include <algorithm>
#include <cstring>

namespace {

enum : u32 { LONGEST_LINE = 159, LONGEST_TEXT = 128 };

bool is_blank(char c) { return c == ' ' || (c >= '\t' && c <= '\r' && c != '\n'); }

int hex_digit(char c) {
    if (c >= '0' && c <= '9') return c - '0';
    if (c >= 'A' && c <= 'F') return c - 'A' + 10;
    return c >= 'a' && c <= 'f' ? c - 'a' + 10 : -1;
}

// Reads the fields of a line one by one.
class Fields {
public:
    explicit Fields(std::string_view text) : rest_(text) { skip_blanks(); }

    template <typename T> bool hex(T& value) {
        value = 0;
        size_t digits = 0;
        for (; digits < rest_.size() && hex_digit(rest_[digits]) >= 0; digits++) {
            if (digits == 2 * sizeof(T)) return false;
            value = (T)(value << 4 | (T)hex_digit(rest_[digits]));
        }
        if (!digits || (digits < rest_.size() && !is_blank(rest_[digits]))) return false;
        rest_.remove_prefix(digits);
        skip_blanks();
        return true;
    }
    bool is_at_end() const { return rest_.empty(); }

private:
    void skip_blanks() {
        while (!rest_.empty() && is_blank(rest_.front())) rest_.remove_prefix(1);
    }
    std::string_view rest_;
};

bool is_text(std::string_view line) {
    return line.size() <= LONGEST_LINE && line.substr(0, line.find('\r')).size() <= LONGEST_TEXT &&
           std::all_of(line.begin(), line.end(), [](char c) { return c && !(c & 0x80); });
}

bool read_segment(Fields fields, Manifest& manifest, bool& was_there) {
    bool is_right = !was_there && manifest.functions.empty() && fields.hex(manifest.segment) && fields.is_at_end();
    was_there = true;
    return is_right && (manifest.segment == 0 || manifest.segment == KSEG0 || manifest.segment == 0xA0000000);
}

bool read_pair(Fields fields, Manifest& manifest) {
    if (manifest.has_pair) return false;
    manifest.has_pair = true;
    return fields.hex(manifest.pair_id) && fields.is_at_end();
}

bool read_function(Fields fields, Manifest& manifest) {
    ManifestFunction function = {};
    if (!fields.hex(function.entry) || !fields.hex(function.crc) || !fields.is_at_end()) return false;
    manifest.functions.push_back(function);
    return function.entry >> 29 == manifest.segment >> 29;
}

bool read_range(Fields fields, Manifest& manifest) {
    PsxCodeRange range;
    if (!fields.hex(range.start) || !fields.hex(range.length) || !fields.is_at_end()) return false;
    if (manifest.functions.empty()) return true;
    ManifestFunction& function = manifest.functions.back();
    if (function.range_count == MANIFEST_RANGES || !range.length) return false;
    function.ranges[function.range_count++] = range;
    return true;
}

bool read_file_check(std::string_view line, Manifest& manifest) {
    constexpr std::string_view BEGIN = "# psxtovel overlay library ";
    if (line.substr(0, BEGIN.size()) != BEGIN) return true;
    manifest.has_file = true;
    Fields fields(line.substr(BEGIN.size()));
    return fields.hex(manifest.file_size) && fields.hex(manifest.file_crc) && fields.is_at_end();
}

bool read_line(std::string_view line, Manifest& manifest, bool& has_segment) {
    if (!is_text(line)) return false;
    if (!read_file_check(line, manifest)) return false;
    while (!line.empty() && is_blank(line.front())) line.remove_prefix(1);
    if (line.empty() || (line.size() > 1 && !is_blank(line[1]))) return true;
    Fields fields(line.substr(1));
    switch (line[0]) {
    case 'S': return read_segment(fields, manifest, has_segment);
    case 'P': return read_pair(fields, manifest);
    case 'F': return read_function(fields, manifest);
    case 'R': return read_range(fields, manifest);
    }
    return true;
}

bool is_in(u32 address, const PsxCodeRange& range, u32 room) {
    u32 offset = physical_address(address) - physical_address(range.start);
    return offset < range.length && range.length - offset >= room;
}

bool fits_in_ram(const ManifestFunction& function) {
    bool has_entry = false;
    for (u32 i = 0; i < function.range_count; i++) {
        const PsxCodeRange& range = function.ranges[i];
        u32 start = physical_address(range.start);
        if (start >= RAM_BYTES_MAX || range.length > RAM_BYTES_MAX - start) return false;
        has_entry |= is_in(function.entry, range, 1);
    }
    return has_entry;
}

bool entries_are_unique(const Manifest& manifest) {
    std::vector<u32> entries;
    for (const ManifestFunction& function : manifest.functions) entries.push_back(physical_address(function.entry));
    std::sort(entries.begin(), entries.end());
    return std::adjacent_find(entries.begin(), entries.end()) == entries.end();
}

} // namespace

bool man_structurally_valid(const ManifestFunction& function) {
    u32 segment = function.entry >> 29;
    bool has_segment = segment == 0 || segment == 4 || segment == 5, has_entry = false;
    if (!has_segment || (function.entry & 3) || physical_address(function.entry) >= RAM_BYTES_MAX) return false;
    if (!function.range_count || function.range_count > MANIFEST_RANGES) return false;
    for (u32 i = 0; i < function.range_count; i++) {
        const PsxCodeRange& range = function.ranges[i];
        u32 start = range.start - KSEG0;
        if (start >= RAM_BYTES_MAX || ((range.start | range.length) & 3) || range.length < 4 ||
            range.length > RAM_BYTES_MAX - start)
            return false;
        for (u32 k = 0; k < i; k++) {
            u32 other = function.ranges[k].start - KSEG0;
            if (start < other + function.ranges[k].length && other < start + range.length) return false;
        }
        has_entry |= is_in(function.entry, range, 4);
    }
    return has_entry;
}

bool parse_manifest_text(std::string_view text, Manifest& manifest) {
    manifest = {};
    bool has_segment = false;
    while (!text.empty()) {
        size_t end = std::min(text.find('\n'), text.size());
        if (end && !read_line(text.substr(0, end), manifest, has_segment)) return false;
        text.remove_prefix(std::min(end + 1, text.size()));
    }
    const std::vector<ManifestFunction>& functions = manifest.functions;
    return !functions.empty() && man_structurally_valid(functions.back()) &&
           std::all_of(functions.begin(), functions.end(), fits_in_ram) && entries_are_unique(manifest);
}

bool parse_manifest(const std::string& path, Manifest& manifest) {
    enum : u32 { LARGEST = 64 << 20 };
    std::string text;
    return read_text_file(path, text, LARGEST) == FileRead::ok && parse_manifest_text(text, manifest);
}

int psx_overlay_cache_name_parse(const char* name, u32* region, u32* tag) {
    constexpr size_t FIELD = 8, SHORT = 2 * FIELD + 1, LONG = 3 * FIELD + 2;
    std::string_view text = name;
    if (text.size() < 3 || text.substr(text.size() - 3) != ".so") return 0;
    text.remove_suffix(3);
    if (text.size() != SHORT && text.size() != LONG) return 0;
    for (size_t i = 0; i < text.size(); i++)
        if (i % (FIELD + 1) == FIELD ? text[i] != '_' : hex_digit(text[i]) < 0) return 0;
    *region = (u32)strtoul(std::string(text.substr(0, FIELD)).c_str(), nullptr, 16);
    *tag = (u32)strtoul(std::string(text.substr(FIELD + 1, FIELD)).c_str(), nullptr, 16);
    return 1;
}

std::string manifest_path(const std::string& library) {
    size_t end = library.size() > 3 && library.compare(library.size() - 3, 3, ".so") == 0 ? library.size() - 3 : library.size();
    return library.substr(0, end) + ".ranges";
}

bool fits_manifest(const std::string& library, const Manifest& manifest, std::string& error) {
    enum : u32 { LARGEST = 256 << 20 };
    std::vector<u8> file;
    if (read_file(library, file, LARGEST, &error) != FileRead::ok) return false;
    error = "the file is damaged";
    return !manifest.has_file ||
           (file.size() == manifest.file_size && crc32_compute(file.data(), file.size()) == manifest.file_crc);
}

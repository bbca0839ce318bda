#include "translator/captures.h"

#include "platform/files.h"

#include <algorithm>
#include <cstdlib>
#include <string_view>

namespace {

// Reads JSON from front to back. Each function returns false if the text isn't what it expects.
class Json {
public:
    explicit Json(std::string_view text) : rest_(text) {}

    bool take(char c) {
        skip_blanks();
        if (rest_.empty() || rest_.front() != c) return false;
        rest_.remove_prefix(1);
        return true;
    }
    // Reads a string. Escapes aren't supported, because capture files have none.
    bool string(std::string_view& out) {
        if (!take('"')) return false;
        const size_t end = rest_.find_first_of("\"\\");
        if (end == rest_.npos || rest_[end] != '"') return false;
        out = rest_.substr(0, end);
        rest_.remove_prefix(end + 1);
        return true;
    }
    bool number(u64& out) {
        skip_blanks();
        size_t digits = 0;
        for (out = 0; digits < rest_.size() && isdigit((u8)rest_[digits]); digits++)
            out = out * 10 + (u64)(rest_[digits] - '0');
        rest_.remove_prefix(digits);
        return digits > 0 && digits < 19;
    }
    // Calls read() for each element of a list between two brackets.
    template <typename F> bool list(char open, char close, F read) {
        if (!take(open)) return false;
        if (take(close)) return true;
        do {
            if (!read()) return false;
        } while (take(','));
        return take(close);
    }
    template <typename F> bool object(F read) {
        return list('{', '}', [&] {
            std::string_view key;
            return string(key) && take(':') && read(key);
        });
    }
    bool skip() {
        std::string_view text;
        u64 value;
        skip_blanks();
        if (rest_.empty() || depth_ == 8) return false;
        depth_++;
        bool is_right = rest_.front() == '"'   ? string(text)
                        : rest_.front() == '[' ? list('[', ']', [&] { return skip(); })
                        : rest_.front() == '{' ? object([&](std::string_view) { return skip(); })
                                               : number(value);
        depth_--;
        return is_right;
    }

private:
    void skip_blanks() { rest_.remove_prefix(std::min(rest_.find_first_not_of(" \t\r\n"), rest_.size())); }
    std::string_view rest_;
    int depth_ = 0;
};

bool read_base64(std::string_view text, std::vector<u8>& out) {
    static constexpr std::string_view DIGITS = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";
    static const std::vector<u8> values = [] {
        std::vector<u8> table(256, 255);
        for (size_t i = 0; i < DIGITS.size(); i++) table[(u8)DIGITS[i]] = (u8)i;
        return table;
    }();
    u32 bits = 0, count = 0;
    while (!text.empty() && text.back() == '=') text.remove_suffix(1);
    for (const char c : text) {
        const u8 value = values[(u8)c];
        if (value == 255) return false;
        bits = bits << 6 | value;
        if (++count % 4 != 1) out.push_back((u8)(bits >> (6 - 2 * ((count - 1) % 4))));
    }
    return true;
}

bool read_address(Json& json, u32& out) {
    std::string_view text;
    if (!json.string(text) || text.size() != 10 || text.substr(0, 2) != "0x") return false;
    char* end;
    const std::string digits(text.substr(2));
    out = (u32)strtoul(digits.c_str(), &end, 16);
    return !*end;
}

bool read_addresses(Json& json, std::vector<u32>& out) {
    return json.list('[', ']', [&] {
        out.push_back(0);
        return read_address(json, out.back());
    });
}

bool read_window(Json& json, Image& image) {
    std::string_view schema, bytes;
    u32 start = 0;
    u64 size = 0, guard = 0;
    image.kind = Image::OVERLAY;
    bool is_whole = json.object([&](std::string_view key) {
        if (key == "schema") return json.string(schema);
        if (key == "load_addr") return read_address(json, start);
        if (key == "size") return json.number(size);
        if (key == "guard_bytes") return json.number(guard);
        if (key == "bytes_b64") return json.string(bytes);
        if (key == "executed_pcs") return read_addresses(json, image.executed);
        if (key == "dispatch_entry_segments")
            return json.object([&](std::string_view segment) {
                return segment == "kseg0" ? read_addresses(json, image.entries) : json.skip();
            });
        return json.skip();
    });
    if (!is_whole || schema != "psxtovel overlay capture v3" || !read_base64(bytes, image.bytes)) return false;
    if (image.bytes.size() != size || guard > size || !is_overlay_at(start, size)) return false;
    image.regions = {{start, (u32)size & ~3u, 0, true}};
    auto is_elsewhere = [&](u32 address) { return (address & 3) || !image.region_of(address); };
    return std::none_of(image.entries.begin(), image.entries.end(), is_elsewhere) &&
           std::none_of(image.executed.begin(), image.executed.end(), is_elsewhere);
}

} // namespace

bool read_captures(const std::string& path, std::vector<Image>& images, std::string& error) {
    enum : u32 { LARGEST = 256 << 20 };
    std::string text;
    if (read_text_file(path, text, LARGEST, &error) != FileRead::ok) return false;
    Json json(text);
    error = path + ": not a capture of guest code";
    return json.list('[', ']', [&] { return read_window(json, images.emplace_back()); });
}

#include "runtime/overlay/capture_file.h"

#include "common/json.h"
#include "common/log.h"
#include "platform/files.h"

#include <algorithm>
#include <cstdarg>
#include <cstdio>
#include <filesystem>
#include <functional>
#include <unistd.h>

namespace fs = std::filesystem;

namespace {

__attribute__((format(printf, 1, 2))) std::string text(const char* format, ...) {
    char buffer[1024];
    va_list args;
    va_start(args, format);
    vsnprintf(buffer, sizeof buffer, format, args);
    va_end(args);
    return buffer;
}

// --- The text of a capture ---

void add_base64(std::string& out, const std::vector<u8>& bytes) {
    static const char DIGITS[] = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";
    for (size_t at = 0; at < bytes.size(); at += 3) {
        const size_t left = bytes.size() - at;
        const u32 bits = u32(bytes[at] << 16 | (left > 1 ? bytes[at + 1] << 8 : 0) | (left > 2 ? bytes[at + 2] : 0));
        out += DIGITS[bits >> 18];
        out += DIGITS[bits >> 12 & 63];
        out += left > 1 ? DIGITS[bits >> 6 & 63] : '=';
        out += left > 2 ? DIGITS[bits & 63] : '=';
    }
}

std::string address_list(const std::vector<u32>& addresses) {
    std::string out = "[";
    for (u32 address : addresses) out += text("%s\"0x%08X\"", out.size() > 1 ? ", " : "", address);
    return out + "]";
}

std::string capture_text(const std::vector<CapturedWindow>& windows) {
    std::string out = "[\n";
    for (const CapturedWindow& window : windows) {
        const std::string entries = address_list(window.entries);
        if (&window != windows.data()) out += ",\n";
        out += "  {\n    \"schema\": \"psxtovel overlay capture v3\",\n";
        out += text("    \"load_addr\": \"0x%08X\",\n    \"size\": %zu,\n    \"guard_bytes\": %u,\n    \"bytes_b64\": \"",
                    window.start, window.bytes.size(), window.guard_bytes);
        add_base64(out, window.bytes);
        out += "\",\n    \"executed_pcs\": " + address_list(window.executed);
        out += ",\n    \"dispatch_entry_pcs\": " + entries;
        out += ",\n    \"dispatch_entry_segments\": {\"kuseg\": [], \"kseg0\": " + entries + ", \"kseg1\": []}";
        out += ",\n    \"function_entry_pcs\": [],\n    \"seeds\": " + entries + "\n  }";
    }
    return out + "\n]\n";
}

// Returns a hash of the capture: FNV-1a with a basis of its own.
u64 signature_of(const std::string& content) {
    u64 hash = 0x14650FB0739D0383;
    for (const char c : content) hash = (hash ^ u8(c)) * 0x100000001B3;
    return hash;
}

// --- The files ---

// Returns the name under which the folder already has the capture. If it doesn't have it yet, returns a free name.
std::string history_name(const std::string& folder, const std::string& content, u64 signature, bool& is_there) {
    std::string name = text("%s/%016llX.json", folder.c_str(), (unsigned long long)signature), other;
    is_there = true;
    for (u32 n = 1;; n++) {
        const FileRead found = read_text_file(name, other, 1ull << 30);
        if (found == FileRead::missing) is_there = false;
        if (found != FileRead::ok || other == content) return name;
        name = text("%s/%016llX-%u.json", folder.c_str(), (unsigned long long)signature, n);
    }
}

// Removes all but the newest files.
void prune_history(const std::string& folder) {
    constexpr size_t MOST_FILES = 32;
    constexpr uintmax_t MOST_BYTES = 100 << 20;
    std::error_code error;
    std::vector<std::pair<fs::file_time_type, fs::path>> files;
    for (fs::directory_iterator at(folder, error), end; !error && at != end; at.increment(error))
        if (at->path().extension() == ".json") files.emplace_back(at->last_write_time(error), at->path());
    std::ranges::sort(files, std::greater());
    uintmax_t bytes = 0;
    for (size_t i = 0; i < files.size(); i++) {
        const uintmax_t size = fs::file_size(files[i].second, error);
        bytes += error ? 0 : size;
        if (i >= MOST_FILES || (i && bytes > MOST_BYTES)) fs::remove(files[i].second, error);
    }
}

// Removes the white space between the values.
std::string on_one_line(const std::string& json) {
    std::string out;
    bool is_string = false;
    for (size_t i = 0; i < json.size(); i++) {
        const char c = json[i];
        if (c == '"') is_string = !is_string;
        if (is_string || !isspace((u8)c)) out += c;
    }
    return out;
}

void append_line(const std::string& path, const std::string& line) {
    std::error_code error;
    const uintmax_t size = fs::file_size(path, error);
    bool is_written = false;
    if (FILE* file = fopen(path.c_str(), "a+b")) {
        const bool breaks_off = !error && size && fseek(file, -1, SEEK_END) == 0 && getc(file) != '\n';
        fseek(file, 0, SEEK_END);
        const std::string all = (breaks_off ? "\n" : "") + line + "\n";
        is_written = fwrite(all.data(), 1, all.size(), file) == all.size() && fflush(file) == 0 && fsync(fileno(file)) == 0;
        is_written &= fclose(file) == 0;
    }
    if (!is_written) log_error("failed to append overlay capture history %s", path.c_str());
}

void log_capture(const std::string& path, const std::string& content, u64 signature, const char* reason,
                 CaptureHistory& history) {
    if (!history.enabled || signature == history.last_signature) return;
    history.last_signature = signature;
    history.sequence++;
    std::string copy;
    if (!history.folder.empty()) {
        copy = text("%s/%s_%s_%04u_%016llX.json", history.folder.c_str(), history.game_id.c_str(), history.session.c_str(),
                    history.sequence, (unsigned long long)signature);
        std::error_code error;
        fs::create_directories(history.folder, error);
        if (!write_file_atomic(copy, content.data(), content.size())) {
            log_error("failed to persist overlay capture snapshot %s", copy.c_str());
            copy.clear();
        }
    }
    std::string line =
        text("{\"schema\":\"psxtovel overlay capture addendum v%d\",\"game\":\"%s\",\"session\":\"%s\",\"sequence\":%u,"
             "\"reason\":\"%s\",\"fnv64\":\"%016llX\",",
             copy.empty() ? 1 : 2, history.game_id.c_str(), history.session.c_str(), history.sequence, reason,
             (unsigned long long)signature);
    if (copy.empty()) {
        line += "\"captures\":" + on_one_line(content) + "}";
    } else {
        std::vector<char> escaped(6 * copy.size() + 1);
        json_escape_string(escaped.data(), escaped.size(), copy.c_str());
        line += "\"snapshot\":\"" + std::string(escaped.data()) + "\"}";
    }
    const fs::path folder = fs::path(path).parent_path();
    append_line((folder.empty() ? fs::path(".") : folder) / "overlay_captures.addendum.jsonl", line);
}

} // namespace

bool capture_file_write(const std::string& path, const std::vector<CapturedWindow>& windows, const char* reason,
                        CaptureHistory& history) {
    const std::string content = capture_text(windows), folder = path + ".d";
    const u64 signature = signature_of(content);
    std::error_code failed;
    fs::create_directories(folder, failed);
    bool is_there;
    const std::string name = history_name(folder, content, signature, is_there);
    if (!is_there && !write_file_atomic(name, content.data(), content.size())) {
        log_error("ERROR: additive capture history write failed: %s", name.c_str());
        return false;
    }
    if (is_there) fs::last_write_time(name, fs::file_time_type::clock::now(), failed);
    prune_history(folder);
    if (!write_file_atomic(path, content.data(), content.size())) {
        log_error("ERROR: latest capture write failed: %s", path.c_str());
        return false;
    }
    log_capture(path, content, signature, reason, history);
    return true;
}

// Finds build tools: a folder with cmake and a compiler that the player chose, tools for all games, or the system's tools.
#include "common/text.h"
#include "platform/environment.h"
#include "platform/files.h"
#include "runtime/codegen_host/codegen_local.h"

#include <algorithm>
#include <cstdlib>
#include <unistd.h>

namespace fs = std::filesystem;

// If one version continues where the other ends, it is the higher one: 1.0 is above 1.
int version_cmp(const char* a, const char* b) {
    struct Version {
        const char* at;
        bool next(unsigned long& number) {
            if (!isdigit((u8)*at)) return false;
            char* end;
            number = strtoul(at, &end, 10);
            at = end + (*end == '.');
            return true;
        }
    };
    auto begin = [](const char* text) {
        if (!text) text = "";
        return Version{text + ((*text | 32) == 'v' && isdigit((u8)text[1]))};
    };
    Version x = begin(a), y = begin(b);
    while (true) {
        unsigned long i = 0, j = 0;
        const bool has_i = x.next(i), has_j = y.next(j);
        if (!has_i || !has_j) return has_i - has_j;
        if (i != j) return i < j ? -1 : 1;
    }
}

// --- Folders with build tools ---

constexpr char BROKEN[] = ".broken";

static bool has_cmake(const fs::path& folder) { return file_exists(folder / "bin/cmake"); }

// Returns the first wanted folder directly below `folder`, or an empty path.
static fs::path first_below(const fs::path& folder, bool (*is_wanted)(const fs::path&)) {
    std::error_code error;
    for (const fs::directory_entry& entry : fs::directory_iterator(folder, error))
        if (entry.path().filename().string()[0] != '.' && entry.path().extension() != BROKEN && is_wanted(entry.path()))
            return entry.path();
    return {};
}

fs::path find_toolchain_pack(const fs::path& folder) {
    return folder.empty() || has_cmake(folder) ? folder : first_below(folder, has_cmake);
}

bool is_our_pack(const fs::path& folder) { return file_exists(folder / PACK_MARK); }

static bool is_foreign(const fs::path& place) {
    std::error_code error;
    const fs::file_type type = fs::symlink_status(place, error).type();
    return type == fs::file_type::symlink || (fs::exists(place, error) && !is_our_pack(place));
}

fs::path place_for_pack(const fs::path& base, const std::string& name, const char* ending) {
    fs::path place = base / (name + ending);
    for (int number = 2; is_foreign(place); number++) place = base / (name + "-" + std::to_string(number) + ending);
    return place;
}

// Only finds our own packs, because the player may keep other things there, too.
static fs::path find_pack_in_cache(const fs::path& base) {
    const auto is_pack = [](const fs::path& folder) { return is_our_pack(folder) && has_cmake(folder); };
    for (const char* name : {"latest", "offline"})
        if (is_pack(base / name)) return base / name;
    return first_below(base, is_pack);
}

std::vector<fs::path> collect_toolchain_cache_bases() {
    const struct {
        const char *variable, *below;
    } places[] = {{"VANTORR_TOOLCHAIN_CACHE", ""},
                  {"VANTORR_DATA_HOME", "toolchains/cmake-clang-v1"},
                  {"XDG_DATA_HOME", "vantorr/toolchains/cmake-clang-v1"},
                  {"XDG_DATA_HOME", "psxtovel/toolchains/cmake-clang-v1"},
                  {"HOME", ".local/share/vantorr/toolchains/cmake-clang-v1"},
                  {"HOME", ".local/share/psxtovel/toolchains/cmake-clang-v1"}};
    std::vector<fs::path> bases;
    for (const auto& place : places) {
        const fs::path start = env_text(place.variable), base = *place.below ? start / place.below : start;
        if (!start.empty() && std::find(bases.begin(), bases.end(), base) == bases.end()) bases.push_back(base);
    }
    return bases;
}

static fs::path stamp_file() { return g_codegen.root / "toolchain/.psxtovel-bin"; }

static fs::path stamped_pack() {
    std::string line;
    if (read_text_file(stamp_file(), line, 4096) != FileRead::ok) return {};
    line.resize(line.find_last_not_of(" \r\n") + 1);
    return find_toolchain_pack(fs::path(line).parent_path());
}

void write_project_toolchain_stamp(const fs::path& bin) {
    std::error_code error;
    fs::create_directories(stamp_file().parent_path(), error);
    const std::string line = bin.string() + "\n";
    write_file_atomic(stamp_file(), line.data(), line.size());
}

static fs::path resolve_toolchain_bin() {
    for (const char* variable : {"VANTORR_TOOLCHAIN_DIR", "PSXTOVEL_TOOLCHAIN_DIR", "TOOLCHAIN_DIR"})
        if (const fs::path pack = find_toolchain_pack(env_text(variable)); !pack.empty()) return pack / "bin";
    if (const fs::path pack = stamped_pack(); !pack.empty()) return pack / "bin";
    if (const fs::path pack = find_toolchain_pack(g_codegen.root / "toolchain"); !pack.empty()) return pack / "bin";
    for (const fs::path& base : collect_toolchain_cache_bases())
        if (const fs::path pack = find_pack_in_cache(base); !pack.empty()) return pack / "bin";
    fs::path cmake = env_text("CMAKE");
    if (cmake.filename() != "cmake" || !file_exists(cmake)) cmake = find_program("cmake");
    return cmake.parent_path();
}

bool activate_toolchain() {
    g_codegen.toolchain = resolve_toolchain_bin();
    if (g_codegen.toolchain.empty()) return false;
    const std::string bin = g_codegen.toolchain, path = env_text("PATH");
    if ((":" + path + ":").find(":" + bin + ":") == path.npos) setenv("PATH", (bin + ":" + path).c_str(), 1);
    return true;
}

// --- Whether they work ---

static bool works(std::vector<std::string> arguments) {
    ProcessStart start;
    start.arguments = std::move(arguments);
    start.output = start.errors = ProcessOutput::discarded;
    const ProcessResult result = process_run(start, 60000);
    return result.started && result.exit_code == 0;
}

// Returns the C++ compiler in `bin`, else the system's. Tries names in the same order as psxtovel/psxtovel_cli.py.
static std::string compiler_of(const fs::path& bin) {
    for (const char* name : {"c++", "g++", "clang++"})
        if (file_exists(bin / name)) return bin / name;
    return find_program("c++");
}

bool toolchain_bin_is_healthy(const fs::path& bin) {
    const std::string compiler = compiler_of(bin);
    if (compiler.empty() || !works({bin / "cmake", "--version"})) return false;
    std::error_code error;
    std::string folder = fs::temp_directory_path(error) / "psxtovel-XXXXXX"; // mkdtemp completes this to a name that is free
    if (!mkdtemp(folder.data())) return false;
    const std::string source = folder + "/probe.cpp";
    constexpr char PROGRAM[] = "int main(void){return 0;}\n";
    const bool builds =
        write_file_fast(source, PROGRAM, sizeof PROGRAM - 1) && works({compiler, source, "-o", folder + "/probe"});
    fs::remove_all(folder, error);
    return builds;
}

std::string read_pack_version(const fs::path& pack) {
    std::string text;
    if (read_text_file(pack / PACK_MARK, text, 4096) != FileRead::ok) return "";
    size_t at = text.find("\"version\"");
    if (at == text.npos || (at = text.find('"', at + 9)) == text.npos) return "";
    return text.substr(at + 1, std::min<size_t>(text.find('"', at + 1) - at - 1, 63));
}

// Returns whether the build tools are new enough. Tools without a version count as new enough: some packs don't state theirs,
// and the system keeps its own tools up to date.
static bool meets_minimum(const fs::path& bin) {
    const std::string minimum = lowered(env_text("VANTORR_TOOLCHAIN_MIN_VERSION"));
    if (minimum == "0" || minimum == "off" || minimum == "none") return true;
    const std::string version = read_pack_version(bin.parent_path());
    return version.empty() || version_cmp(version.c_str(), minimum.empty() ? "1.0.14" : minimum.c_str()) >= 0;
}

// Renames a pack of ours that doesn't work, so that others are tried.
static bool set_aside(const fs::path& bin) {
    std::error_code error;
    const fs::path pack = fs::canonical(bin, error).parent_path();
    for (const fs::path& base : collect_toolchain_cache_bases()) {
        if (error || !is_our_pack(pack) || pack.parent_path() != fs::weakly_canonical(base, error)) continue;
        if (fs::is_symlink(base / "latest", error)) fs::remove(base / "latest", error);
        const fs::path aside = place_for_pack(pack.parent_path(), pack.filename(), BROKEN);
        fs::remove_all(aside, error);
        fs::rename(pack, aside, error);
        fs::remove(stamp_file(), error);
        g_codegen.repair_note =
            "Portable toolchain is installed but cannot compile/link (path or library error). Redownload the latest pack.";
        return !error;
    }
    return false;
}

int host_toolchain_is_ready() {
    enum { ROUNDS = 3 };
    g_codegen.repair_note.clear();
    for (int round = 0; round < ROUNDS && activate_toolchain(); round++) {
        const fs::path& bin = g_codegen.toolchain;
        if (toolchain_bin_is_healthy(bin)) return meets_minimum(bin);
        if (!set_aside(bin)) return 0;
    }
    return 0;
}

const char* host_toolchain_repair_note() { return g_codegen.repair_note.empty() ? nullptr : g_codegen.repair_note.c_str(); }

bool find_python() {
    const fs::path pack = g_codegen.toolchain.parent_path();
    for (const std::string& python : {std::string(env_text("VANTORR_PYTHON")), std::string(env_text("PYTHON")),
                                      (pack / "python/bin/python3").string(), find_program("python3")})
        if (!python.empty() && file_exists(python)) {
            g_codegen.python = python;
            return true;
        }
    return false;
}

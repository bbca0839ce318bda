// Tools for the mod tests: a temporary mods folder, manifests made of a few lines, and ZIP archives.
#pragma once

#include "common/bytes.h"
#include "common/crc32.h"
#include "common/text.h"
#include "mods/mod_packages.h"
#include "tests/disc_rig.h"

#include <zlib.h>

using namespace PSXTovelV4;

// Returns the head of a manifest in the newest format. Tables can follow.
inline std::string manifest_head(const std::string& id, const std::string& version = "1.0.0", const std::string& more = "") {
    return "format_version = 11\nid = \"" + id + "\"\nversion = \"" + version + "\"\nname = \"" + id + "\"\n" + more +
           "[[target]]\ngame_id = \"*\"\n";
}
inline std::string feature(const std::string& id, bool on = false) {
    return "[[feature]]\nid = \"" + id + "\"\nname = \"The " + id + "\"\ndefault_enabled = " + (on ? "true" : "false") + "\n";
}
inline std::string integer_option(const std::string& feature, const std::string& id, int low, int high, int value) {
    return "[[option]]\nfeature = \"" + feature + "\"\nid = \"" + id + "\"\nlabel = \"Label " + id +
           "\"\ntype = \"integer\"\nmin = " + std::to_string(low) + "\nmax = " + std::to_string(high) +
           "\ndefault = " + std::to_string(value) + "\n";
}
// Returns a patch for the program in memory. `what` is the manifest's line that says what replaces the expected bytes.
inline std::string patch(const std::string& feature, const std::string& address, const std::string& expected,
                         const std::string& what) {
    return "[[patch]]\nfeature = \"" + feature + "\"\ntarget = \"main_exe\"\naddress = " + address + "\nexpected = \"" +
           expected + "\"\n" + what + "\n";
}

inline const std::string OVERLAY_BYTES = "payload of an overlay"; // content of data/over.bin

// Returns a manifest with one of everything that it may contain.
inline std::string full_manifest() {
    const std::string digest = sha256_text("x");
    return R"(format_version = 11
id = "full.package"
version = "1.2.0-beta"
name = "Full"
source_url = "https://example.org"
prepare = "maker"
conflicts = ["other"]
[[author_link]]
name = "Home"
url = "http://example.org"
[[target]]
game_id = "GAME"
disc_sha256 = ")" +
           digest + R"("
[[dependency]]
id = "base"
version = "^1.0.0"
[[feature]]
id = "f"
name = "F"
vsync = "off"
[[feature]]
id = "g"
name = "G"
channel = "experimental"
default_enabled = 1
[[option]]
feature = "f"
id = "low"
label = "Low"
type = "integer"
min = 0
max = 10
step = 3
default = 9
[[option]]
feature = "f"
id = "high"
label = "High"
type = "integer"
min = 0
max = 4294967295
default = 10
[[option]]
feature = "f"
id = "mode"
label = "Mode"
type = "choice"
default = "wide"
choice = [{value = "wide", label = "W"}, {value = "tall", label = "T"}]
[[option]]
feature = "f"
id = "sw"
label = "Switch"
type = "boolean"
[[resource]]
feature = "f"
id = "medium"
label = "Medium"
size = 100
sha256 = ")" +
           digest + R"("
[[resource]]
feature = "f"
id = "source"
label = "Source"
format = "psx-disc"
size = 536870912
sha256 = ")" +
           digest + R"("
input_only = true
shared_source = "shared"
[[constraint]]
feature = "f"
kind = "ordered_integer"
direction = "nondecreasing"
options = ["low", "high"]
[[constraint]]
feature = "f"
kind = "requires_feature"
requires_feature = "g"
[[requirement]]
feature = "f"
package = "base"
requires_feature = "x"
when = {mode = "tall"}
[[patch]]
feature = "f"
target = "main_exe"
address = 0x80010000
expected = "DE AD_be ef"
replace = "00000001"
when_option = "sw"
when_value = "true"
when_integer = {option = "low", op = "eq", value = 3}
[[patch]]
feature = "f"
target = "main_exe"
address = 0x80010000
expected = "0000 043c 0000 8434"
replace_from = {option = "high", encoding = "mips_lui_ori_u32"}
[[patch]]
feature = "f"
target = "disc"
offset = 2350
expected = "0102"
fields = [{offset = 1, replace = "ff"}, {option = "low", encoding = "u8"}]
[[overlay]]
feature = "f"
target = "disc_user"
offset = 2048
file = "data\\over.bin"
sha256 = ")" +
           sha256_text(OVERLAY_BYTES) + R"("
when_feature = {package = "base", feature = "x", enabled = false}
[[overlay]]
feature = "f"
target = "disc_raw"
offset = 0
resource = "medium"
resource_offset = 90
size = 10
sha256 = ")" +
           digest + R"("
expected_sha256 = ")" +
           digest + R"("
[[plugin]]
feature = "g"
id = "plug"
netplay = "host_only"
)";
}

struct ModsFolder {
    TempFolder folder;
    ModPackageManager manager{folder.path / "mods"};
    std::string error;

    std::filesystem::path add(const std::string& id, const std::string& manifest, const std::string& version = "1.0.0",
                              const std::string& root = "installed") {
        return folder.write("mods/" + root + "/" + id + "/" + version + "/manifest.toml", manifest).parent_path();
    }
    // Scans the mods folder. Everything that the test has added has to be in the catalog then.
    void scan() {
        error.clear();
        manager.scan(&error);
        for (const std::string& warning : manager.warnings) error += warning + "\n";
    }
    ModResolution resolve() const { return manager.resolve("GAME", "exe", "disc", false); }
};

// Returns the first manifest in docs/mods.md.
inline std::string manuals_example() {
    const std::string manual = read_all(std::filesystem::path(__FILE__).parent_path() / "../docs/mods.md");
    const size_t begin = manual.find("```toml\nformat_version") + 8;
    return manual.substr(begin, manual.find("```", begin) - begin);
}

// --- ZIP archives ---

struct ZipFile {
    std::string name, data;
    bool deflate = true;
};

inline std::string deflated(const std::string& data) {
    z_stream stream = {};
    deflateInit2(&stream, 9, Z_DEFLATED, -MAX_WBITS, 9, Z_DEFAULT_STRATEGY);
    std::string out(compressBound(data.size()) + 16, 0);
    stream.next_in = reinterpret_cast<Bytef*>(const_cast<char*>(data.data()));
    stream.avail_in = uInt(data.size());
    stream.next_out = reinterpret_cast<Bytef*>(out.data());
    stream.avail_out = uInt(out.size());
    deflate(&stream, Z_FINISH);
    out.resize(stream.total_out);
    deflateEnd(&stream);
    return out;
}

inline std::string le(u64 value, int bytes) {
    std::string text;
    for (int i = 0; i < bytes; i++) text += char(i < 8 ? value >> 8 * i : 0);
    return text;
}

inline std::string zip(const std::vector<ZipFile>& files) {
    std::string archive, directory;
    for (const ZipFile& file : files) {
        const std::string data = file.deflate ? deflated(file.data) : file.data;
        const std::string about = le(file.deflate ? 8 : 0, 2) + le(0, 4) +
                                  le(crc32_compute(file.data.data(), file.data.size()), 4) + le(data.size(), 4) +
                                  le(file.data.size(), 4) + le(file.name.size(), 2) + le(0, 2);
        directory += "PK\1\2" + le(20, 2) + le(20, 2) + le(0, 2) + about + le(0, 10) + le(archive.size(), 4) + file.name;
        archive += "PK\3\4" + le(20, 2) + le(0, 2) + about + file.name + data;
    }
    const size_t begin = archive.size();
    return archive + directory + "PK\5\6" + le(0, 4) + le(files.size(), 2) + le(files.size(), 2) + le(directory.size(), 4) +
           le(begin, 4) + le(0, 2);
}

// Fuzz targets for disc images of every kind. They are read as start-up and the drive would read them.
#include "runtime/disc/chd_format.h"
#include "runtime/disc/chd_map.h"
#include "runtime/disc/disc_identity.h"
#include "runtime/media/boot_program.h"
#include "tests/disc_rig.h"
#include "tests/fuzz/fuzz.h"

static const TempFolder& folder() {
    static const TempFolder folder;
    return folder;
}

// Returns a disc that has almost nothing but structure, so that most damage matters.
static Disc tiny_disc() {
    const std::string settings = "BOOT = cdrom:\\SLUS_123.45;1\r\n";
    std::vector<u8> program(2048);
    std::copy_n("PS-X EXE", 8, program.begin());
    for (u32 address : {0x12, 0x1A}) program[address] = 1, program[address + 1] = 0x80;
    program[0x1D] = 8;
    std::vector<DiscFile> files;
    files.push_back(memory_file("SYSTEM.CNF", {settings.begin(), settings.end()}));
    files.push_back(memory_file("SLUS_123.45", std::move(program)));
    files.push_back(memory_file("DATA/NOISE.BIN", noise(100, 1)));
    for (int i = 10; i < 45; i++) files.push_back(memory_file("DATA/" + std::to_string(i), {})); // their names fill a sector
    files.push_back(memory_file("DATA/Z/", {}));
    std::vector<std::string> warnings;
    const auto data = std::make_shared<FileSystem>("TINY", std::move(files), warnings);
    constexpr u32 USED = 28; // number of sectors; the rest is zeros
    Disc disc;
    disc.tracks = {{false, 0, USED}, {true, 2, 4}};
    disc.read = [data](u32 lba, u8* sector) {
        if (lba < USED) return data->read(lba, sector);
        for (u32 i = 0; i < RAW_SECTOR_SIZE; i++) sector[i] = u8(i / 64);
    };
    return disc;
}

// --- Cue sheets ---

static std::vector<std::string> cue_seeds() {
    const TempFolder to;
    write_cue(tiny_disc(), to.path / "a.cue");
    write_cue(tiny_disc(), to.path / "b.cue", true);
    return {read_all(to.path / "a.cue"), read_all(to.path / "b.cue"),
            "FILE a.bin BINARY\n TRACK 1 MODE2/2352\n  INDEX 0 0:0:0\n  INDEX 1 0:0:5\n  POSTGAP 0:1:0\n"
            " TRACK 2 AUDIO\n  PREGAP 0:2:0\n  INDEX 1 0:0:9\n"};
}

static void take_cue(std::span<const u8> input) {
    static const bool once = [] {
        write_cue(tiny_disc(), folder().path / "a.cue");
        write_cue(tiny_disc(), folder().path / "b.cue", true);
        return true;
    }();
    (void)once;
    use_disc(folder().write("damaged.cue", as_string(input)).string());
}

// --- File systems ---
// The input replaces the structure of an image: its volume descriptor, directories, settings and program header.

struct Range {
    size_t begin, size;
};
static constexpr Range STRUCTURE[] = {{16 * 2048, 190}, {22 * 2048, 300}, {23 * 2048, 2048}, {24 * 2048, 64}, {25 * 2048, 64}};

static const std::string& tiny_image() {
    static const std::string image = [] {
        write_iso(tiny_disc(), folder().path / "good.iso");
        return read_all(folder().path / "good.iso");
    }();
    return image;
}

static std::vector<std::string> file_system_seeds() {
    std::string seed;
    for (const Range& range : STRUCTURE) seed += tiny_image().substr(range.begin, range.size);
    return {seed};
}

static void take_file_system(std::span<const u8> input) {
    std::string image = tiny_image();
    for (const Range& range : STRUCTURE) {
        const size_t size = std::min(range.size, input.size());
        std::copy_n(input.begin(), size, image.begin() + i64(range.begin));
        input = input.subspan(size);
    }
    const std::string path = folder().write("damaged.iso", image).string();
    use_disc(path);
    find_boot_program(path);
    PSXTovelV4::identify_disc(path, "SLUS-12345");
}

// --- Compressed images ---

static std::vector<std::string> chd_seeds() {
    std::vector<std::string> seeds;
    for (const char* codec : {"cdzl", "cdlz", "cdfl", "cdzs", ""}) {
        ChdOptions options{{codec}, 4};
        if (!*codec) options.codecs.clear();
        write_chd(tiny_disc(), folder().path / "seed.chd", options);
        seeds.push_back(read_all(folder().path / "seed.chd"));
    }
    return seeds;
}

// The map's checksum stops random damage but not an attacker, so the fuzzer recomputes it.
static void mend_checksum(std::string& image) {
    u8* bytes = reinterpret_cast<u8*>(image.data());
    if (image.size() < CHD_HEADER_SIZE) return;
    const u64 map = chd_get(bytes + 40, 8), hunk_size = chd_get(bytes + 56, 4);
    if (!hunk_size || map > image.size() || image.size() - map < CHD_MAP_HEADER_SIZE) return;
    const u64 map_size = chd_get(bytes + map, 4) + CHD_MAP_HEADER_SIZE;
    const u64 count = (std::min(chd_get(bytes + 32, 8), CHD_MAX_LOGICAL_SIZE) + hunk_size - 1) / hunk_size;
    if (map_size > image.size() - map || count > 100000) return;
    std::vector<ChdHunk> hunks;
    const ChdMapShape shape = {u32(hunk_size), u32(count), image.size(), 15};
    if (const auto crc = chd_unpack_map({bytes + map, map_size}, shape, hunks)) chd_put(bytes + map + 10, 2, *crc);
}

static void take_chd(std::span<const u8> input) {
    std::string image = as_string(input);
    mend_checksum(image);
    use_disc(folder().write("damaged.chd", image).string());
}

static const FuzzTarget s_targets[] = {
    {"cue", cue_seeds, take_cue}, {"file_system", file_system_seeds, take_file_system}, {"chd", chd_seeds, take_chd}};
const FuzzTargets DISC_TARGETS = s_targets;

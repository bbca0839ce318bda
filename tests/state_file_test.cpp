// Tests the savestate file: when it may be loaded, what it contains, and that neither a bad file nor a full disk does any harm.
#include "tests/state_rig.h"

#include "runtime/core/cycle_scale.h"
#include "runtime/memory/arenas.h"

#include <algorithm>
#include <csignal>
#include <gtest/gtest.h>
#include <random>
#include <sys/resource.h>

namespace {

enum HeaderField { MAGIC, VERSION, BIOS, ENTRY, CODEGEN, ABI, CODEGEN_VERSION, SECTIONS, LAYOUT };
constexpr u32 LAYOUT_8MB = 0x384D4252, ENTRY_PC = 0x80010000;

struct Section {
    u32 tag, packing;
    StateBytes stored;
};
struct File {
    StateBytes header;
    std::vector<Section> sections;

    explicit File(const StateBytes& bytes) {
        ByteReader in(bytes.data(), bytes.size());
        header.assign(bytes.begin(), bytes.begin() + 36);
        in.take(36);
        while (in.remaining()) {
            const u32 tag = in.get_u32(), packing = in.get_u32();
            const size_t size = in.get_u64();
            const u8* data = in.take(size);
            sections.push_back({tag, packing, StateBytes(data, data + size)});
        }
    }
    void set(HeaderField field, u32 value) { store_le32(&header[field * 4], value); }
    u32 get(HeaderField field) const { return load_le32(&header[field * 4]); }
    Section& section(u32 tag) {
        return *std::find_if(sections.begin(), sections.end(), [=](const Section& s) { return s.tag == tag; });
    }
    void remove(u32 tag) {
        std::erase_if(sections, [=](const Section& s) { return s.tag == tag; });
    }
    StateBytes bytes() {
        set(SECTIONS, u32(sections.size()));
        StateBytes out = header;
        for (const Section& s : sections) {
            u8 head[16];
            store_le32(head, s.tag);
            store_le32(head + 4, s.packing);
            store_le64(head + 8, s.stored.size());
            out.insert(out.end(), head, head + 16);
            out.insert(out.end(), s.stored.begin(), s.stored.end());
        }
        return out;
    }
};

class StateFile : public testing::Test {
protected:
    CPUState* cpu = busy::power_on();
    u32 bios = memory_get_bios_checksum();
    StateFile() { EXPECT_TRUE(busy::load(cpu, busy::first_state())); }
    bool load(const StateBytes& bytes) { return boot_state_load_buffer(bytes.data(), bytes.size(), bios, ENTRY_PC, cpu); }
    std::string reasons(const StateBytes& bytes) {
        std::string reason;
        EXPECT_FALSE(boot_state_check_buffer(bytes.data(), bytes.size(), bios, ENTRY_PC, &reason));
        return reason;
    }
};

TEST_F(StateFile, ContainsTheSectionsInOrder) {
    const File file(boot_state_save_buffer(cpu, bios, ENTRY_PC));
    struct {
        u32 tag, size;
    } const expected[] = {{1, 524},     {2, 1 << 21}, {3, 1024},     {4, 12},     {5, 48},   {6, 8},    {7, 288},
                          {8, 1 << 20}, {9, 3316},    {10, 1 << 19}, {11, 23744}, {12, 253}, {13, 565}, {23, 16},
                          {15, 0},      {16, 4096},   {14, 64},      {18, 4},     {21, 0},   {20, 48}};
    const u32 header[] = {0x50535842, 9, bios, ENTRY_PC, 0x67FB3A9E, 34, 18, u32(std::size(expected)), 0x9B1A660D};
    for (u32 i = 0; i < 9; i++) EXPECT_EQ(file.get(HeaderField(i)), header[i]) << i;
    ASSERT_EQ(file.sections.size(), std::size(expected));
    for (size_t i = 0; i < std::size(expected); i++) {
        const Section& section = file.sections[i];
        EXPECT_EQ(section.tag, expected[i].tag);
        const bool packed = section.packing == 1;
        const size_t size = packed ? load_le32(section.stored.data()) : section.stored.size();
        if (expected[i].size) {
            EXPECT_EQ(size, expected[i].size) << section.tag;
        }
        EXPECT_EQ(packed, size >= 256) << section.tag;
    }
}

TEST_F(StateFile, SaysWhyItDoesntFit) {
    const StateBytes good = boot_state_save_buffer(cpu, bios, ENTRY_PC);
    struct {
        std::vector<std::pair<HeaderField, u32>> changes;
        const char* reason;
    } const cases[] = {
        {{{MAGIC, 1}, {ABI, 35}}, "magic=00000001(want 50535842),abi_tag=35(want 34)"},
        {{{VERSION, 6}}, "version=6(want 7..9)"},
        {{{VERSION, 10}, {ENTRY, 4}}, "version=10(want 7..9),entry=00000004(want 80010000)"},
        {{{CODEGEN, 0}, {CODEGEN_VERSION, 17}}, "codegen_hash=00000000(want 67FB3A9E),codegen_ver=17(want 18)"},
        {{{LAYOUT, 0x9B1A660D ^ LAYOUT_8MB}, {VERSION, 1}, {BIOS, 0}}, "main_ram=8MiB(want 2MiB)"},
        {{{LAYOUT, 0}}, "enhancement_memory_layout_or_execution_profile"},
    };
    for (const auto& c : cases) {
        File file(good);
        for (auto [field, value] : c.changes) file.set(field, value);
        EXPECT_EQ(reasons(file.bytes()), c.reason);
        EXPECT_FALSE(load(file.bytes()));
    }
    EXPECT_EQ(reasons(StateBytes(35)), "missing_or_truncated");
}

TEST_F(StateFile, LoadsOlderVersions) {
    File file(boot_state_save_buffer(cpu, bios, ENTRY_PC));
    file.remove(18);
    EXPECT_FALSE(load(file.bytes()));
    file.set(VERSION, 8);
    EXPECT_TRUE(load(file.bytes()));

    EXPECT_GT(interrupts_get_cycles_since_vblank(), 0u);
    file.section(4).stored.resize(8);
    EXPECT_TRUE(load(file.bytes()));
    EXPECT_EQ(interrupts_get_cycles_since_vblank(), 0u);

    for (u32 tag : {16u, 21u, 20u}) file.remove(tag);
    file.sections.push_back({40, 0, {1, 2, 3}}); // a section of a later version
    EXPECT_TRUE(load(file.bytes()));
}

TEST_F(StateFile, RestoresUnusualMemoryControlSettings) {
    const MemoryControl usual = g_memory_control;
    g_memory_control.cache ^= 1;
    const StateBytes state = boot_state_save_buffer(cpu, bios, ENTRY_PC);
    g_memory_control = usual;
    EXPECT_TRUE(load(state));
    EXPECT_EQ(g_memory_control.cache, usual.cache ^ 1);
    g_memory_control = usual;
}

TEST_F(StateFile, ContinuesDeterministicallyAtAnotherSpeed) {
    const StateBytes state = boot_state_save_buffer(cpu, bios, ENTRY_PC);
    psx_guest_cycle_scale_set(3);
    const auto run = [&] {
        EXPECT_TRUE(load(state));
        busy::run_to_frame(cpu, interrupts_vblank_count() + 2);
        return busy::save(cpu);
    };
    const StateBytes first = run();
    psx_cyc_charge_scaled(1); // leaves a third of a cycle
    EXPECT_TRUE(run() == first);
    psx_guest_cycle_scale_set(1);
}

TEST_F(StateFile, ThatIsRefusedChangesNothing) {
    const StateBytes good = boot_state_save_buffer(cpu, bios, ENTRY_PC);
    const auto changed = [&](auto change) {
        File file(good);
        change(file);
        return file.bytes();
    };
    const StateBytes bad[] = {
        changed([](File& f) { f.section(12).packing = 2; }),
        changed([](File& f) { f.sections.push_back(f.section(5)); }), // section 5 exists twice
        changed([](File& f) { f.remove(13); }),
        changed([](File& f) { f.section(8).stored.back() ^= 1; }), // the section no longer matches its checksum
        changed([](File& f) {
            f.section(2).stored = {0xFF, 0xFF, 0xFF, 0x3F};
        }),                                                      // claims to contain a gigabyte
        changed([](File& f) { f.section(6).stored[7] = 0xFF; }), // the guest time is impossible
        StateBytes(good.begin(), good.end() - 1),
    };
    busy::run_to_frame(cpu, interrupts_vblank_count() + 3);
    const StateBytes before = busy::save(cpu);
    for (size_t i = 0; i < std::size(bad); i++) {
        EXPECT_FALSE(load(bad[i])) << i;
        EXPECT_TRUE(busy::save(cpu) == before) << i;
    }
    EXPECT_TRUE(load(good));
}

TEST_F(StateFile, IsKeptIfTheNextCantBeWritten) {
    TempFolder folder;
    const std::string path = folder.path / "state.pst";
    ASSERT_TRUE(boot_state_save(cpu, bios, ENTRY_PC, path.c_str()));
    const StateBytes before = busy::read(path);
    busy::run_to_frame(cpu, interrupts_vblank_count() + 1);

    signal(SIGXFSZ, SIG_IGN); // the disk is full after 10,000 bytes
    const rlimit full = {10000, RLIM_INFINITY}, none = {RLIM_INFINITY, RLIM_INFINITY};
    setrlimit(RLIMIT_FSIZE, &full);
    EXPECT_FALSE(boot_state_save(cpu, bios, ENTRY_PC, path.c_str()));
    setrlimit(RLIMIT_FSIZE, &none);
    EXPECT_TRUE(busy::read(path) == before);
    EXPECT_FALSE(boot_state_load((path + "x").c_str(), bios, ENTRY_PC, cpu));
    EXPECT_TRUE(boot_state_load(path.c_str(), bios, ENTRY_PC, cpu));
}

TEST_F(StateFile, SurvivesDamage) {
    const StateBytes raw = busy::save(cpu), packed = boot_state_compress(raw);
    std::vector<size_t> places;
    for (size_t i = 0; i < 36; i++) places.push_back(i);
    ByteReader in(raw.data(), raw.size());
    for (in.take(36); in.remaining(); in.take(load_le64(&raw[in.position() - 8])))
        for (size_t i = 0; i < 16; i++) places.push_back(in.position()), in.take(1);
    std::minstd_rand random(1);
    for (int i = 0; i < 500; i++) places.push_back(random() % raw.size());

    const auto damage = [&](StateBytes bytes, size_t place) {
        bytes[place] ^= u8(1 + random() % 255);
        const StateBytes before = busy::save(cpu);
        if (load(bytes))
            busy::let_devices_work();
        else
            EXPECT_TRUE(busy::save(cpu) == before) << place;
    };
    for (const size_t place : places) damage(raw, place);
    for (int i = 0; i < 500; i++) damage(packed, random() % packed.size());
    EXPECT_TRUE(load(raw));
}

// The guest in the state continues to work. It writes more frames to its card, and reads more sectors.
TEST_F(StateFile, OfTheFirstVersionStaysReadable) {
    constexpr u32 CARD_FRAMES_WRITTEN = 0x80011080, SECTORS_READ = 0x80012AB8;
    const u32 written = psx_read_word(CARD_FRAMES_WRITTEN), read = psx_read_word(SECTORS_READ);
    busy::run_to_frame(cpu, interrupts_vblank_count() + 30);
    EXPECT_GT(psx_read_word(CARD_FRAMES_WRITTEN), written + 20);
    EXPECT_GT(psx_read_word(SECTORS_READ), read + 20);
}

// This has to be the last test, because memory that mods have allocated stays allocated.
TEST_F(StateFile, OfAnotherMemoryLayoutIsRefused) {
    const StateBytes before = boot_state_save_buffer(cpu, bios, ENTRY_PC);
    const u32 address = psx_mod_memory_alloc(40, 4);
    EXPECT_FALSE(load(before));
    psx_write_word(address, 0x12345678);
    const StateBytes with_arena = boot_state_save_buffer(cpu, bios, ENTRY_PC);
    EXPECT_EQ(File(with_arena).sections.size(), File(before).sections.size() + 1);
    psx_write_word(address, 0);
    EXPECT_TRUE(load(with_arena));
    EXPECT_EQ(psx_read_word(address), 0x12345678u);
}

} // namespace

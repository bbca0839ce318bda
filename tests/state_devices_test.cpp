// Tests the devices' sections of a state by themselves: older layouts, and damage to every byte.
#include "tests/state_rig.h"

#include "runtime/core/cycles.h"
#include "runtime/devices/dma/dma.h"
#include "runtime/devices/mdec/mdec.h"
#include "runtime/devices/sio/pads.h"
#include "runtime/devices/sio/sio.h"
#include "runtime/devices/spu/spu_private_voices.h"

#include <gtest/gtest.h>
#include <random>

namespace {

struct Device {
    const char* name;
    u32 (*bytes)();
    void (*write)(u8* out);
    bool (*validate)(const u8* data, u32 size);
    bool (*read)(const u8* data, u32 size);

    StateBytes save() const {
        StateBytes section(bytes());
        write(section.data());
        return section;
    }
    bool load(const StateBytes& section) const { return read(section.data(), u32(section.size())); }
};
const Device GPU = {"GPU", gpu_snapshot_bytes, gpu_snapshot_write, gpu_snapshot_validate, gpu_snapshot_read};
const Device SPU = {"sound chip", spu_snapshot_bytes, spu_snapshot_write, spu_snapshot_validate, spu_snapshot_read};
const Device DISC = {"disc drive", cdrom_snapshot_bytes, cdrom_snapshot_write, cdrom_snapshot_validate, cdrom_snapshot_read};
const Device DMA = {"DMA", dma_snapshot_bytes, dma_snapshot_write, dma_snapshot_validate, dma_snapshot_read};
const Device SERIAL = {"serial port", sio_snapshot_bytes, sio_snapshot_write, sio_snapshot_validate, sio_snapshot_read};
const Device MOVIE = {"movie decoder", mdec_snapshot_bytes, mdec_snapshot_write, mdec_snapshot_validate, mdec_snapshot_read};
const Device DEVICES[] = {GPU, SPU, DISC, DMA, SERIAL, MOVIE};

class StateDevices : public testing::Test {
protected:
    CPUState* cpu = busy::power_on();
    StateDevices() { EXPECT_TRUE(busy::load(cpu, busy::first_state())); }
};

// --- Older layouts ---

TEST_F(StateDevices, KnowTheirOlderLayouts) {
    struct {
        const Device& device;
        std::vector<size_t> sizes; // sizes of older layouts, which end earlier than today's
    } const cases[] = {{SPU, {3312}}, {DISC, {4935, 23739}}, {SERIAL, {541, 557, 561}}};
    for (const auto& c : cases) {
        const StateBytes whole = c.device.save();
        for (const size_t size : c.sizes) {
            const StateBytes old(whole.begin(), whole.begin() + i64(size));
            EXPECT_TRUE(c.device.load(old)) << c.device.name << " " << size;
            EXPECT_FALSE(c.device.load(StateBytes(whole.begin(), whole.begin() + i64(size) - 1)));
            StateBytes now = c.device.save();
            ASSERT_EQ(now.size(), whole.size());
            EXPECT_TRUE(std::equal(old.begin(), old.end(), now.begin())) << c.device.name << " " << size;
        }
        EXPECT_TRUE(c.device.load(whole));
        EXPECT_EQ(c.device.save(), whole) << c.device.name;
    }
}

TEST_F(StateDevices, OldStatesGivePadsTheDefaultMotors) {
    StateBytes old = SERIAL.save();
    old.resize(541);
    ASSERT_TRUE(SERIAL.load(old));
    const u8 map[] = {0, 1, 0xFF, 0xFF, 0xFF, 0xFF};
    EXPECT_TRUE(std::equal(map, map + 6, SERIAL.save().begin() + 541));
    old[29] = 9; // bytes of a pad's answer, which has eight at most
    ASSERT_TRUE(SERIAL.load(old));
    EXPECT_EQ(load_le32(&SERIAL.save()[13]), 0u); // no packet is under way
}

TEST_F(StateDevices, LoadingAStateKeepsTheConnectedPads) {
    const auto plug_in = [](u32 type, bool second) {
        sio_set_pad_type(0, type, 0x80, 0x80, 0x80, 0x80);
        sio_set_pad_connected(1, second);
    };
    plug_in(PAD_JOGCON, false);
    const StateBytes with_a_wheel = SERIAL.save();
    plug_in(PAD_ANALOG, true);
    ASSERT_TRUE(SERIAL.load(with_a_wheel));
    EXPECT_EQ(sio_get_pad_analog(0), u32(PAD_ANALOG));
    EXPECT_TRUE(sio_get_pad_connected(1));
}

TEST_F(StateDevices, PrivateVoicesMakeTheSoundSectionLonger) {
    EXPECT_EQ(SPU.bytes(), 3316u);
    const StateBytes without = SPU.save(), sample(64);
    ASSERT_TRUE(spu_register_sample_bank(3, sample.data(), 64));
    const SpuPrivateRegs regs = {0x1000, 0x1000, 0x1000, 0, 0xF, 0, 0, 0};
    ASSERT_TRUE(spu_private_voice_play(5, 3, &regs, SPU_PRIVATE_REVERB));
    const StateBytes with = SPU.save();
    EXPECT_EQ(with.size(), 6460u);
    EXPECT_TRUE(SPU.load(without));
    EXPECT_EQ(spu_private_voice_active(), 0u);
    EXPECT_TRUE(SPU.load(with));
    EXPECT_EQ(spu_private_voice_active(), 1u << 5);
}

TEST_F(StateDevices, LeftoverMovieCodesAreIgnored) {
    constexpr size_t CODE_COUNT = 324, HEADER = 340;
    const StateBytes at_rest = MOVIE.save();
    ASSERT_EQ(load_le32(&at_rest[CODE_COUNT]), 0u);
    StateBytes with_codes = at_rest;
    store_le32(&with_codes[CODE_COUNT], 2);
    with_codes.insert(with_codes.begin() + HEADER, {1, 2, 3, 4});
    ASSERT_TRUE(MOVIE.load(with_codes));
    EXPECT_EQ(MOVIE.save(), at_rest);
}

// --- Damage ---

TEST_F(StateDevices, SurviveDamageOfEveryByte) {
    std::minstd_rand random(1);
    for (const Device& device : DEVICES) {
        const StateBytes good = device.save();
        u32 accepted = 0, refused = 0;
        for (size_t i = 0; i < good.size(); i++) {
            StateBytes bad = good;
            bad[i] ^= u8(1 + random() % 255);
            ASSERT_TRUE(device.load(good));
            const StateBytes before = device.save();
            if (device.load(bad)) {
                accepted++;
                busy::let_devices_work();
            } else {
                refused++;
                ASSERT_EQ(device.save(), before) << device.name << " byte " << i;
            }
        }
        EXPECT_GT(accepted, 0u) << device.name;
        EXPECT_GT(refused, 0u) << device.name;
        ASSERT_TRUE(busy::load(cpu, busy::first_state()));
    }
}

} // namespace

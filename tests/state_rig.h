// Runs a busy guest (guest/tests/busy.c), which reads a disc, decodes a movie, writes to a card, plays sounds and draws, all at
// once. tests/data contains a state of it that the first version wrote, and the kernel on which it ran.
#pragma once

#include "common/bytes.h"
#include "common/crc32.h"
#include "platform/files.h"
#include "runtime/core/cycles.h"
#include "runtime/core/events.h"
#include "runtime/core/interrupts.h"
#include "runtime/core/run_loop.h"
#include "runtime/devices/cdrom/cdrom.h"
#include "runtime/devices/dma/dma.h"
#include "runtime/devices/memcard/memcard.h"
#include "runtime/devices/spu/spu.h"
#include "runtime/gpu/gpu.h"
#include "runtime/host/machine.h"
#include "runtime/memory/memory.h"
#include "runtime/state/state_file.h"
#include "tests/disc_rig.h"

#include <stdexcept>
#include <zlib.h>

namespace busy {

inline const std::filesystem::path DATA = std::filesystem::absolute(__FILE__).parent_path() / "data";

inline StateBytes read(const std::filesystem::path& path) {
    StateBytes bytes;
    std::string error;
    if (read_file(path, bytes, 64 << 20, &error) != FileRead::ok) throw std::runtime_error(error);
    return bytes;
}
inline const StateBytes& first_state() {
    static const StateBytes state = read(DATA / "first_version.pst");
    return state;
}

// Returns the machine with its disc and a card, right after power-on.
inline CPUState* power_on() {
    static const TempFolder folder;
    static const std::string bios = folder.path / "kernel.bin", disc = folder.path / "disc.iso";
    if (!file_exists(bios)) {
        StateBytes image(BIOS_ROM_BYTES);
        const std::string kernel = DATA / "first_version_kernel.gz";
        const gzFile packed = gzopen(kernel.c_str(), "rb");
        if (gzread(packed, image.data(), unsigned(image.size())) != int(image.size()))
            throw std::runtime_error("can't read " + kernel);
        gzclose(packed);
        write_file_atomic(bios, image.data(), image.size());
        StateBytes sectors(64 * 2048);
        for (size_t i = 0; i < sectors.size(); i++) sectors[i] = u8(i * i >> 7);
        write_file_atomic(disc, sectors.data(), sectors.size());
    }
    CPUState* cpu = machine_init(bios.c_str(), nullptr);
    cdrom_init(disc.c_str());
    const std::string card = folder.path / "card.mcd";
    std::filesystem::remove(card);
    const MemcardChoice cards[CARD_SLOTS] = {{card.c_str(), true}, {nullptr, false}};
    memcard_init_slots(nullptr, cards);
    return cpu;
}

inline bool load(CPUState* cpu, const StateBytes& state) {
    return boot_state_load_buffer(state.data(), state.size(), memory_get_bios_checksum(),
                                  boot_state_entry_pc(state.data(), state.size()), cpu);
}
// Starts the guest in the middle of its work, but without a card. With a card, the guest would save all the time, and
// savestates wait until a save has ended.
inline CPUState* power_on_without_card() {
    CPUState* cpu = power_on();
    if (!load(cpu, first_state())) abort();
    memcard_rebind_path(0, "");
    return cpu;
}
inline StateBytes save(const CPUState* cpu) {
    StateBytes state;
    boot_state_save_raw(cpu, memory_get_bios_checksum(), 0x80010000, state);
    return state;
}

// Runs the guest until `frame` frames have passed since power-on. The guest then is at a block end, with its next address in
// cpu->pc. `each_frame` is called in every vertical blank.
inline u64 s_last_frame;
inline void (*s_each_frame)();
inline void run_to_frame(CPUState* cpu, u64 frame, void (*each_frame)() = nullptr) {
    static const bool once = [] {
        psx_poll_add([](CPUState* now, u32 pc) {
            if (interrupts_vblank_count() < s_last_frame) return;
            now->pc = pc;
            psx_stop_guest();
        });
        return true;
    }();
    (void)once;
    s_last_frame = frame;
    s_each_frame = each_frame;
    gpu_set_vblank_callback([] {
        if (s_each_frame) s_each_frame();
        if (interrupts_vblank_count() >= s_last_frame) psx_poll_soon();
    });
    psx_scheduler_resume_at(cpu->pc);
    psx_scheduler_run(cpu);
}

// Lets the devices run with whatever a loaded state has put into them. Nothing is drawn, because the program ends on purpose if
// the GPU receives garbage.
inline void let_devices_work() {
    dma_write_masked(0x1F8010F0, 0, 0x800);
    for (int i = 0; i < 4; i++) {
        psx_advance_cycles(40000);
        psx_read_word(0x1F801810);
        psx_read_word(0x1F801820);
        psx_read_half(0x1F801DAE); // mixes the sound up to now
        psx_read_byte(0x1F801802);
        psx_read_byte(0x1F801040);
        psx_write_byte(0x1F801040, 0);
        psx_write_byte(0x1F801803, 0x80);
    }
}

} // namespace busy

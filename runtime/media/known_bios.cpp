// BIOS images of retail consoles that players may use. An image runs interpreted until it has been translated into a library
// (runtime/overlay/bios_module.h).
#include "runtime/include/console.h"
#include "runtime/media/bios_choice.h"

static constexpr u32 KERNEL = 0x500, KERNEL_END = 0x8500, KERNEL_ROM = 0x10000, SHELL = 0x30000;

static constexpr PsxBiosImage IMAGES[] = {
    {KERNEL, KERNEL_END, KERNEL_ROM, SHELL, 0, BIOS_ROM_BYTES, 0x37157331, 0, "", "SCPH-1001", 0},
    {KERNEL, KERNEL_END, KERNEL_ROM, SHELL, 0, BIOS_ROM_BYTES, 0xFF3EEB8C, 0, "", "SCPH-5500", 0},
    {KERNEL, KERNEL_END, KERNEL_ROM, SHELL, 0, BIOS_ROM_BYTES, 0x8D8CB7E4, 0, "", "SCPH-5501", 0},
    {KERNEL, KERNEL_END, KERNEL_ROM, SHELL, 0, BIOS_ROM_BYTES, 0xD786F0B9, 0, "", "SCPH-5552", 0},
};
enum { COUNT = sizeof IMAGES / sizeof *IMAGES };

void register_known_bios_images() {
    static PsxBiosBackend s_backends[COUNT];
    for (int i = 0; i < COUNT; i++) {
        s_backends[i] = {&IMAGES[i], OpenBIOS_psx_dispatch, OpenBIOS_psx_dispatch_call, nullptr, 0, nullptr, 0, nullptr};
        psx_bios_register(&s_backends[i]);
    }
}

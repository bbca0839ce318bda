// A BIOS profile describes one BIOS image to the code generator.
#pragma once

#include "common/types.h"

#include <filesystem>
#include <string>
#include <vector>

namespace PSXTovelV4 {

// A table of kernel calls, and the vector in RAM that jumps through it.
struct BiosVectorTable {
    u32 ram_addr = 0;
    u32 index_reg = 0;
    u32 table_rom_addr = 0, table_count = 0;
    u32 table_ram_addr = 0;
};

// An address in RAM at which code of the image runs.
struct BiosAlias {
    u32 ram_addr = 0, target_key = 0;
};

// Code that the BIOS copies to RAM.
struct BiosCopyRegion {
    std::string name;
    u32 rom_lo = 0, rom_hi = 0;
    u32 ram_lo = 0, runtime_base = 0;
    // True if this code is identified by its addresses in RAM, false if by those in ROM.
    bool dispatch_ram = false;
    bool kernel_bless = false;
};
enum BiosSlotResume { RESUME_JALR, RESUME_FALLTHROUGH, RESUME_NONE };
// An area of RAM where programs put instructions of their own.
struct BiosInstallSlot {
    u32 ram_addr = 0, len = 16;
    BiosSlotResume resume = RESUME_JALR;
};

struct BiosProfile {
    std::filesystem::path config_path, project_root;

    // --- [program] ---
    std::string name, id;
    std::filesystem::path rom_path;
    u32 load_address = 0, entry_pc = 0, text_size = 0;
    std::string sha256;
    bool redistributable = false;

    // --- [toveliler] ---
    std::filesystem::path seeds_path, out_dir;
    bool strict = true;
    std::string out_stem;
    std::vector<BiosVectorTable> bios_vectors;
    std::vector<BiosAlias> bios_aliases;
    std::vector<BiosCopyRegion> copy_regions;
    std::vector<BiosInstallSlot> install_slots;
    // Physical address of the BIOS's shell, which runs at power-on. If it is 0, the program can't skip the shell.
    u32 shell_entry_phys = 0;
    // Address to which event handlers return when the host calls them. If it is 0, the host can't handle kernel calls.
    u32 deliver_event_ret = 0;
};

// Reads a profile. Throws std::exception with a message if it is invalid.
BiosProfile load_bios_config(const std::filesystem::path& path);

} // namespace PSXTovelV4

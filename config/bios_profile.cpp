#include "config/bios_profile.h"

#include "config/config_local.h"
#include "config/host_paths.h"
#include "config/values.h"

namespace fs = std::filesystem;

namespace PSXTovelV4 {

static std::string read_program(const Table& program, const std::string& path, BiosProfile& profile) {
    profile.name = program.get<std::string>("name");
    program.read("id", profile.id);
    std::string rom;
    if (!program.read("rom", rom) && !program.read("exe", rom)) fail("{}: [program] missing 'rom' or 'exe' field", path);
    profile.rom_path = resolve_bios_rom(host_resolve(profile.project_root, rom));
    profile.load_address = program.hex("load_address");
    profile.entry_pc = profile.load_address;
    program.read_hex("entry_pc", profile.entry_pc);
    profile.text_size = program.hex("text_size");
    if (program.has("image")) {
        const Table image = program.table("image");
        image.read("sha256", profile.sha256);
        image.read("redistributable", profile.redistributable);
    }
    return fs::path(rom).filename().string();
}

static void read_address_model(const Table& model, const std::string& path, BiosProfile& profile) {
    constexpr u32 PHYSICAL = 0x1FFFFFFF;
    u32 mask = PHYSICAL;
    model.read_hex("normalize_mask", mask);
    if (mask != PHYSICAL) fail("{}: address_model.normalize_mask must be 0x1FFFFFFF", path);
    if (!model.has("copy")) return;
    for (const Table& row : model.rows("copy")) {
        BiosCopyRegion region = {row.get<std::string>("name"),
                                 row.hex("rom_lo"),
                                 row.hex("rom_hi"),
                                 row.hex("ram_lo"),
                                 row.hex("runtime_base"),
                                 false,
                                 false};
        const std::string key = row.get<std::string>("dispatch_key");
        if (key != "ram" && key != "rom")
            fail("{}: address_model.copy '{}': dispatch_key must be \"ram\" or \"rom\", got '{}'", path, region.name, key);
        region.dispatch_ram = key == "ram";
        row.read("kernel_bless", region.kernel_bless);
        profile.copy_regions.push_back(std::move(region));
    }
}

static void read_install_slots(const Table& toveliler, const std::string& path, BiosProfile& profile) {
    for (const Table& entry : toveliler.rows("install_slots")) {
        const Table row = entry.renamed("install_slots");
        BiosInstallSlot slot;
        slot.ram_addr = row.hex("ram_addr");
        row.read_hex("len", slot.len);
        std::string resume = "jalr";
        row.read("resume", resume);
        if (resume != "jalr" && resume != "fallthrough" && resume != "none")
            fail("{}: install_slots 0x{:08X}: resume must be \"jalr\", \"fallthrough\" or \"none\", got '{}'", path,
                 slot.ram_addr, resume);
        slot.resume = resume == "jalr" ? RESUME_JALR : resume == "none" ? RESUME_NONE : RESUME_FALLTHROUGH;
        profile.install_slots.push_back(slot);
    }
}

static void read_toveliler(const Table& toveliler, const std::string& path, const std::string& rom, BiosProfile& profile) {
    if (!toveliler.has("seeds")) fail("{}: [toveliler] missing 'seeds' field", path);
    profile.seeds_path = host_resolve(profile.project_root, toveliler.get<std::string>("seeds"));
    std::string out_dir = "generated";
    toveliler.read("out_dir", out_dir);
    profile.out_dir = host_resolve(profile.project_root, out_dir);
    toveliler.read("strict", profile.strict);
    profile.out_stem = derive_out_stem(rom);
    toveliler.read("out_stem", profile.out_stem);
    for (const Table& entry : toveliler.rows("bios_vectors")) {
        const Table row = entry.renamed("bios_vectors");
        BiosVectorTable table = {row.hex("ram_addr"), row.get<u32>("index_reg"), row.hex("table_rom_addr"),
                                 row.get<u32>("table_count"), 0};
        row.read_hex("table_ram_addr", table.table_ram_addr);
        profile.bios_vectors.push_back(table);
    }
    for (const Table& entry : toveliler.rows("bios_aliases")) {
        const Table row = entry.renamed("bios_aliases");
        profile.bios_aliases.push_back({row.hex("ram_addr"), row.hex("target_key")});
    }
    if (toveliler.has("address_model"))
        read_address_model(toveliler.table("address_model").renamed("address_model"), path, profile);
    read_install_slots(toveliler, path, profile);
    if (toveliler.has("runtime_exports")) {
        const Table exports = toveliler.table("runtime_exports").renamed("runtime_exports");
        exports.read_hex("shell_entry_phys", profile.shell_entry_phys);
        exports.read_hex("deliver_event_ret", profile.deliver_event_ret);
    }
}

BiosProfile load_bios_config(const fs::path& file) {
    BiosProfile profile;
    std::error_code ignored;
    profile.config_path = host_absolute(file, ignored);
    const std::string path = profile.config_path.string();
    const toml::value document = read_config_file(profile.config_path, "config file not found: {}");
    profile.project_root = find_project_root(profile.config_path);

    const Table root(document, "");
    if (root.has("runtime"))
        fail("{}: a BIOS profile has no [runtime] block — it describes an image, not a preference. Runtime "
             "options belong in game.toml / settings.toml. (The BIOS-dependent HLE gating is expressed by "
             "[toveliler.runtime_exports]: shell_entry_phys enables the boot-skip, deliver_event_ret enables "
             "the kernel-call HLE tier.)",
             path);
    const char* const program = root.has("program") ? "program" : "game";
    if (!root.has(program)) fail("{}: missing [program] (or [game]) block", path);
    const std::string rom = read_program(root.table(program).renamed("program"), path, profile);
    if (!root.has("toveliler")) fail("{}: missing [toveliler] block", path);
    read_toveliler(root.table("toveliler"), path, rom, profile);
    return profile;
}

} // namespace PSXTovelV4

#include "runtime/media/bios_choice.h"

#include "common/crc32.h"
#include "common/log.h"
#include "common/text.h"
#include "config/host_paths.h"
#include "config/remembered.h"
#include "platform/drives.h"
#include "runtime/window/message_boxes.h"
#include "runtime/window/osd.h"

#include <fmt/format.h>
#include <fstream>

namespace fs = std::filesystem;

bool g_own_bios_allowed = true;

static constexpr char OWN_BIOS[] = "bios/openbios.bin"; // relative to the executable's folder

// --- Images ---

const PsxBiosBackend* bios_backend_for_file(const fs::path& p, u32* crc_out, u64* size_out) {
    static char s_piece[1 << 16];
    // Larger files aren't read: players may pick a whole disc image by mistake.
    constexpr u64 LARGEST = 16 << 20;
    std::error_code error;
    if (!fs::is_regular_file(p, error)) return nullptr;
    if (const u64 length = fs::file_size(p, error); !error && length > LARGEST) {
        if (size_out) *size_out = length;
        return nullptr;
    }
    std::ifstream file(p, std::ios::binary);
    u32 crc = 0xFFFFFFFF;
    u64 size = 0;
    while (file) {
        file.read(s_piece, sizeof s_piece);
        crc = crc32_update(crc, s_piece, u64(file.gcount()));
        size += u64(file.gcount());
    }
    crc = ~crc;
    if (crc_out) *crc_out = crc;
    if (size_out) *size_out = size;
    for (int i = 0; const PsxBiosBackend* backend = psx_bios_registered(i); i++)
        if (backend->image->size == size && backend->image->crc32 == crc) return backend;
    return nullptr;
}

std::string bios_accepted_images() {
    std::string list;
    for (int i = 0; const PsxBiosBackend* backend = psx_bios_registered(i); i++) {
        const PsxBiosImage& image = *backend->image;
        if (image.bundled) continue;
        const bool is_built_later = !backend->tables && psx_bios_module_supported();
        list += (list.empty() ? "" : ", ") + std::string(image.image_id) + " (" + std::to_string(image.size / 1024) +
                (is_built_later ? " KB, built on first use)" : " KB)");
    }
    return list.empty() ? "(this build ships its own BIOS)" : list;
}

bool validate_bios_for_launch(const fs::path& p) {
    u32 crc = 0;
    u64 size = 0;
    if (const PsxBiosBackend* backend = bios_backend_for_file(p, &crc, &size)) return psx_bios_activate(backend);
    // Files that are far too large have no checksum.
    const std::string checksum = crc ? fmt::format(", CRC32 {:08X}", crc) : "";
    launcher_warning("BIOS Mismatch", fmt::format("That BIOS ({} bytes{}) is not an image this build was compiled from.\n\n"
                                                  "This build accepts: {}\n\n"
                                                  "The compiled-in code would execute against mismatched data and crash.",
                                                  size, checksum, bios_accepted_images()));
    return false;
}

BiosModuleSource bios_module_source(const fs::path& p, const PsxBiosBackend* backend, const char* argv0) {
    return {p, backend->image, anchor_on_exe_dir(argv0, "cache")};
}

// --- Files ---

static fs::path absolute_or_self(const fs::path& p) {
    std::error_code error;
    const fs::path absolute = PSXTovelV4::host_absolute(p, error);
    return error ? p : absolute;
}

static fs::path find_image(const fs::path& p) { return drive_answers(p) ? resolve_bios_rom(p) : p; }

fs::path resolve_bios_path(const fs::path& name, const char* argv0) {
    if (name.empty()) return name;
    const fs::path here = find_image(name);
    if (can_be_reached(here) || PSXTovelV4::host_path_is_absolute(name)) return absolute_or_self(here);
    const fs::path beside = find_image(anchor_on_exe_dir(argv0, name));
    return can_be_reached(beside) ? beside : name;
}

// Looks near the program for the image SCPH-1001, with which most titles were tested.
static fs::path discover_retail_bios_near(const char* argv0) {
    for (const char* folder : {"bios", "", "system", "firmware"})
        for (const char* name : {"SCPH1001.BIN", "scph1001.bin", "SCPH-1001.BIN", "scph-1001.bin"}) {
            const fs::path image = anchor_on_exe_dir(argv0, fs::path(folder) / name);
            const PsxBiosBackend* backend = bios_backend_for_file(image);
            if (backend && !backend->image->bundled) return image;
        }
    return {};
}

// --- The choice ---

// Returns the image from the command line, or else the one that was used last.
static fs::path chosen_bios(const std::string& cli_bios, const char* argv0, bool cli_given) {
    const fs::path chosen = cli_given && !cli_bios.empty() ? fs::path(cli_bios) : remembered_path("bios.cfg");
    return resolve_bios_path(chosen, argv0);
}

fs::path known_bios(const std::string& cli_bios, const char* argv0, bool cli_given) {
    if (const fs::path chosen = chosen_bios(cli_bios, argv0, cli_given); !chosen.empty()) {
        std::error_code error;
        return can_be_reached(chosen) ? fs::weakly_canonical(chosen, error) : fs::path();
    }
    if (can_be_reached(program_folder() / fs::path("bios.cfg"))) return {};
    const fs::path found = discover_retail_bios_near(argv0);
    if (found.empty()) return {};
    remember_paths("bios.cfg", {found});
    log_error("setup adopted retail BIOS %s", found.c_str());
    return found;
}

static fs::path use_own_bios(const char* argv0) {
    const PsxBiosBackend* own = psx_bios_bundled();
    // The executable's folder comes first, because the working folder may hold the BIOS of another build.
    fs::path image = anchor_on_exe_dir(argv0, OWN_BIOS);
    if (!can_be_reached(image)) image = resolve_bios_path(OWN_BIOS, argv0);
    if (bios_backend_for_file(image) == own && psx_bios_activate(own)) return image;
    const std::string id = own->image->image_id;
    launcher_warning("Bundled BIOS Missing",
                     "This build ships its own BIOS (" + id +
                         "), but the bundled image is missing or does not match.\n\n"
                         "Expected next to the executable:\nbios/openbios.bin\n\nReinstall or rebuild.");
    return {};
}

static fs::path pick_bios() {
    const std::string title = g_title_name, accepted = bios_accepted_images();
    const std::string text =
        title +
        " requires a PlayStation BIOS.\n\n"
        "Step 1 of 2 — PlayStation BIOS\n\n"
        "In the next window, select your PlayStation BIOS dump. This build requires the exact image it was compiled from: " +
        accepted +
        ". Usually named SCPH1001.BIN and exactly 512 KB. Dump from your own console or otherwise legally obtain it.\n\n"
        "(This is NOT the game disc — that is asked for next.)";
    launcher_information((title + " — PlayStation BIOS needed").c_str(), text);
    const std::vector<FileFilter> filters = {{"PlayStation BIOS (*.bin)", {"*.bin"}}, {"All Files (*.*)", {"*"}}};
    const std::string question = title + " — Step 1 of 2: select PlayStation BIOS (" + accepted + ")";
    fs::path picked;
    while (pick_runtime_file(question, filters, picked, "--bios")) {
        if (!validate_bios_for_launch(picked)) continue;
        remember_paths("bios.cfg", {picked});
        return picked;
    }
    return {};
}

static bool own_bios_is_allowed() { return g_own_bios_allowed && psx_bios_bundled(); }

fs::path bios_for_match(bool is_retail, const std::string& cli_bios, const char* argv0, bool cli_given) {
    for (const fs::path& image : {chosen_bios(cli_bios, argv0, cli_given), discover_retail_bios_near(argv0)}) {
        const PsxBiosBackend* backend = is_retail && can_be_reached(image) ? bios_backend_for_file(image) : nullptr;
        if (backend && std::string(backend->image->image_id) == "SCPH-1001" && validate_bios_for_launch(image)) return image;
    }
    return own_bios_is_allowed() ? use_own_bios(argv0) : fs::path();
}

fs::path resolve_bios_for_runtime(const std::string& cli_bios, const char* argv0, bool cli_given) {
    constexpr int SHOWN_MS = 10000;
    const bool own_allowed = own_bios_is_allowed();
    if (psx_bios_has_selectable() || !own_allowed) {
        const fs::path chosen = chosen_bios(cli_bios, argv0, cli_given);
        if (can_be_reached(chosen)) {
            if (validate_bios_for_launch(chosen)) return chosen;
            if (!own_allowed) return {};
        } else if (!chosen.empty()) {
            log_warn("BIOS not found: %s", chosen.c_str());
            // Save states belong to one BIOS, so the player would look for them in vain.
            const std::string text = "BIOS not found: " + chosen.filename().string() + "\nUsing OpenBIOS instead.";
            if (own_allowed) host_osd_warn(text.c_str(), SHOWN_MS);
        }
    }
    return own_allowed ? use_own_bios(argv0) : pick_bios();
}

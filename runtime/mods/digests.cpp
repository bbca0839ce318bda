// SHA-256 digests of the game's media.
#include "common/file_hash.h"
#include "common/launch_timing.h"
#include "common/text.h"
#include "platform/drives.h"
#include "runtime/disc/cue_sheet.h"
#include "runtime/disc/disc_path.h"
#include "runtime/disc/exe_file.h"
#include "runtime/disc/iso_reader.h"
#include "runtime/include/plugin_api.h"
#include "runtime/media/boot_program.h"
#include "runtime/memory/memory.h"
#include "runtime/mods/mod_runtime_local.h"

#include <algorithm>

namespace PSXTovelV4 {

namespace fs = std::filesystem;

// Lets `work` compute the digest of the file or disc at `path`. Gives up if the drive doesn't respond.
template <typename Work> static bool ask_for_digest(const fs::path& path, std::string& digest, std::string* error, Work work) {
    struct Found {
        bool is_read = false;
        std::string digest, error = DRIVE_IS_SILENT;
    } found;
    ask_drive(path, found, [work](Found& of) { of.is_read = work(of.digest, &of.error); });
    digest = found.digest;
    return found.is_read || set_error(error, found.error);
}

// --- Images ---

// Computes the digest of all sectors. A disc therefore has the same digest whether its image is one file, one file for
// each track, or compressed.
static bool hash_sectors(const fs::path& image, u8 (&digest)[32], std::string* error) {
    PS1::ISOReader disc;
    if (!disc.Open(image.string())) return set_error(error, "cannot decode image fingerprint: " + image.string());
    PsxSha256Ctx sha;
    psx_sha256_init(&sha);
    for (u32 lba = 0; lba < disc.GetSectorCount(); lba++) {
        u8 sector[RAW_SECTOR_SIZE];
        const bool is_raw = disc.ReadRawSector(lba, sector);
        if (!is_raw && !disc.ReadSector(lba, sector))
            return set_error(error, "cannot finish decoding image fingerprint: " + image.string());
        psx_sha256_update(&sha, sector, is_raw ? RAW_SECTOR_SIZE : USER_DATA_SIZE);
    }
    psx_sha256_final(&sha, digest);
    return true;
}

bool sha256_file(const fs::path& path, std::string& digest, std::string* error) {
    digest.clear();
    if (path.empty()) return true;
    u8 bytes[32];
    const PsxFileHashResult result = psx_sha256_file(path, bytes);
    if (result != FILE_HASH_OK)
        return set_error(
            error, (result == FILE_HASH_NOT_OPENED ? "cannot fingerprint image: " : "cannot finish fingerprinting image: ") +
                       path.string());
    digest = hex_text(bytes);
    return true;
}

static bool sha256_image(const fs::path& path, std::string& digest, std::string* error) {
    const fs::path image = path.empty() ? path : resolve_disc_path(path).mount_path;
    if (!path_has_extension_ci(image, ".chd") && !path_has_extension_ci(image, ".cue"))
        return sha256_file(image, digest, error);
    u8 bytes[32];
    digest.clear();
    if (!hash_sectors(image, bytes, error)) return false;
    digest = hex_text(bytes);
    return true;
}

static bool hash_program(const BootProgram& program, std::string& digest) {
    if (program.disc.empty()) return sha256_file(program.file, digest, nullptr);
    constexpr u64 LARGEST = EXE_HEADER_BYTES + u64(RAM_BYTES_MAX); // larger programs can't run
    PS1::ISOReader disc;
    std::vector<u8> file(disc.Open(program.disc.string()) ? std::min(disc.GetFileSize(program.file), LARGEST) : 0);
    const bool is_read = !file.empty() && disc.ReadFile(program.file, file.data(), file.size()) == file.size();
    if (is_read) digest = sha256_text(file);
    return is_read;
}

std::string sha256_program(const BootProgram& program) {
    std::string digest;
    const auto hash = [program](std::string& found, std::string*) { return hash_program(program, found); };
    const std::string path = program.disc.empty() ? program.file : program.disc.string();
    return ask_for_digest(path, digest, nullptr, hash) ? digest : "";
}

bool measured_disc_digest(const fs::path& disc, std::string& digest, std::string* error) {
    HostLaunchTimingScope timing(host_launch_timing_ring(), HostLaunchStage::disc_hash);
    if (!disc.empty()) psx_mod_counter_add("startup.disc_hash", 1);
    const auto hash = [disc](std::string& found, std::string* why) { return sha256_image(disc, found, why); };
    return timing.ok = ask_for_digest(disc, digest, error, hash);
}

// --- A range of the stock disc, as an overlay expects it ---

static bool hash_range(const fs::path& image, ModPatchTarget target, u64 offset, u64 length, std::string& digest,
                       std::string* error) {
    const bool is_chd = path_has_extension_ci(image, ".chd"), is_user = target == ModPatchTarget::disc_user;
    PS1::ISOReader disc;
    if (!disc.Open(image.string()))
        return set_error(error,
                         (is_chd ? "cannot open stock CHD range: " : "cannot open stock image range: ") + image.string());
    const u64 size = is_user ? USER_DATA_SIZE : RAW_SECTOR_SIZE;
    PsxSha256Ctx sha;
    psx_sha256_init(&sha);
    for (u64 done = 0, count; done < length; done += count) {
        const u64 lba = (offset + done) / size, at = (offset + done) % size;
        count = std::min(length - done, size - at);
        if (lba >= disc.GetSectorCount())
            return set_error(error, is_chd ? "overlay expected range exceeds stock CHD"
                                           : "overlay expected range exceeds stock image");
        u8 sector[RAW_SECTOR_SIZE];
        if (!(is_user ? disc.ReadSector(u32(lba), sector) : disc.ReadRawSector(u32(lba), sector)))
            return set_error(error, is_chd ? "cannot decode stock CHD overlay range" : "cannot read stock image overlay range");
        psx_sha256_update(&sha, sector + at, count);
    }
    u8 bytes[32];
    psx_sha256_final(&sha, bytes);
    digest = hex_text(bytes);
    return true;
}

bool sha256_disc_range(const fs::path& image, ModPatchTarget target, u64 offset, u64 length, std::string& digest,
                       std::string* error) {
    return ask_for_digest(image, digest, error, [=](std::string& found, std::string* why) {
        return hash_range(image, target, offset, length, found, why);
    });
}

} // namespace PSXTovelV4

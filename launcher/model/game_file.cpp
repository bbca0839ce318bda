// Checks the game's file. The host identifies discs, and the launcher itself compares cartridges with known ones.
#include "launcher/model/input.h"
#include "launcher/model/model_local.h"

#include "common/archive_kind.h"
#include "common/crc32.h"
#include "common/sha1.h"
#include "platform/drives.h"
#include "platform/files.h"

#include <fmt/core.h>
#include <span>
#include <vector>

bool game_is_identified(const LauncherModel* model) {
    return !model->game.path.empty() && (!model->profile->disc_media || (model->disc_checked && model->disc.identified));
}

bool disc_is_accepted(const LauncherModel* model) {
    const i32 verdict = model->disc.verdict;
    return !model->profile->disc_media ||
           (model->disc_checked && verdict != DISC_VERDICT_NONE && verdict != DISC_VERDICT_REJECTED);
}

// --- Cartridges: the known ones ---

static bool same_digits(const char* known, const std::string& found) {
    return has_text(known) && same_text_any_case(known, found.c_str());
}

bool launcher_model_rom_has_fingerprint(const LauncherModel* model) {
    const TovelLauncherCGameInfo& info = model->info;
    bool any_accepted = false;
    for (int i = 0; i < info.known_dump_count; i++) any_accepted |= info.known_dumps[i].accepted != 0;
    return info.expected_crc32_set || info.known_sha256_count || info.known_sha1_count || any_accepted;
}

// Returns the accepted files as text: "Game (SHA-1 0123...) or the other one (CRC32 89AB...)". Returns "" if none is known.
static std::string requirement(const TovelLauncherCGameInfo& info) {
    std::string text;
    for (int i = 0; i < info.known_dump_count; i++) {
        const TovelLauncherCKnownDump& dump = info.known_dumps[i];
        if (!dump.accepted) continue;
        text += (text.empty() ? "" : " or ") + std::string(text_or(dump.name, "the supported ROM"));
        if (has_text(dump.sha256))
            text += fmt::format(" (SHA-256 {})", dump.sha256);
        else if (has_text(dump.sha1))
            text += fmt::format(" (SHA-1 {})", dump.sha1);
        else if (has_text(dump.crc32))
            text += fmt::format(" (CRC32 {})", dump.crc32);
    }
    if (!text.empty()) return text;
    const std::string built_from = "the ROM it was built from (";
    if (info.known_sha256_count) return built_from + "SHA-256 " + hex_text(info.known_sha256[0]) + ")";
    if (info.known_sha1_count) return built_from + "SHA-1 " + text_or(info.known_sha1[0], "") + ")";
    return info.expected_crc32_set ? built_from + fmt::format("CRC32 {:08X})", info.expected_crc32) : "";
}

// --- Cartridges: reading ---

// Skips headers that aren't part of the cartridge. Copiers put 512 bytes before the data, and NES files have 16.
static std::span<const u8> without_header(std::span<const u8> file) {
    if (file.size() % 1024 == 512) file = file.subspan(512);
    if (file.size() >= 16 && !memcmp(file.data(), "NES\x1A", 4)) file = file.subspan(16);
    return file;
}

static const TovelLauncherCKnownDump* find_dump(const TovelLauncherCGameInfo& info, const LauncherGameFile& game) {
    const TovelLauncherCKnownDump* found = nullptr;
    for (int i = 0; i < info.known_dump_count; i++) {
        const TovelLauncherCKnownDump& dump = info.known_dumps[i];
        const bool matches =
            same_digits(dump.sha256, game.sha256) || same_digits(dump.sha1, game.sha1) || same_digits(dump.crc32, game.crc32);
        if (matches && (!found || (dump.accepted && !found->accepted))) found = &dump;
    }
    return found;
}

static void compare_with_known(const TovelLauncherCGameInfo& info, LauncherGameFile& game) {
    game.crc32_matches = info.expected_crc32_set && game.crc32 == fmt::format("{:08X}", info.expected_crc32);
    for (u64 i = 0; i < info.known_sha256_count; i++) game.sha256_matches |= hex_text(info.known_sha256[i]) == game.sha256;
    for (u64 i = 0; i < info.known_sha1_count; i++) game.sha1_matches |= same_digits(info.known_sha1[i], game.sha1);
}

static void judge(LauncherModel* model, std::span<const u8> file) {
    const TovelLauncherCGameInfo& info = model->info;
    LauncherGameFile& game = model->game;
    const TovelLauncherCKnownDump* dump = find_dump(info, game);
    const std::string needs = fmt::format("{} needs {}.", text_or(info.title, "This game"), requirement(info));
    const std::string note = has_text(info.required_dump_note) ? std::string(" ") + info.required_dump_note : "";
    if (dump) game.dump_name = text_or(dump->name, "");
    if (game.crc32_matches || game.sha256_matches || game.sha1_matches || (dump && dump->accepted)) {
        game.verdict = RomVerdict::verified;
    } else if (dump) {
        game.verdict = RomVerdict::wrong;
        game.message = fmt::format("This is {}. {}", text_or(dump->name, "a different ROM"), needs);
        if (has_text(dump->note)) game.message += std::string(" ") + dump->note;
    } else if (!launcher_model_rom_has_fingerprint(model)) {
        game.verdict = RomVerdict::not_verified;
    } else if (const char* kind = archive_kind(file)) {
        game.verdict = RomVerdict::archive;
        game.message = fmt::format("This is a {0} archive, not a {1}. Extract it first, then select the {1} file that "
                                   "was inside.",
                                   kind, info.media_noun);
    } else {
        game.verdict = RomVerdict::not_recognized;
        char described[256] = "";
        if (info.describe_dump && info.describe_dump(game.path.c_str(), described, sizeof described))
            game.message = fmt::format("This file matches no known dump. {} {}{}", described, needs, note);
        else
            game.message = fmt::format("This file matches no known dump: it may be another revision or region, a hack, a "
                                       "translation or a bad dump. {}{}",
                                       needs, note);
    }
}

static void read_cartridge(LauncherModel* model, i64 size) {
    constexpr u64 LARGEST = 1ull << 30;
    LauncherGameFile& game = model->game;
    game.verdict = RomVerdict::unreadable;
    std::vector<u8> file;
    if (size < 0) {
        game.message = "This file could not be opened. It may have been moved or deleted.";
    } else if (size == 0) {
        game.message = "This file is empty.";
    } else if (read_file(game.path, file, LARGEST) != FileRead::ok) {
        game.message = "This file could not be read.";
    } else {
        const std::span<const u8> data = without_header(file);
        Sha1 sha1;
        sha1.update(data.data(), data.size());
        game.sha256 = sha256_text(data);
        game.sha1 = hex_text(sha1.finish());
        game.crc32 = fmt::format("{:08X}", crc32_compute(data.data(), data.size()));
        compare_with_known(model->info, game);
        judge(model, file);
    }
}

// --- Discs: the host identifies them ---

static void take_verdict(LauncherModel* model) {
    model->game.verdict = !model->disc_checked                           ? RomVerdict::not_recognized
                          : disc_is_accepted(model)                      ? RomVerdict::verified
                          : model->disc.verdict == DISC_VERDICT_REJECTED ? RomVerdict::wrong
                                                                         : RomVerdict::not_recognized;
    model->game.message = model->disc.message;
}

void launcher_model_poll_disc(LauncherModel* model) {
    if (model->game.missing && file_opens(model->game.path)) // the disc's drive was plugged in again
        launcher_model_set_rom(model, std::string(model->game.path).c_str());
    if (model->disc_checked && model->info.disc_examined && model->info.disc_examined(&model->disc)) take_verdict(model);
}

static void verify_disc(LauncherModel* model) {
    model->disc = {};
    model->disc_checked = false;
    if (model->game.path.empty()) return;
    if (!model->info.disc_verify) { // discs aren't verified, so every disc is accepted
        copy_text(model->disc.serial, "UNCHECKED");
        copy_text(model->disc.region, text_or(model->info.region_label, "NTSC-U"));
        model->disc.identified = 1;
        model->disc.verdict = DISC_VERDICT_VERIFIED;
        model->disc.fingerprint_ok = 1;
        model->disc_checked = true;
    } else if (model->info.disc_verify(model->game.path.c_str(), &model->disc)) {
        model->disc_checked = true;
    } else {
        model->disc = {};
    }
    if (model->disc.regional_handoff) {
        model->regional_handoff = true;
        model->action = ACTION_QUIT;
    }
    take_verdict(model);
}

// Shows the settings of the disc's game.
static void take_settings_of_game(LauncherModel* model) {
    if (!disc_is_accepted(model) || !model->info.game_selected) return;
    model->info.game_selected(model->game.path.c_str(), &model->settings);
    for (int slot = 0; slot < 2; slot++) launcher_model_set_memcard_path(model, slot, model->settings.memcard_path[slot]);
}

// --- Selecting ---

static void offer_msu1_patch(LauncherModel* model) {
    model->msu1_patch_offered = model->info.msu1_supported && has_text(model->info.msu1_patch_path) &&
                                launcher_model_rom_verified(model) && !model->msu1_patch_done;
}

void launcher_model_set_rom(LauncherModel* model, const char* path) {
    LauncherGameFile& game = model->game;
    const std::string chosen = text_or(path, "");
    if (model->info.disc_selection_locked && !game.path.empty() && chosen != game.path) return;
    game = {};
    game.path = chosen;
    game.name = chosen.empty() ? "(none)" : file_name_part(chosen);
    game.size = "--";
    const i64 size = drive_answers(chosen) ? file_size(chosen) : -1;
    game.missing = !chosen.empty() && size < 0;
    if (size > 0) game.size = fmt::format("{:.2f} MB ({} Mbit)", double(size) / (1 << 20), size / (1 << 17));
    if (model->profile->disc_media)
        verify_disc(model);
    else if (!chosen.empty())
        read_cartridge(model, size);
    match_disc_slot(model);
    store_disc_number(model);
    if (model->profile->disc_media) take_settings_of_game(model);
    offer_msu1_patch(model);
    if (model->info.bios_applies) launcher_model_refresh_bios_status(model);
}

// --- Results ---

const char* launcher_model_effective_rom_path(const LauncherModel* model) {
    return (model->game.prepared_path.empty() ? model->game.path : model->game.prepared_path).c_str();
}

bool launcher_model_rom_verified(const LauncherModel* model) {
    return !model->game.path.empty() && model->game.verdict == RomVerdict::verified;
}

std::string launcher_model_rom_headline(const LauncherModel* model) {
    const char* noun = model->info.media_noun;
    switch (model->game.verdict) {
    case RomVerdict::verified: return fmt::format("{} verified", noun);
    case RomVerdict::not_verified: return fmt::format("{} not verified", noun);
    case RomVerdict::wrong: return fmt::format("Wrong {}", noun);
    case RomVerdict::archive: return fmt::format("Archive, not a {}", noun);
    case RomVerdict::unreadable: return fmt::format("{} unreadable", noun);
    case RomVerdict::none:
        if (model->game.path.empty()) return fmt::format("No {} loaded", noun);
        break;
    case RomVerdict::not_recognized: break;
    }
    return fmt::format("{} not recognized", noun);
}

std::string launcher_model_rom_report(const LauncherModel* model) {
    const LauncherGameFile& game = model->game;
    std::string report = fmt::format("{}: {}\nFile: {}\n", model->info.title, launcher_model_rom_headline(model),
                                     game.path.empty() ? "(none)" : game.path);
    if (!game.sha256.empty()) report += fmt::format("SHA-256: {}\nSHA-1: {}\nCRC32: {}\n", game.sha256, game.sha1, game.crc32);
    if (!game.dump_name.empty()) report += fmt::format("Identified as: {}\n", game.dump_name);
    const std::string required = requirement(model->info);
    if (!required.empty()) report += fmt::format("Required: {}\n", required);
    if (!game.message.empty()) report += game.message + "\n";
    return report;
}

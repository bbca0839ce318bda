// Prepares what goes into the console: the BIOS, the disc, pads and memory cards. Also chooses the folder where saved games are
// kept.
#include "runtime/host/program/start_steps.h"

#include "common/log.h"
#include "config/host_paths.h"
#include "platform/drives.h"
#include "platform/files.h"
#include "runtime/devices/memcard/memcard.h"
#include "runtime/devices/sio/pads.h"
#include "runtime/disc/disc_identity.h"
#include "runtime/host/run_exit.h"
#include "runtime/media/bios_choice.h"
#include "runtime/media/disc_choice.h"
#include "runtime/menu/video_settings.h"
#include "runtime/netplay/layer.h"
#include "runtime/reports/quit.h"
#include "runtime/window/message_boxes.h"
#include "runtime/window/osd.h"

#include <cstdlib>

namespace fs = std::filesystem;

int choose_state_folder(Start& start) {
    start.state_folder = start.settings.memcard_dir;
    if (start.state_folder.empty()) start.state_folder = exe_dir_from_argv(start.argv[0]);
    const bool is_asked_for = !start.args.memcard_dir.empty();
    if (is_asked_for) start.state_folder = anchor_on_exe_dir(start.argv[0], start.args.memcard_dir).lexically_normal();
    std::error_code error; // stays unset if the folder's drive doesn't answer
    ask_drive(start.state_folder, error, [folder = start.state_folder](std::error_code& found) {
        fs::create_directories(folder, found); // if this fails, the launcher shows which cards can't be created
    });
    if (!is_asked_for) return GO_ON;
    if (error) {
        log_error("cannot create --memcard-dir %s: %s", start.state_folder.c_str(), error.message().c_str());
        return EXIT_FAILURE;
    }
    log_info("CLI writable-state directory = %s", start.state_folder.c_str());
    return GO_ON;
}

// --- Choosing ---

// Checks whether the disc can be used in netplay, where all players need the same one.
static int admit_disc_to_netplay(const Start& start) {
    const PSXTovelV4::DiscIdentity disc = identify_for_title(start.title, start.disc, true);
    if (disc.netplay_ok) return GO_ON;
    if (start.args.netplay.via_lobby) return restart_program(true, disc.netplay_message);
    launcher_warning("Netplay", disc.netplay_message);
    return EXIT_FAILURE;
}

fs::path chosen_disc(const Start& start) {
    const fs::path disc = wanted_disc(start.choices.disc, start.args.disc, start.argv[0]);
    return can_be_reached(disc) ? disc : fs::path();
}

// Returns whether a disc is required. A console runs without one, but a described title or --disc needs it.
static bool needs_disc(const Start& start) { return !start.title.config_path.empty() || !start.args.disc.empty(); }

int choose_disc(Start& start) {
    const fs::path& wanted = start.choices.disc;
    if (!needs_disc(start)) {
        if (!wanted.empty() && validate_disc_for_launch(wanted, start.title)) start.disc = wanted;
        return GO_ON;
    }
    start.disc = resolve_disc_for_runtime(wanted, start.args.disc, start.title, start.argv[0]);
    if (start.disc.empty()) {
        log_error("no disc image selected; exiting.");
        return EXIT_FAILURE;
    }
    g_restart_disc = start.disc;
    return start.args.netplay.enabled ? admit_disc_to_netplay(start) : int(GO_ON);
}

int follow_disc(Start& start) {
    if (!needs_disc(start)) return GO_ON;
    if (owner_of(start.title, start.disc).name != start.owner.name) {
        take_game_settings(start, start.disc);
        take_player_settings(start);
    }
    const bool was_picked = start.disc != chosen_disc(start);
    const std::string unsaved = was_picked ? keep_disc_choice(start, start.disc) : "";
    if (!unsaved.empty()) warn_unsaved(unsaved);
    return GO_ON;
}

int choose_bios(Start& start) {
    const auto& args = start.args;
    if (args.netplay.enabled)
        start.bios = bios_for_match(g_netplay_layer.uses_retail_bios(), args.bios, start.argv[0], args.bios_chosen);
    if (start.bios.empty()) start.bios = resolve_bios_for_runtime(args.bios, start.argv[0], args.bios_chosen);
    if (!start.bios.empty()) return GO_ON;
    log_error("no BIOS selected; exiting.");
    return EXIT_FAILURE;
}

// --- Plugging in ---

BootProgram program_on(const Start& start, const fs::path& disc) {
    return find_boot_program(disc, title_for(start.title, disc).exe_path);
}

int insert_disc(Start& start) { return start.disc.empty() || mount_disc(start.disc) ? int(GO_ON) : EXIT_FAILURE; }

// Warns if the disc image is incomplete. The game still runs until it needs a part that is missing.
static void warn_about_incomplete_disc(const Start& start, const BootProgram& game) {
    constexpr int SHOWN_MS = 10000;
    const PSXTovelV4::DiscIdentity disc = PSXTovelV4::identify_disc(start.disc);
    std::string text = disc.cut;
    if (text.empty() && !disc.missing.empty()) text = "The disc image is incomplete. Some sound will be missing.";
    if (game.file.empty() && disc.iso_found)
        text += (text.empty() ? "" : "\n") + std::string("The disc's program can't be read.");
    if (text.empty()) return;
    log_warn("%s", text.c_str());
    host_osd_warn(text.c_str(), SHOWN_MS);
}

int expect_game(Start& start) {
    if (start.disc.empty()) return GO_ON;
    const BootProgram game = program_on(start, start.disc);
    expect_boot_program(game);
    if (!game.file.empty())
        log_info("text image guard armed (0x%08X..0x%08X, %s)", game.load_address, game.load_address + game.size,
                 game.disc.empty() ? "local EXE" : ("disc " + game.file).c_str());
    else
        log_info("WARNING: text image guard NOT armed (no local EXE, no disc boot EXE) — native text dispatch "
                 "will be conservative");
    warn_about_incomplete_disc(start, game);
    return GO_ON;
}

fs::path own_card(const Start& start, int slot) { return start.state_folder / (slot ? "card2.mcd" : "card1.mcd"); }

fs::path card_file(const Start& start, int slot) {
    const fs::path& chosen = slot ? start.settings.memcard_card2 : start.settings.memcard_card1;
    return chosen.empty() ? own_card(start, slot) : chosen;
}

static bool is_gone(const fs::path& chosen_card) {
    return !chosen_card.empty() && drive_answers(chosen_card) && !can_be_reached(chosen_card);
}

// Warns if cards are missing, because games just go on without one, or with a new one that lacks the saves.
static void warn_about_missing_cards(const fs::path files[CARD_SLOTS], const bool were_gone[CARD_SLOTS],
                                     const fs::path& state_folder) {
    constexpr int SHOWN_MS = 10000;
    std::string text;
    for (int slot = 0; slot < int(CARD_SLOTS); slot++) {
        const char* problem = memcard_problem(slot);
        if (!problem && were_gone[slot] && memcard_is_present(slot)) problem = "Not found, new one created";
        if (!problem) continue;
        const bool is_own = files[slot].parent_path() == state_folder && drive_answers(files[slot]);
        if (is_own && !folder_is_writable(state_folder))
            return host_osd_warn("The folder for saved games is read-only.\nStart with --memcard-dir DIR.", SHOWN_MS);
        text += (text.empty() ? "" : "\n") + files[slot].filename().string() + ": " + problem;
    }
    host_osd_warn(text.c_str(), SHOWN_MS);
}

int plug_in_pads_and_cards(Start& start) {
    sio_set_pad_connected(0, true);
    const fs::path files[CARD_SLOTS] = {card_file(start, 0), card_file(start, 1)};
    const MemcardChoice cards[CARD_SLOTS] = {{files[0].c_str(), start.settings.memcard_enable1},
                                             {files[1].c_str(), start.settings.memcard_enable2}};
    for (const MemcardChoice& card : cards)
        if (card.enabled) drive_answers(card.path); // gives sleeping disks time to wake up
    const bool were_gone[CARD_SLOTS] = {cards[0].enabled && is_gone(start.settings.memcard_card1),
                                        cards[1].enabled && is_gone(start.settings.memcard_card2)};
    memcard_init_slots(start.state_folder.c_str(), cards);
    warn_about_missing_cards(files, were_gone, start.state_folder);
    atexit(memcard_flush_all);
    return GO_ON;
}

// The steps of start-up and what they hand on.
#pragma once

#include "runtime/host/start_args.h"
#include "runtime/include/cpu_state.h"

#include <filesystem>

struct Start {
    int argc = 0;
    char** argv = nullptr;
    StartArgs args;
    std::filesystem::path state_folder; // memory cards and whatever else is kept
    std::filesystem::path disc;         // empty: none
    u32 game_entry = 0;                 // of the program on it
    std::filesystem::path bios;
    bool fullscreen = false;
    CPUState* cpu = nullptr;
};

// Each gives GO_ON, or the exit code that the program ends with; it has said why.
enum { GO_ON = -1 };
using StartStep = int (*)(Start& start);

int begin_log(Start& start);
int report_crashes(Start& start);
int read_arguments(Start& start);
int choose_state_folder(Start& start);
int look_for_game_mode(Start& start);
int choose_disc(Start& start);
int choose_bios(Start& start);
int power_on(Start& start);
int insert_disc(Start& start);
int plug_in_pads_and_cards(Start& start);
int open_session(Start& start);
int start_netplay(Start& start);
int prepare_savestates(Start& start);
int announce_run(Start& start);

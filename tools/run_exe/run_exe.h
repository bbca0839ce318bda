// run_exe starts the machine with psxtovel's start-up steps (start_steps.h). This file declares the additional steps, for what
// only run_exe can do.
#pragma once

#include "runtime/host/program/start_steps.h"

#include <cstdio>

enum { EXIT_BAD_INPUT = 2, EXIT_TIMEOUT = 124 };

// Options that the program itself doesn't have, or handles in another way.
struct Options {
    const char* program = nullptr;
    const char* pad = nullptr;
    const char* save = nullptr;
    const char* load = nullptr;
    const char* overlays = nullptr;
    const char* vram = nullptr;
    const char* wav = nullptr;
    double seconds = 0;
    int debug_port = -1;
    int renderer = 0; // a value for gr_set_backend
    int wide = 0;     // a value for gpu_ws_configure
    bool self_check = false;
    bool lockstep = false;
    bool report = false;
};
extern Options g_options;

[[noreturn]] void refuse(const char* what, const char* detail);

// --- Steps, in their order ---
int read_options(Start& start);
int separate_outputs(Start& start);
int read_program(Start& start);
int leave_out_overlays(Start& start);
int use_renderer(Start& start);
int start_translation(Start& start);
int expect_disc_program(Start& start);
int widen_picture(Start& start);
int check_cards(Start& start);
int check_renderer(Start& start);
int start_recording(Start& start);
int serve_frames(Start& start);
int reach_program(Start& start);

// --- Between the steps ---
// Receives the guest's console output and the reports. Messages from the program's steps go to standard error.
extern FILE* g_output;
void press_buttons();
// Translates the overlays that were loaded since the last call. The guest waits for them.
void translate_overlays();
void warn_about_hanging_guest();
void end_when_time_is_up();

// --- The run and its results ---
// Returns the exit code.
int run_guest(const Start& start);
void end_translation();
void write_vram();
void end_recording();
// Prints the reports that were asked for. Returns the result of the self-check if there was one, EXIT_FAILURE if the lockstep
// comparison found a difference, and otherwise `exit_code`.
int report_run(const Start& start, int exit_code);

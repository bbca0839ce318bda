// run_exe starts the machine with the program's own steps, and these additional ones for what only run_exe can do.
#pragma once

#include "runtime/host/program/start_steps.h"

#include <cstdio>

enum { EXIT_BAD_INPUT = 2, EXIT_TIMEOUT = 124 };

// Options that the program itself doesn't have.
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
    int renderer = 0; // as gr_set_backend takes it
    int wide = 0;     // as gpu_ws_configure takes it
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
extern FILE* g_output; // for the guest's console and the reports; messages from the program's steps go to standard error
void press_buttons();
void translate_overlays(); // those loaded since the last call; the guest waits
void warn_about_hanging_guest();
void end_when_time_is_up();

// --- The run and its results ---
int run_guest(const Start& start); // returns the exit code
void end_translation();
void write_vram();
void end_recording();
int report_run(const Start& start, int exit_code); // returns exit_code, or that of a failed check

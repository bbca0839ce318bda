// run_exe starts the machine by the program's own steps, and has some more for what only it can do: these.
#pragma once

#include "runtime/host/program/start_steps.h"

#include <cstdio>

enum { EXIT_BAD_INPUT = 2, EXIT_TIMEOUT = 124 };

// What the program can't be asked for.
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
int part_outputs(Start& start);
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
extern FILE* g_output; // the guest's console and the reports; what the program's steps tell goes to standard error
void press_buttons();
void translate_overlays(); // that were loaded since; the guest waits
void tell_of_lost_guest();
void end_when_time_is_up();

// --- The run, and what is left of it ---
int run_guest(const Start& start); // returns the exit code
void end_translation();
void write_vram();
void end_recording();
int report_run(const Start& start, int exit_code); // returns that, or the one of a check that has failed

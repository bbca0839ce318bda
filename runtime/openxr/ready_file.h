// With PSX_OPENXR_READY_FILE=PATH, writes a line of JSON for a program that waits for the headset. The line is written once the
// headset shows pictures and the savestate that was requested at start-up has been loaded, or when loading it has failed. The
// file mustn't exist before.
#pragma once

#include "common/types.h"

void openxr_ready_record_load_request(int slot, const char* error); // `error` is null if the state will be loaded
void openxr_ready_report_tick(u64 frame);                           // call once per frame

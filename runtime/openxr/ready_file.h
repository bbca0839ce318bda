// PSX_OPENXR_READY_FILE=PATH: a line of JSON for a program that is waiting. It is written once a headset shows pictures and the
// savestate requested at start-up has been loaded, or when loading that has failed. The file mustn't exist before.
#pragma once

#include "common/types.h"

void openxr_ready_record_load_request(int slot, const char* error); // null: it will be loaded
void openxr_ready_report_tick(u64 frame);                           // once per frame

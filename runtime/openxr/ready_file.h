// PSX_OPENXR_READY_FILE=PATH: a line of JSON for a program that waits. It is written once a headset shows pictures, with the
// savestate loaded that start-up was asked for, or when that failed. The file must not be there before.
#pragma once

#include "common/types.h"

void openxr_ready_record_load_request(int slot, const char* error); // null: it will be loaded
void openxr_ready_report_tick(u64 frame);                           // once per frame

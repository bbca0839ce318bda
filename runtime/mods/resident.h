// Reports on resident packs, which plugins use to keep files of the disc in memory (runtime/include/plugin_resident.h).
#pragma once

#include <string>

std::string psx_resident_status_json();
std::string psx_resident_events_json(int first_frame, int last_frame, int most); // no upper limit if last_frame is negative

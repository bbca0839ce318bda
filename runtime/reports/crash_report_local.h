// Shared by the crash report's files.
#pragma once

#include "common/json.h"

struct CPUState;
struct CrashInfo;

enum { REPORTED_MODULES = 256 };

// Adds text as a JSON string of at most `limit` characters, without its line breaks and other control characters.
void report_text(JsonText& out, const char* text, size_t limit);

// Adds the guest's processor and what its registers point at; ends with a comma. `scratchpad_apart`: adds the scratchpad as a
// member of its own.
void report_guest(JsonText& out, const CPUState* cpu, bool scratchpad_apart);

// The host's part of the report (native_report.cpp).
void report_fault(JsonText& out, const CrashInfo& crash);
// Adds the calls on the stack, found by their return addresses: there may be hundreds of thousands, where an unwinder gives up.
void report_native_stack(JsonText& out, const CrashInfo* crash);

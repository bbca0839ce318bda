// Between the crash report's own files.
#pragma once

#include "common/json.h"

struct CPUState;
struct CrashInfo;

enum { REPORTED_MODULES = 256 };

// Adds text as a JSON string of at most `limit` characters, without its line breaks and other control characters.
void report_text(JsonText& out, const char* text, size_t limit);

// The guest's processor and what its registers point at; ends with a comma. The scratchpad is among that, or comes apart.
void report_guest(JsonText& out, const CPUState* cpu, bool scratchpad_apart);

// The host's part of the report (native_report.cpp).
void report_fault(JsonText& out, const CrashInfo& crash);
// What was called, by the return addresses that lie on the stack:
// hundreds of thousands of them, where an unwinder would give up.
void report_native_stack(JsonText& out, const CrashInfo* crash);

// Declarations shared by the crash report's files.
#pragma once

#include "common/json.h"

struct CPUState;
struct CrashInfo;

enum { REPORTED_MODULES = 256 };

// Adds text as a JSON string of fewer than `limit` characters. Line breaks and other control characters are left out.
void report_text(JsonText& out, const char* text, size_t limit);

// Adds the guest's processor, the memory that its registers point to, and a final comma. If `scratchpad_apart` is true, the
// scratchpad gets a member of its own.
void report_guest(JsonText& out, const CPUState* cpu, bool scratchpad_apart);

// Adds the host fault (native_report.cpp).
void report_fault(JsonText& out, const CrashInfo& crash);
// Adds the calls on the stack. They are found by their return addresses, because an unwinder would give up if there are
// hundreds of thousands.
void report_native_stack(JsonText& out, const CrashInfo* crash);

// Other programs: started with a list of arguments, never through a shell. They end when we do.
#pragma once

#include "common/types.h"
#include <functional>
#include <string>
#include <vector>

enum class ProcessOutput { inherited, discarded, captured };

struct ProcessStart {
    std::vector<std::string> arguments;             // the first is the program, searched in PATH when it has no slash
    std::string folder;                             // to run in; empty: ours
    std::vector<std::string> environment;           // "NAME=value": added to ours, or replacing it
    ProcessOutput output = ProcessOutput::captured; // where standard output goes...
    ProcessOutput errors = ProcessOutput::captured; // ...and standard error; both captured: into one stream
    u64 largest_file = 0;                           // killed when it writes a file larger than this, in bytes. 0: no limit
    bool low_priority = false;
    bool stays_with_us = false; // in our process group, so that killing the group ends it, too
};

// One started program and everything that it starts itself. Standard input is empty.
// The kernel ends the program when the *thread* that started it ends: start from one that outlives it.
class Process {
public:
    Process() = default;
    ~Process() { close(); }
    Process(const Process&) = delete;
    Process& operator=(const Process&) = delete;

    bool start(const ProcessStart& what,
               std::string* error = nullptr); // false, with the reason, also if not found

    // Reads captured output as it arrives. Returns the number of bytes, 0 at the end, -1 if nothing came in time. A timeout of
    // -1 waits forever. One thread may read while another waits or kills.
    int read(void* to, size_t capacity, int timeout_ms = -1);

    bool wait(int timeout_ms = -1);              // true once it has ended
    int exit_code() const { return exit_code_; } // after wait; 128 + signal when a signal ended it
    int id() const { return pid_; }              // for signals; 0 when there is none
    void kill();                                 // ends it and what it started, at once
    void close();                                // kill, wait, forget

private:
    int pid_ = 0;
    bool has_group_ = true;
    int output_ = -1;
    int exit_code_ = -1;
};

// For our own tool that starts compilers. If the program that started the tool as a Process ends, everything that the tool has
// started ends as well. The kernel by itself would only end the tool.
void process_end_all_with_starter();

// The program's file, looked for in PATH when the name has no slash; empty when there is none.
std::string find_program(const std::string& name);

// Restarts this program in the same process, with the same arguments except those in `without`, and with `with` added at the
// end. Returns only on failure, with the reason.
std::string process_restart(const std::vector<std::string>& without = {}, const std::string& with = "");
// The same with another program, run in `folder`.
std::string process_become(const std::vector<std::string>& arguments, const std::string& folder);

struct ProcessResult {
    bool started = false;
    bool timed_out = false; // it was killed
    int exit_code = -1;
    std::string output; // at most `output_limit` bytes; the rest is read and dropped
    std::string error;  // why it couldn't start
};

// What this process has used since it began.
struct ProcessFigures {
    u32 page_faults;
    u32 read_kib; // from disks
};
ProcessFigures process_figures();

// Starts a program, collects its output and waits for its end.
ProcessResult process_run(const ProcessStart& what, int timeout_ms, size_t output_limit = 1 << 20);

// Starts a program, hands over each line of its output as it comes, and waits for its end. Returns the exit code; -1, with the
// reason, when it couldn't start.
int process_run_lines(const ProcessStart& what, const std::function<void(const std::string& line)>& take, std::string& error);

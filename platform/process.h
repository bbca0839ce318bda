// Starts other programs, with a list of arguments and never through a shell. They end when this program ends.
#pragma once

#include "common/types.h"
#include <functional>
#include <string>
#include <vector>

enum class ProcessOutput { inherited, discarded, captured };

struct ProcessStart {
    std::vector<std::string> arguments;             // the first one is the program; PATH is searched if it has no slash
    std::string folder;                             // folder to run in; empty for the current one
    std::vector<std::string> environment;           // "NAME=value"; added to this program's variables, or replaces them
    ProcessOutput output = ProcessOutput::captured; // for standard output
    ProcessOutput errors = ProcessOutput::captured; // for standard error; if both are captured, they share one stream
    u64 largest_file = 0;                           // in bytes, or 0 for no limit; writing a larger file kills the program
    bool low_priority = false;
    bool stays_with_us = false; // stays in this program's process group, so that killing the group ends both
};

// A started program, and everything that it starts itself. Its standard input is empty. The kernel ends the program when the
// thread that has started it ends, so that thread must live long enough.
class Process {
public:
    Process() = default;
    ~Process() { close(); }
    Process(const Process&) = delete;
    Process& operator=(const Process&) = delete;

    // Returns false and sets `error` if the program can't be started, for example because it wasn't found.
    bool start(const ProcessStart& what, std::string* error = nullptr);

    // Reads captured output as it arrives. Returns the number of bytes, 0 at the end, or -1 if nothing came in time. A timeout
    // of -1 waits forever. One thread may read while another one waits or kills.
    int read(void* to, size_t capacity, int timeout_ms = -1);

    bool wait(int timeout_ms = -1);              // returns true if the program has ended
    int exit_code() const { return exit_code_; } // only valid after wait; 128 + signal if a signal ended the program
    int id() const { return pid_; }              // for sending signals; 0 if there is no program
    void kill();                                 // ends the program and, unless stays_with_us, all that it has started
    void close();                                // kills the program and waits for its end

private:
    int pid_ = 0;
    bool has_group_ = true;
    int output_ = -1;
    int exit_code_ = -1;
};

// Called by the project's own tool that starts compilers. If the program that has started the tool through Process ends,
// everything that the tool has started ends as well. By itself, the kernel would only end the tool.
void process_end_all_with_starter();

// Returns the path of a program, or "" if there is none. Searches PATH if the name has no slash.
std::string find_program(const std::string& name);

// Restarts this program in the same process, with the same arguments except those in `without`, and with `with` added at the
// end. Returns only on failure, with the reason.
std::string process_restart(const std::vector<std::string>& without = {}, const std::string& with = "");
// Replaces this program with another one, which runs in `folder`. Returns only on failure, with the reason.
std::string process_become(const std::vector<std::string>& arguments, const std::string& folder);

struct ProcessResult {
    bool started = false;
    bool timed_out = false; // set if the program was killed because it took too long
    int exit_code = -1;
    std::string output; // at most `output_limit` bytes; the rest is read and dropped
    std::string error;  // why the program couldn't start
};

// What this process has used since it was started.
struct ProcessFigures {
    u32 page_faults;
    u32 read_kib; // KiB read from disks
};
ProcessFigures process_figures();

// Starts a program, collects its output and waits for its end. Kills it after `timeout_ms`, unless that is negative.
ProcessResult process_run(const ProcessStart& what, int timeout_ms, size_t output_limit = 1 << 20);

// Starts a program, calls `take` with each line of its output, and waits for its end. Returns the exit code. If the program
// can't be started, returns -1 and sets `error`.
int process_run_lines(const ProcessStart& what, const std::function<void(const std::string& line)>& take, std::string& error);

// A TCP service for other programs on this machine: each connection brings one line and gets one answer.
//
// A thread of its own does all the network I/O. The thread that answers never waits for it, and a client that is slow or
// silent holds up nobody else.
#pragma once

#include "common/types.h"
#include <string>

struct LineServer;

struct LineServerOptions {
    int port;
    const char* thread_name;
    // Called on the server's thread with each line. Returns the answer, or null: then the thread that calls line_server_take
    // has to answer.
    const char* (*answer_at_once)(const char* line);
    const char* late_answer; // sent if there is no answer in time. If the line isn't taken by then, it is dropped
    int answer_ms;
};

// Null, with the reason, if the port isn't available.
LineServer* line_server_start(const LineServerOptions& options, std::string* error);
void line_server_stop(LineServer* server); // answers that are ready are still sent

// --- For the thread that answers ---
enum { LINE_BYTES = 8192 }; // with the closing NUL; a longer line is cut
// False: no line is waiting. Each line has to be answered before the next is taken.
bool line_server_take(LineServer* server, char (&line)[LINE_BYTES]);
void line_server_answer(LineServer* server, std::string& text); // `text` gets an old buffer in exchange, to be reused

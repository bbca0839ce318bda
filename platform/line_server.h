// A TCP service for other programs on this machine: each connection brings one line and gets one answer.
//
// A thread of its own does all the talking. Whoever answers never waits for the network, and a client that is slow or
// silent holds up nobody else.
#pragma once

#include "common/types.h"
#include <string>

struct LineServer;

struct LineServerOptions {
    int port;
    const char* thread_name;
    // Called on the server's thread for lines that need nobody else. Null passes the line on.
    const char* (*answer_at_once)(const char* line);
    const char* late_answer; // when none came in time. A line that nobody had taken by then is forgotten
    int answer_ms;
};

// Null, with the reason, when the port isn't to be had.
LineServer* line_server_start(const LineServerOptions& options, std::string* error);
void line_server_stop(LineServer* server); // what was answered still goes out

// --- For one other thread ---
enum { LINE_BYTES = 8192 }; // with the closing NUL; a longer line is cut
// False: nobody asks. A line that was taken wants its answer before the next is taken.
bool line_server_take(LineServer* server, char (&line)[LINE_BYTES]);
void line_server_answer(LineServer* server, std::string& text); // leaves other text there, to be written over

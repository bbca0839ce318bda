// A TCP service for other programs on this machine. Each connection sends one line and gets one answer.
//
// The server's own thread does all the network I/O. The thread that answers never waits for the network, and a slow or silent
// client doesn't delay other clients.
#pragma once

#include "common/types.h"
#include <string>

struct LineServer;

struct LineServerOptions {
    int port;
    const char* thread_name;
    // Called on the server's thread with each line. Returns the answer, or null to leave it to the caller of line_server_take.
    const char* (*answer_at_once)(const char* line);
    // Sent if there is no answer within `answer_ms`. If the line hasn't been taken by then, it is dropped.
    const char* late_answer;
    int answer_ms;
};

// Starts the server. Returns null and sets `error` if the port isn't available.
LineServer* line_server_start(const LineServerOptions& options, std::string* error);
void line_server_stop(LineServer* server); // still sends answers that are ready

// --- For the thread that answers ---
enum { LINE_BYTES = 8192 }; // size of a line with its closing NUL; longer lines are cut
// Gets the next line. Returns false if no line is waiting. Each line has to be answered before the next one is taken.
bool line_server_take(LineServer* server, char (&line)[LINE_BYTES]);
// Answers the line that was taken last. `text` may get an old buffer in exchange, which can be reused.
void line_server_answer(LineServer* server, std::string& text);

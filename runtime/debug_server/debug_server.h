// A server that lets other programs on this machine inspect and control the running guest. tools/debug_client.py is such a
// program. Each connection carries one request, which the emulation thread answers between two blocks of guest code.
//
// The table of commands is in commands.h. The server costs nothing before debug_server_init, which only tools call.
#pragma once

#include <string>

// Starts the server. Call this once, before the guest runs. Port 0 means 4370. Returns false and logs the reason if this fails.
bool debug_server_init(int port);
void debug_server_shutdown();

// Returns the latest records as members of a JSON object, for the report about a game that hangs. May be called on any thread.
std::string debug_server_dump_rings();

// Overrides the pads, and makes the guest stop soon to answer requests. Call this at each vertical blank, after the host has
// set the pads.
void debug_server_end_frame();
// Answers requests while a menu holds the guest in the middle of a frame. Call this repeatedly during that time.
void debug_server_serve_held();

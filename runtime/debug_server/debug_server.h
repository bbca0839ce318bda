// Lets other programs on this machine inspect and control the running guest; tools/debug_client.py is one. Each connection
// carries one request, which the emulation thread answers between two blocks of guest code.
//
// The table of commands is in commands.h. Nothing here costs anything before debug_server_init, which only tools call.
#pragma once

#include <string>

// Call once, before the guest runs. Port 0 means 4370. Logs why it fails.
bool debug_server_init(int port);
void debug_server_shutdown();

// Returns the contents of recorders as members of a JSON object, for reports of a game that hangs. May be called on any thread.
std::string debug_server_dump_rings();

// Call at each vertical blank, after the host has set the pads.
void debug_server_end_frame();
// Call repeatedly while a menu holds the guest in the middle of a frame.
void debug_server_serve_held();

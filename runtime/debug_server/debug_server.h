// Lets other programs on this machine look into the running guest and steer it; tools/debug_client.py is one. Each
// connection brings one request, and the emulation thread answers it between two blocks of guest code.
//
// Commands stand in commands.cpp. Nothing of this costs anything before debug_server_init, and only tools call that.
#pragma once

#include <string>

// Once, before the guest runs. Port 0 is 4370. Says why not.
bool debug_server_init(int port);
void debug_server_shutdown();

// What recorders hold now, as members of a JSON object, for reports of a game that hangs. Any thread.
std::string debug_server_dump_rings();

// At each vertical blank, after the host has set the pads.
void debug_server_end_frame();
// While a menu holds the guest in the middle of a frame.
void debug_server_serve_held();

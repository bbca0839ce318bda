// UDP ports that are free on this machine, and strings like "host:7777".
#pragma once

#include "common/types.h"

constexpr int DEFAULT_PORT = 7777;

bool launcher_udp_port_available(int port);
int launcher_udp_find_free_port(int first, int count); // count 0: 32 are tried; -1: none is free
// Finds the address at which a joining player listens, "0.0.0.0:7778". 0: ok, -1: no port is free, or the buffer is too small.
int launcher_udp_prepare_guest_bind(char* out, size_t size);

int launcher_endpoint_port(const char* endpoint); // DEFAULT_PORT if it has none
int launcher_endpoint_set_port(char* endpoint, size_t size,
                               int port); // 0: ok, -1: refused, and unchanged

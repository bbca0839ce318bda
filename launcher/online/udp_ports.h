// Finds free UDP ports on this machine, and handles ports in strings like "host:7777".
#pragma once

#include "common/types.h"

constexpr int DEFAULT_PORT = 7777;

bool launcher_udp_port_available(int port);
// Returns the first free port of `count` ports from `first` on, or -1 if none is free. A `count` of 0 stands for 32.
int launcher_udp_find_free_port(int first, int count);
// Finds the address at which a joining player listens, such as "0.0.0.0:7778". Returns 0 on success, or -1 if no port is free
// or the buffer is too small.
int launcher_udp_prepare_guest_bind(char* out, size_t size);

int launcher_endpoint_port(const char* endpoint); // returns DEFAULT_PORT if there is no port
// Returns 0 on success. Otherwise, returns -1 and leaves the endpoint unchanged.
int launcher_endpoint_set_port(char* endpoint, size_t size, int port);

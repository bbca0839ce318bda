#include "launcher/online/udp_ports.h"

#include "launcher/text.h"

#include <cstdio>
#include <cstdlib>
#include <netinet/in.h>
#include <string>
#include <sys/socket.h>
#include <unistd.h>

static bool is_port(int port) { return port >= 1 && port <= 65535; }

bool launcher_udp_port_available(int port) {
    if (!is_port(port)) return false;
    const int test = socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0);
    if (test < 0) return false;
    sockaddr_in anywhere = {};
    anywhere.sin_family = AF_INET;
    anywhere.sin_port = htons(u16(port));
    const bool bound = bind(test, reinterpret_cast<const sockaddr*>(&anywhere), sizeof anywhere) == 0;
    close(test);
    return bound;
}

int launcher_udp_find_free_port(int first, int count) {
    if (!is_port(first)) first = DEFAULT_PORT;
    if (count <= 0) count = 32;
    for (int port = first; is_port(port) && port - first < count; port++)
        if (launcher_udp_port_available(port)) return port;
    return -1;
}

int launcher_udp_prepare_guest_bind(char* out, size_t size) {
    constexpr size_t LEAST = 16;
    const int port = out && size >= LEAST ? launcher_udp_find_free_port(DEFAULT_PORT + 1, 32) : -1;
    if (port < 0) return -1;
    return snprintf(out, size, "0.0.0.0:%d", port) < int(size) ? 0 : -1;
}

int launcher_endpoint_port(const char* endpoint) {
    const char* colon = has_text(endpoint) ? strrchr(endpoint, ':') : nullptr;
    const long port = colon ? strtol(colon + 1, nullptr, 10) : 0;
    return port >= 1 && port <= 65535 ? int(port) : DEFAULT_PORT;
}

int launcher_endpoint_set_port(char* endpoint, size_t size, int port) {
    if (!endpoint || size < 4 || !is_port(port)) return -1;
    std::string text = endpoint;
    text.resize(std::min(text.rfind(':'), text.size()));
    text = (text.empty() ? "0.0.0.0" : text) + ":" + std::to_string(port);
    if (text.size() >= size) return -1;
    copy_text(endpoint, size, text.c_str());
    return 0;
}

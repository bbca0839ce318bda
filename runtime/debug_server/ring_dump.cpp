#include "runtime/debug_server/debug_server.h"
#include "runtime/debug_server/exports.h"

std::string debug_server_dump_rings() {
    static const struct {
        const char* key;
        void (*add)(DebugReply& reply, const char* key, int count);
        int most;
    } RINGS[] = {{"wtrace_all", add_latest_plain_stores, 262144}, {"wtrace", add_latest_stores, 65536},
                 {"frame_history", add_latest_frames, 3600},      {"thread_trace", add_latest_thread_events, 65536},
                 {"fn_entry", add_latest_functions, 65536},       {"device_events", add_latest_device_events, 65536}};
    DebugReply reply;
    reply.begin_plain();
    for (const auto& ring : RINGS) ring.add(reply, ring.key, ring.most);
    const std::string& text = reply.finish();
    return text.substr(1, text.rfind('}') - 1);
}

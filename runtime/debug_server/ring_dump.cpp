#include "runtime/debug_server/debug_server.h"
#include "runtime/debug_server/exports.h"

std::string debug_server_dump_rings() {
    static const struct {
        const char *key, *short_key;
        int most;
        void (*add)(DebugReply& reply, const char* key, int count); // null if nothing of this kind is recorded
    } RINGS[] = {{"wtrace_all", "wtrace_all", 262144, add_latest_plain_stores},
                 {"wtrace", "wtrace", 65536, add_latest_stores},
                 {"frame_history", "frames", 3600, add_latest_frames},
                 {"sio_pc_trace", "sio_pc", 65536, nullptr},
                 {"thread_trace", "thread", 65536, add_latest_thread_events},
                 {"restore_trace", "restore", 65536, nullptr},
                 {"fn_entry", "fn_entry", 65536, add_latest_functions},
                 {"dirty_block", "dirty_block", 262144, nullptr},
                 {"device_events", "device_events", 65536, add_latest_device_events}};
    DebugReply reply;
    reply.begin_plain();
    reply.object("caps");
    for (const auto& ring : RINGS) reply.number(ring.short_key, ring.most);
    reply.close();
    for (const auto& ring : RINGS) ring.add ? ring.add(reply, ring.key, ring.most) : void(reply.array(ring.key).close());
    const std::string& text = reply.finish();
    return text.substr(1, text.rfind('}') - 1);
}

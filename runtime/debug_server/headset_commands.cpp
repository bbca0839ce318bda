// Debug commands for head-mounted displays: the session, and what the player looks at and holds.
#include "runtime/debug_server/commands.h"
#include "runtime/mods/controllers.h"
#include "runtime/openxr/openxr.h"

static void tell_session(const DebugRequest&, DebugReply& reply) {
    OpenXrStats s;
    psx_openxr_stats(&s);
    reply.number("compiled", s.compiled).number("enabled", s.enabled).number("running", s.running);
    reply.number("tracking", s.tracking).number("frame_open", s.frame_open);
    reply.number("submitted", i64(s.submitted)).number("empty", i64(s.empty));
    reply.number("failures", i64(s.failures)).number("session_generation", i64(s.session_generation));
    reply.number("submitted_session_generation", i64(s.submitted_session_generation));
    reply.number("surface_uploads", i64(s.surfaces)).number("surface_failures", i64(s.surface_failures));
    reply.text("stage", "").text("runtime", "").text("last_failure", s.error);
    reply.zeros({"initialized",
                 "state",
                 "result",
                 "last_failure_result",
                 "view_flags",
                 "waits",
                 "predicted_time",
                 "ipd_m",
                 "origin_up_dot",
                 "origin_inversion_streak",
                 "origin_ambiguous",
                 "units_per_meter",
                 "gl_version",
                 "min_gl_version",
                 "max_gl_version",
                 "swapchain_format",
                 "submitted_layer",
                 "quad_submitted",
                 "submitted_source",
                 "native_submitted",
                 "submitted_native_frame",
                 "quad_distance_m",
                 "quad_width_m",
                 "quad_height_m",
                 "losses",
                 "submitted_surfaces"});
}

static void control_session(const DebugRequest& request, DebugReply& reply) {
    if (request.flag("recenter") == 1) psx_openxr_recenter();
    if (const int on = request.flag("enable"); on >= 0 && !psx_openxr_enable(on))
        return reply.fail("OpenXR enable refused (not compiled or rendering)");
    tell_session(request, reply);
}

static void add_pose(DebugReply& reply, const char* position_key, const char* orientation_key, const XrPose& pose) {
    reply.array(position_key);
    for (const float part : pose.position) reply.real(nullptr, part, 9);
    reply.close().array(orientation_key);
    for (const float part : pose.orientation) reply.real(nullptr, part, 9);
    reply.close();
}

// Reports only zeros, because there is never a session.
static void tell_views(const DebugRequest&, DebugReply& reply) {
    reply.zeros({"predicted_time", "submitted_pair_id", "submitted_guest_cycle", "submitted_predicted_time"});
    reply.array("eyes");
    for (int eye = 0; eye < 2; eye++) {
        reply.object().number("eye", eye);
        add_pose(reply, "position_m", "orientation_xyzw", {});
        reply.numbers("fov_lrud", 0, 0, 0, 0).numbers("rotation_q12", 0, 0, 0, 0, 0, 0, 0, 0, 0);
        reply.numbers("translation", 0, 0, 0).numbers("projection_q16", 0, 0, 0, 0).close();
    }
}

static void tell_hands(const DebugRequest&, DebugReply& reply) {
    OpenXrHands h;
    h.size = sizeof h;
    if (!psx_openxr_hands(&h)) return reply.fail("hand snapshot unavailable");
    reply.number("sequence", i64(h.sequence)).number("synthetic", h.synthetic).number("focused", h.focused);
    reply.number("origin_valid", h.origin_valid).number("predicted_time", i64(h.predicted_time));
    reply.number("age_ms", h.age_ms);
    add_pose(reply, "origin_position_m", "origin_orientation_xyzw", h.origin);
    reply.array("pose");
    for (const auto& hand : h.hands) {
        reply.object().number("active", hand.active).number("flags", hand.flags);
        add_pose(reply, "position_m", "orientation_xyzw", hand.pose);
        reply.close();
    }
}

static void tell_controllers(const DebugRequest&, DebugReply& reply) {
    OpenXrInput in;
    psx_openxr_input_snapshot(&in);
    const auto pair = [&](const char* key, const float(&values)[2]) {
        reply.array(key).real(nullptr, values[0], 6).real(nullptr, values[1], 6).close();
    };
    reply.number("sequence", i64(in.sequence)).number("synthetic", in.synthetic);
    reply.number("focused", in.focused).numbers("active", in.active[0], in.active[1]).array("stick");
    for (const auto& stick : in.stick) pair(nullptr, stick);
    reply.close();
    pair("trigger", in.trigger);
    pair("squeeze", in.squeeze);
    reply.numbers("trigger_active", in.trigger_active[0], in.trigger_active[1]);
    reply.numbers("squeeze_active", in.squeeze_active[0], in.squeeze_active[1]);
    reply.numbers("buttons", in.buttons[0], in.buttons[1]);
    reply.numbers("buttons_active", in.buttons_active[0], in.buttons_active[1]);
    reply.number("p1_source", mod_controller_source_present(0));
}

static const DebugCommand s_commands[] = {{"openxr_stats", tell_session},
                                          {"openxr_control", control_session},
                                          {"openxr_views", tell_views},
                                          {"openxr_hands", tell_hands},
                                          {"openxr_input", tell_controllers}};
const DebugFamily HEADSET_COMMANDS = s_commands;

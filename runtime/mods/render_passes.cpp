// Render passes, as plugins ask for them.
#include "runtime/include/plugin_api.h"

#include "runtime/core/cycle_windows.h"
#include "runtime/interpreter/interpreter.h"
#include "runtime/mods/mod_runtime_local.h"
#include "runtime/mods/mod_video.h"
#include "runtime/mods/options.h"
#include "runtime/render/features.h"
#include "runtime/render_pass/frame_trace.h"
#include "runtime/render_pass/phases.h"
#include "runtime/render_pass/stereo.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>

static bool s_blends; // frames are blended because there can be no passes

// --- Start-up ---

static u32 rate_of(const char* text) {
    const bool is_number = *text && text[strspn(text, "0123456789")] == 0;
    return is_number ? u32(strtoul(text, nullptr, 10)) : 0;
}

int psx_mod_activate_render_pass_rate(const char* package, const char* feature, const char* option, u32 flip_shown) {
    char rate[16] = "";
    if (!package || !feature || !option) return 0;
    if (!psx_mod_option_value(package, feature, option, rate, sizeof rate)) *rate = 0;
    s_blends = false;
    return psx_mod_set_frame_interpolation_source(1) && psx_mod_set_render_pass_flip(flip_shown) &&
           psx_mod_set_frame_interpolation_blend(BLEND_HOLD) && psx_mod_set_frame_interpolation(rate_of(rate));
}

int psx_mod_set_render_pass_flip(u32 flip_shown) {
    if (flip_shown > 1) return 0;
    render_pass_set_flip_shown(flip_shown != 0);
    return 1;
}

// --- Pictures ---

int psx_mod_render_pass_status() { return transaction_status(PASS_PICTURE); }
int psx_mod_render_local_view_status() { return transaction_status(PASS_LOCAL_VIEW); }
int psx_mod_render_stereo_status() { return render_stereo_status(); }

i32 psx_mod_render_local_view(CPUState* cpu, const RenderPassRequest* request, RenderPassCallback draw, void* user) {
    const PSXTovelV4::PluginScope scope = PSXTovelV4::mods().scope;
    const i32 good = render_local_view(cpu, request, draw, user);
    PSXTovelV4::mods().scope = scope;
    return good;
}
int psx_mod_local_view_scope() { return render_local_view_runs(); }
int psx_mod_set_render_pass_netplay(i32 on) {
    render_pass_allow_netplay(on != 0);
    return 1;
}

u32 psx_mod_render_pass_plan(u32 period, u32 offset, u32* phases, u32 capacity) {
    return render_pass_choose_phases(period, offset, phases, capacity);
}

i32 psx_mod_render_pass(CPUState* cpu, const RenderPassRequest* request, RenderPassCallback draw, void* user) {
    // If another plugin's callback ends the pass with a jump, the scope still has to be restored.
    const PSXTovelV4::PluginScope scope = PSXTovelV4::mods().scope;
    const i32 good = render_transaction(cpu, request, draw, user);
    PSXTovelV4::mods().scope = scope;
    return good;
}

u32 psx_mod_render_pass_frame(CPUState* cpu, const RenderPassFrameRequest* request, RenderPassCallback draw, void* user) {
    // If no pictures can be drawn in between, blending the frames is better than nothing.
    const int status = psx_mod_render_pass_status();
    const bool blends = status == PASS_REFUSED || status == PASS_DISABLED;
    if (blends != s_blends) psx_mod_set_frame_interpolation_blend(blends ? BLEND_ADAPTIVE : BLEND_HOLD);
    s_blends = blends;
    if (!cpu || !request || !draw || request->size < sizeof *request || !request->w || !request->h) return 0;
    u32 phases[MOST_PHASES], good = 0;
    const u32 count = psx_mod_render_pass_plan(request->period, request->offset, phases, MOST_PHASES);
    for (u32 i = 0; i < count; i++) {
        const RenderPassRequest pass = {sizeof pass, phases[i], request->x, request->y, request->w, request->h};
        good += u32(psx_mod_render_pass(cpu, &pass, draw, user));
    }
    return good;
}

// --- Two eyes ---

i32 psx_mod_render_stereo(CPUState* cpu, const RenderStereoRequest* request, RenderEyeCallback draw, void* user) {
    const PSXTovelV4::PluginScope scope = PSXTovelV4::mods().scope;
    const i32 good = render_stereo_pair(cpu, request, draw, user);
    PSXTovelV4::mods().scope = scope;
    return good;
}

i32 psx_mod_render_capture_rgba_pair(CPUState* cpu, const RenderPassRequest* request, RenderPassCallback draw, void* left_user,
                                     void* right_user, void* to, u32 to_bytes) {
    const PSXTovelV4::PluginScope scope = PSXTovelV4::mods().scope;
    const i32 good = render_stereo_capture(cpu, request, draw, left_user, right_user, to, to_bytes);
    PSXTovelV4::mods().scope = scope;
    return good;
}

int psx_mod_set_stereo_presentation(u32 on) {
    if (on) g_mods_want_opengl = true;
    return render_stereo_set_presentation(on);
}
double psx_mod_stereo_set_budget_ms(double ms) { return render_stereo_set_budget_ms(ms); }
void psx_mod_stereo_reset_budget() { render_stereo_reset_budget(); }

// --- Within a pass ---

template <typename T, size_t N> static bool all_within(const T (&values)[N], T most) {
    return std::all_of(values, values + N, [=](T value) { return value >= -most && value <= most; }); // false for NaN
}

static bool is_pose(const GteRenderPose& p) {
    const bool flags = p.size >= sizeof p && p.projective <= 1 && p.use_matrix <= 1 && p.h_reference <= 0xFFFF;
    const bool lens = !p.projective || (p.focal_x > 0 && p.focal_y > 0);
    const bool matrix = !p.use_matrix || (all_within(p.matrix, 1.001) && all_within(p.translation, 65536.0));
    return flags && lens && matrix && all_within(p.rotation, 4096) && all_within(p.view.view_offset, 65536);
}

int psx_mod_render_view(const GteRenderPose* pose) {
    if (!g_psx_render_pass_active || !pose || !is_pose(*pose)) return 0;
    gte_render_pose_set(pose);
    return 1;
}

int psx_mod_render_view_offset(i32 x, i32 y, i32 z) {
    if (!g_psx_render_pass_active) return 0;
    const GteRenderView view = {{x, y, z}};
    gte_render_view_set(&view);
    return 1;
}

int psx_mod_run_guest_span(CPUState* cpu, u32 start, u32 end) {
    constexpr u64 LONGEST = 1000000; // in cycles
    if (!g_psx_render_pass_active || !cpu) return 0;
    const bool good = dirty_ram_run_span(cpu, start, end, LONGEST);
    render_pass_count_span(good);
    return good;
}

int psx_mod_frame_trace_note(const char* text) { return psx_frame_trace_note(text); }
int psx_mod_frame_trace_stage_begin(u32 stage) { return psx_frame_trace_stage_begin(stage); }
int psx_mod_frame_trace_stage_end(u32 stage) { return psx_frame_trace_stage_end(stage); }

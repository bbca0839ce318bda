// Runs effect chains over the picture in the window, always in this order: glow, the player's own chain, and one of two chains
// that smooth edges.
#include "runtime/present/gl_effects_local.h"

#include "common/log.h"
#include "platform/clock.h"
#include "platform/environment.h"
#include "runtime/include/plugin_pictures.h"

#include <cmath>
#include <cstring>
#include <iterator>
#include <mutex>
#include <string>

enum { SLOT_BLOOM, SLOT_USER, SLOT_FXAA, SLOT_FXAA_HQ, SLOTS };
constexpr const char* PRESETS[SLOTS] = {"bloom", nullptr, "fxaa", "fxaa_hq"};

// A pass's objects on the graphics card.
struct PassObjects {
    GLuint program;
    GLint rcp, size, org, uv_rect, time, proj;
    std::vector<GLint> inputs, uniforms;
    GlTarget result, picture_down, history;
};

namespace {

struct Slot {
    PfxChain chain;
    bool loaded, failed;
    u64 start; // when u_time was 0, or 0 if the chain hasn't run yet
    std::vector<PassObjects> passes;
};

} // namespace

static Slot s_slots[SLOTS];

static struct {
    float bloom, bloom_threshold = 0.55f;
    int aa;
    std::string user_path, user_status;
    bool user_path_is_fixed; // true if the environment has set the path, which then can't be changed
} s_wanted;
static struct { u64 bloom, aa, reused; } s_counts;

// --- Values that plugins set while a chain runs ---

static std::vector<PfxUniform> s_live;
static std::mutex s_live_lock;

void psx_host_set_post_uniform(const char* name, float x, float y, float z, float w) {
    constexpr size_t LONGEST = 31, MOST = 16;
    const float values[] = {x, y, z, w};
    const bool finite = std::all_of(std::begin(values), std::end(values), [](float v) { return std::isfinite(v); });
    if (!name || !*name || strlen(name) > LONGEST || !finite) return;
    std::lock_guard guard(s_live_lock);
    auto live = std::find_if(s_live.begin(), s_live.end(), [=](const PfxUniform& u) { return u.name == name; });
    if (live == s_live.end()) {
        if (s_live.size() == MOST) return;
        live = s_live.insert(live, {name, 4, {}});
    }
    std::copy_n(values, 4, live->values);
}

static void set_uniform(GLint location, const PfxUniform& u) {
    if (location < 0) return;
    const float* v = u.values;
    std::lock_guard guard(s_live_lock);
    for (const PfxUniform& live : s_live)
        if (live.name == u.name) v = live.values;
    switch (u.count) {
    case 1: return p_glUniform1f(location, v[0]);
    case 2: return p_glUniform2f(location, v[0], v[1]);
    case 3: return p_glUniform3f(location, v[0], v[1], v[2]);
    default: return p_glUniform4f(location, v[0], v[1], v[2], v[3]);
    }
}

// --- Which chains run ---

static bool is_wanted(int slot, bool real = true) {
    switch (slot) {
    case SLOT_BLOOM: return s_wanted.bloom > 0;
    case SLOT_USER: return !s_wanted.user_path.empty();
    case SLOT_FXAA: return real && s_wanted.aa == POST_AA_FXAA;
    default: return real && s_wanted.aa == POST_AA_FXAA_HQ;
    }
}

static bool any_wanted() {
    for (int i = 0; i < SLOTS; i++)
        if (is_wanted(i)) return true;
    return false;
}

static void free_objects(Slot& slot) {
    for (PassObjects& p : slot.passes) {
        if (p.program) p_glDeleteProgram(p.program);
        for (GlTarget* target : {&p.result, &p.picture_down, &p.history}) free_target(*target);
    }
    slot.passes.clear();
    slot.start = 0;
}

static bool load(int index) {
    Slot& slot = s_slots[index];
    if (slot.loaded || slot.failed) return slot.loaded && !slot.failed;
    std::string error;
    const bool is_users = index == SLOT_USER;
    slot.loaded = is_users ? pfx_chain_load_file(s_wanted.user_path, slot.chain, error)
                           : pfx_chain_builtin(PRESETS[index], slot.chain, error);
    slot.failed = !slot.loaded;
    const char* name = is_users ? s_wanted.user_path.c_str() : "built-in";
    if (slot.failed) log_info("post effect '%s' not loaded: %s", name, error.c_str());
    if (is_users) {
        const size_t passes = slot.chain.passes.size();
        s_wanted.user_status = slot.failed ? "not loaded: " + error : "parsed: " + std::to_string(passes) + " passes";
        if (slot.loaded) log_info("post shader '%s' (%zu passes%s)", name, passes, slot.chain.uses_mask ? ", mask" : "");
    }
    return slot.loaded;
}

// Tells the renderer what it has to record besides colors for the chains that are on.
static void update_needs() {
    bool mask = false, depth = false;
    for (int i = 0; i < SLOTS; i++) {
        if (!is_wanted(i) || !load(i)) continue;
        mask |= s_slots[i].chain.uses_mask;
        depth |= s_slots[i].chain.uses_depth;
    }
    gl_mark_glow(mask);
    effect_maps_set_depth_wanted(depth);
    gl_present_redraw();
}

// --- Settings ---

void gl_renderer_set_bloom(float strength) {
    gl_enter("set_bloom");
    s_wanted.bloom = strength > 0 ? std::min(strength, 2.0f) : 0;
    update_needs();
}

void gl_renderer_set_bloom_threshold(float lightness) {
    gl_enter("set_bloom");
    if (lightness > 0) s_wanted.bloom_threshold = lightness;
    gl_present_redraw();
}

void gl_renderer_set_post_aa(int mode) {
    gl_enter("post_aa");
    s_wanted.aa = mode == POST_AA_FXAA || mode == POST_AA_FXAA_HQ ? mode : POST_AA_OFF;
    update_needs();
}

void gl_renderer_set_post_shader(const char* path) {
    gl_enter("post_shader");
    const bool is_fixed = env_is_set("PSX_POST_SHADER");
    Slot& slot = s_slots[SLOT_USER];
    if (!s_wanted.user_path_is_fixed) {
        free_objects(slot);
        slot = {};
        s_wanted.user_path = is_fixed ? env_text("PSX_POST_SHADER") : path ? path : "";
        s_wanted.user_path_is_fixed = is_fixed;
    }
    update_needs();
}

bool gl_renderer_post_shader_loaded() {
    gl_enter("post_shader");
    return s_slots[SLOT_USER].loaded && !s_slots[SLOT_USER].failed;
}

PostEffects gl_renderer_post_effects() {
    gl_enter("post_effects");
    std::lock_guard guard(s_live_lock);
    return {s_wanted.bloom,  s_wanted.bloom_threshold, s_wanted.aa,          s_counts.bloom, s_counts.aa,
            s_counts.reused, s_wanted.user_path,       s_wanted.user_status, s_live};
}

// --- Programs ---

static bool build(PassObjects& p, const PfxPass& pass) {
    p.program = build_program(PRESENT_VERTEX, pfx_pass_program(pass).c_str());
    if (!p.program) return false;
    const auto find = [&](const std::string& name) { return p_glGetUniformLocation(p.program, name.c_str()); };
    p.rcp = find("u_rcp");
    p.size = find("u_size");
    p.org = find("u_org");
    p.uv_rect = find("u_uv_rect");
    p.time = find("u_time");
    p.proj = find("u_proj");
    for (const PfxInput& input : pass.inputs) p.inputs.push_back(find(input.sampler));
    for (const PfxUniform& u : pass.uniforms) p.uniforms.push_back(find(u.name));
    return true;
}

static void turn_off_failed(int index, const PfxPass& pass, const char* why) {
    Slot& slot = s_slots[index];
    slot.failed = true;
    log_info("post effect '%s' pass '%s' %s; effect off", slot.chain.name.c_str(), pass.name.c_str(), why);
    if (index == SLOT_USER) s_wanted.user_status = "pass '" + pass.name + "' " + why;
}

// --- Running ---

// One run of a chain over a picture.
struct Run {
    Slot& slot;
    const WindowRect& where; // place of the picture in the window
    bool real;
    float seconds;
    GLuint picture; // copy of the window's picture, or 0 if there is none yet
};
static GlTarget s_picture;
static GteLens s_lens = GTE_DEFAULT_LENS;

void postfx_note_lens(const GteLens& lens) { s_lens = lens; }

static GLuint input_texture(Run& run, const PassObjects& p, int source) {
    switch (source) {
    case PfxInput::PICTURE:
        if (!run.picture) {
            fit_target(s_picture, run.where.w, run.where.h, GL_RGBA8, GL_LINEAR);
            copy_window(run.where, s_picture);
            run.picture = s_picture.tex;
        }
        return run.picture;
    case PfxInput::PICTURE_DOWN: return p.picture_down.tex;
    case PfxInput::HISTORY: return p.history.tex;
    case PfxInput::MASK: return effect_mask_texture();
    case PfxInput::DEPTH: return effect_depth_texture();
    default: return run.slot.passes[source].result.tex;
    }
}

static void clear_target(const GlTarget& t) {
    p_glBindFramebuffer(GL_FRAMEBUFFER, t.fbo);
    p_glClearColor(0, 0, 0, 0);
    p_glClear(GL_COLOR_BUFFER_BIT);
}

// Prepares the textures that a pass needs. Returns false if the card doesn't support textures that large.
static bool prepare_textures(const Run& run, PassObjects& p, const PfxPass& pass, int w, int h) {
    const GLenum format = pass.is_float ? GL_RGBA16F : GL_RGBA8, filter = pass.nearest ? GL_NEAREST : GL_LINEAR;
    const auto fit = [&](GlTarget& target, GLenum as, GLenum how) {
        if (fit_target(target, w, h, as, how) && target.fbo) clear_target(target);
        return target.fbo != 0;
    };
    if (&pass != &run.slot.chain.passes.back() && !fit(p.result, format, filter)) return false;
    if (pass.reads(PfxInput::HISTORY) && !fit(p.history, format, filter)) return false;
    if (!pass.reads(PfxInput::PICTURE_DOWN)) return true;
    if (!fit(p.picture_down, GL_RGBA8, GL_LINEAR)) return false;
    copy_window(run.where, p.picture_down);
    return true;
}

static void keep_history(const Run& run, PassObjects& p, bool is_last) {
    if (is_last) return copy_window(run.where, p.history);
    p_glBindFramebuffer(GL_READ_FRAMEBUFFER, p.result.fbo);
    p_glBindFramebuffer(GL_DRAW_FRAMEBUFFER, p.history.fbo);
    p_glBlitFramebuffer(0, 0, p.result.w, p.result.h, 0, 0, p.history.w, p.history.h, GL_COLOR_BUFFER_BIT, GL_NEAREST);
}

static void set_uniforms(const Run& run, const PassObjects& p, const PfxPass& pass, const WindowRect& to) {
    p_glUniform2f(p.rcp, 1 / float(to.w), 1 / float(to.h));
    p_glUniform2f(p.size, float(to.w), float(to.h));
    p_glUniform2i(p.org, to.x, to.y);
    p_glUniform4f(p.uv_rect, 0, 1, 1, 0); // textures copied from the window have their lowest row first
    p_glUniform1f(p.time, run.seconds);
    // u_proj describes the camera: the height that the picture covers at a distance of 1; the projection's center, as a share
    // of the picture from the lower left; and the aspect.
    const float aspect = float(run.where.w) / float(run.where.h);
    p_glUniform4f(p.proj, 240 / s_lens.plane, (s_lens.x - 160) / (240 * aspect) + 0.5f,
                  s_lens.y > 0 ? 1 - s_lens.y / 240 : 0.5f, aspect);
    for (size_t i = 0; i < pass.uniforms.size(); i++) set_uniform(p.uniforms[i], pass.uniforms[i]);
}

static bool run_pass(Run& run, PassObjects& p, const PfxPass& pass) {
    const bool is_last = &pass == &run.slot.chain.passes.back();
    const int w = std::max(1, int(float(run.where.w) * pass.scale)), h = std::max(1, int(float(run.where.h) * pass.scale));
    if (!run.real && !pass.reruns && p.result.w == w && p.result.h == h) {
        s_counts.reused++;
        return true;
    }
    if (!prepare_textures(run, p, pass, w, h)) return false;
    GLuint textures[4];
    for (size_t i = 0; i < pass.inputs.size(); i++) textures[i] = input_texture(run, p, pass.inputs[i].source);

    const WindowRect to = is_last ? run.where : WindowRect{0, 0, w, h};
    if (is_last)
        bind_window();
    else
        p_glBindFramebuffer(GL_FRAMEBUFFER, p.result.fbo);
    p_glViewport(to.x, to.y, to.w, to.h);
    p_glUseProgram(p.program);
    for (size_t i = 0; i < pass.inputs.size(); i++) {
        p_glActiveTexture(GL_TEXTURE0 + GLenum(i));
        p_glBindTexture(GL_TEXTURE_2D, textures[i]);
        p_glUniform1i(p.inputs[i], GLint(i));
    }
    p_glActiveTexture(GL_TEXTURE0);
    set_uniforms(run, p, pass, to);
    if (pass.screened) {
        p_glEnable(GL_BLEND);
        p_glBlendFuncSeparate(GL_ONE, GL_ONE_MINUS_SRC_COLOR, GL_ZERO, GL_ONE);
    }
    draw_whole_viewport();
    p_glDisable(GL_BLEND);
    if (run.real && pass.reads(PfxInput::HISTORY)) keep_history(run, p, is_last);
    return true;
}

static void run_chain(int index, bool real, const WindowRect& where) {
    Slot& slot = s_slots[index];
    if (!slot.start) slot.start = monotonic_ns();
    slot.passes.resize(slot.chain.passes.size());
    Run run = {slot, where, real, float(double(monotonic_ns() - slot.start) / 1e9), 0};
    for (size_t i = 0; i < slot.passes.size(); i++) {
        const PfxPass& pass = slot.chain.passes[i];
        if (!slot.passes[i].program && !build(slot.passes[i], pass)) return turn_off_failed(index, pass, "did not compile");
        if (!run_pass(run, slot.passes[i], pass)) return turn_off_failed(index, pass, "needs too large a picture");
    }
    if (index == SLOT_BLOOM) s_counts.bloom++;
    if (index >= SLOT_FXAA) s_counts.aa++;
}

void postfx_present(bool real, const WindowRect& fit) {
    constexpr int SMALLEST = 8;
    const WindowSize size = window_size();
    const int x = std::max(fit.x, 0), y = std::max(fit.y, 0);
    const WindowRect where = {x, y, std::min(fit.x + fit.w, size.w) - x, std::min(fit.y + fit.h, size.h) - y};
    if (any_wanted() && where.w >= SMALLEST && where.h >= SMALLEST) {
        gl_reset_state();
        begin_effect_maps(where);
        for (int i = 0; i < SLOTS; i++) {
            if (!is_wanted(i, real) || !load(i)) continue;
            PfxChain& chain = s_slots[i].chain;
            if ((chain.uses_mask && !effect_mask_texture()) || (chain.uses_depth && !effect_depth_texture())) continue;
            if (i == SLOT_BLOOM) {
                pfx_chain_set_uniform(chain, "u_strength", 1, &s_wanted.bloom);
                pfx_chain_set_uniform(chain, "u_thr", 1, &s_wanted.bloom_threshold);
            }
            run_chain(i, real, where);
        }
    }
    postfx_forget_source();
}

void postfx_end() {
    for (Slot& slot : s_slots) {
        free_objects(slot);
        slot.failed = false;
    }
    free_target(s_picture);
    free_effect_maps();
}

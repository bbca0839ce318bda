/* The part of plugin_api.h for plugins that draw: pictures between two of the game's, other views of it, textures of their
 * own. Valid C.
 *
 * A plugin hooks the guest function that draws a frame. Once that is done, it has the function run again for each picture
 * that the display will show before the next frame, with the camera or the objects moved on:
 *
 *     psx_mod_render_pass_frame(cpu, &request, draw, user);
 *
 * `draw` runs guest code on `cpu`, and nothing that it does lasts. 0: refused. */
#ifndef RUNTIME_PLUGIN_PICTURES_H
#define RUNTIME_PLUGIN_PICTURES_H

#include "runtime/include/cpu_state.h"

#ifdef __cplusplus
extern "C" {
#endif

/* --- Start-up: a plugin asks for such pictures, as many a second as its option says; "display" or none: all it can show.
 * `flip_shown`: 1 when the function draws into the display buffer that is shown next, 0 for the one that is shown --- */
int psx_mod_activate_render_pass_rate(const char* package, const char* feature, const char* option, u32 flip_shown);
int psx_mod_set_render_pass_flip(u32 flip_shown);

/* --- For each of the guest's frames --- */
typedef struct RenderPassRequest {
    u32 size;       /* of this record */
    u32 phase;      /* of the picture between two frames: 1 to 65535 */
    u16 x, y, w, h; /* VRAM that the pass draws to */
} RenderPassRequest;
typedef struct RenderPassFrameRequest {
    u32 size;       /* of this record */
    u32 period;     /* guest frames until the next picture of the guest: 1 to 8 */
    u32 offset;     /* and until this one is shown: 0 to 8 */
    u16 x, y, w, h; /* VRAM that is drawn to */
} RenderPassFrameRequest;
/* Runs guest code on cpu; 0: what it drew is of no use. */
typedef i32 (*RenderPassCallback)(CPUState* cpu, void* user, u32 phase);
/* Returns how many pictures there are now. */
u32 psx_mod_render_pass_frame(CPUState* cpu, const RenderPassFrameRequest* request, RenderPassCallback draw, void* user);
/* The same step by step: which phases are worth a picture, and one picture. */
u32 psx_mod_render_pass_plan(u32 period, u32 offset, u32* phases, u32 capacity);
i32 psx_mod_render_pass(CPUState* cpu, const RenderPassRequest* request, RenderPassCallback draw, void* user);

/* One player's own view of a game that is shared over the net. No session layer brings such views yet: refused. */
i32 psx_mod_render_local_view(CPUState* cpu, const RenderPassRequest* request, RenderPassCallback draw, void* user);
int psx_mod_local_view_scope(void); /* 1 while `draw` of such a view runs */
/* Passes run while a game is played over the net, too. */
int psx_mod_set_render_pass_netplay(i32 on);

/* --- The picture for two eyes, side by side: `draw` runs for each. It moves the camera by half their distance --- */
typedef struct RenderStereoRequest {
    u32 size;       /* of this record */
    u32 period;     /* vertical blanks for a pair: 1 to 8 */
    u16 x, y, w, h; /* VRAM that the passes draw to */
} RenderStereoRequest;
/* Runs guest code on cpu for one eye, 0 being the left one; 0: what it drew is of no use. */
typedef i32 (*RenderEyeCallback)(CPUState* cpu, void* user, u32 eye);
i32 psx_mod_render_stereo(CPUState* cpu, const RenderStereoRequest* request, RenderEyeCallback draw, void* user);
int psx_mod_set_stereo_presentation(u32 on); /* until then pairs are drawn, but not shown */
/* Both pictures go to memory instead, the left one above the right one, in RGBA: w * h * 8 bytes. */
i32 psx_mod_render_capture_rgba_pair(CPUState* cpu, const RenderPassRequest* request, RenderPassCallback draw, void* left_user,
                                     void* right_user, void* to, u32 to_bytes);
/* Pairs that take longer are left out. 0: what the period allows. */
double psx_mod_stereo_set_budget_ms(double ms);
void psx_mod_stereo_reset_budget(void);

/* --- While `draw` runs: the camera moves, and everything that the guest projects is seen from elsewhere --- */
typedef struct GteRenderView {
    i32 view_offset[3]; /* guest units */
} GteRenderView;
typedef struct __attribute__((aligned(8))) GteRenderPose {
    u32 size;        /* of this record; 0: no rotation */
    i32 rotation[9]; /* row by row, 4096 is 1; after the guest's own transformation */
    GteRenderView view;
    u32 projective;                           /* the fields below count */
    u32 h_reference;                          /* focal lengths belong to this projection distance */
    i32 focal_x, focal_y, center_x, center_y; /* 16.16 pixels */
    u32 use_matrix;                           /* instead of `rotation` */
    double matrix[9], translation[3];
} GteRenderPose;
int psx_mod_render_view(const GteRenderPose* pose);  /* one that can't be a pose is refused */
int psx_mod_render_view_offset(i32 x, i32 y, i32 z); /* alone, in guest units */
void psx_mod_set_render_projective(int on);          /* passes are drawn in the plugin's own projection */
/* Runs the guest's instructions from `start` until it comes to `end`. */
int psx_mod_run_guest_span(CPUState* cpu, u32 start, u32 end);

/* --- To see where a pass's time goes: entries in its record (runtime/render_pass/frame_trace.h, which names the stages).
 * 0: there is none --- */
int psx_mod_frame_trace_note(const char* text);
int psx_mod_frame_trace_stage_begin(u32 stage);
int psx_mod_frame_trace_stage_end(u32 stage);

/* --- Why a pass can't run now --- */
enum RenderPassStatus {
    PASS_READY,
    PASS_IMPOSSIBLE, /* with this renderer and its settings */
    PASS_REFUSED,    /* the same, by choice */
    PASS_DISABLED,   /* for this session: too many went wrong */
    PASS_OTHER_TIME, /* the guest is being rewound, or runs again what it did before */
    PASS_HURRY,      /* fast-forward */
    PASS_BUSY
};
int psx_mod_render_pass_status(void);
int psx_mod_render_local_view_status(void);
int psx_mod_render_stereo_status(void);

/* --- Headsets; not while a render pass runs --- */
typedef struct XrPose {
    float position[3];    /* metres */
    float orientation[4]; /* x, y, z, w */
} XrPose;
typedef struct OpenXrSurface { /* a picture of one's own before an eye */
    u32 size;                  /* of this record */
    u32 eye, width, height;
    u32 follows_head;
    XrPose pose;
    float width_m, height_m;
    const u8* rgba;
} OpenXrSurface;
typedef struct OpenXrInput { /* controllers: left, then right */
    u32 size;                /* of this record */
    u64 sequence;
    u32 synthetic, focused, active[2];
    float stick[2][2], trigger[2], squeeze[2];
    u32 trigger_active[2], squeeze_active[2];
    u32 buttons[2], buttons_active[2];
} OpenXrInput;
typedef struct OpenXrHands {
    u32 size;     /* of this record */
    i32 tracking; /* -1: nothing is tracked */
    u64 sequence, predicted_time;
    u32 synthetic, focused, origin_valid, age_ms;
    XrPose origin;
    struct {
        u32 active, flags;
        XrPose pose;
    } hands[2];
} OpenXrHands;
int psx_mod_openxr_enable(int on); /* 0: there can't be a session */
int psx_mod_openxr_surface(const OpenXrSurface* surface);
int psx_mod_openxr_input(OpenXrInput* out);
int psx_mod_openxr_hands(OpenXrHands* out);
u64 psx_mod_openxr_recenter(void); /* where the player looks now is ahead; returns the hands' sequence */
/* The latest pair of eye pictures as the headset's next frame: begin, ask where each eye is, end. Or the game's usual
 * picture on a wall before the player. */
int psx_mod_openxr_begin(u32 width, u32 height);
int psx_mod_openxr_view(u32 eye, GteRenderPose* pose);
int psx_mod_openxr_quad(float distance, float width, float height);
int psx_mod_openxr_end(int submit);
int psx_mod_openxr_native_surface(float units, float width, float distance);

/* --- Textures through the game's own drawing lists: a bank is a picture of up to a texture page's four times four, and a
 * shaded textured triangle in memory from here names it in the two bytes that the console ignores (the top ones of the
 * second and third colour). Only OpenGL can show them --- */
int psx_mod_texture_banks_supported(void); /* by the renderer, as it is set now */
/* Banks 1 to 65535, up to 1024 by 512 pixels as VRAM has them. A bank never changes; the same again is fine. */
int psx_mod_define_texture_bank(u32 bank, u32 width, u32 height, const u16* pixels);
void psx_mod_set_texture_bank_batching(int on); /* half-transparent ones needn't be drawn one by one */
/* Defines what is missing; null removes. */
void psx_mod_set_texture_bank_resolver(void (*resolver)(u32 bank));
/* Guest memory for such triangles, at most 16 times. Behind the nine words there may be places with a fraction: 0x48545031,
 * three perspective weights (above 0, up to 1), and x and y of each corner, all floats. */
u32 psx_mod_alloc_texture_packet_memory(u32 size, u32 alignment);

#ifdef __cplusplus
}
#endif

#endif

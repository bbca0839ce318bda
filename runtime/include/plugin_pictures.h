/* The part of plugin_api.h for plugins that draw: pictures between two of the game's frames, other views of the game, and
 * their own textures. Valid C.
 *
 * A plugin hooks the guest function that draws a frame. Once that has returned, the plugin runs it again for each picture
 * that the display will show before the next frame, with the camera or the objects moved on:
 *
 *     psx_mod_render_pass_frame(cpu, &request, draw, user);
 *
 * `draw` runs guest code on `cpu`. Everything that it changes is restored afterwards. 0: refused. */
#ifndef RUNTIME_PLUGIN_PICTURES_H
#define RUNTIME_PLUGIN_PICTURES_H

#include "runtime/include/cpu_state.h"

#ifdef __cplusplus
extern "C" {
#endif

/* --- Start-up: requests such pictures. The option holds their number per second; "display" or no value: as many as the
 * display shows. `flip_shown`: 0 if the pictures are shown once the game displays the buffer that `draw` drew into, 1 if they
 * are shown once it displays its other buffer --- */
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
    u32 period;     /* guest frames until the guest's next picture: 1 to 8 */
    u32 offset;     /* guest frames until this one is shown: 0 to 8 */
    u16 x, y, w, h; /* VRAM that is drawn to */
} RenderPassFrameRequest;
/* Runs guest code on cpu. Returns 0 if the result is to be discarded. */
typedef i32 (*RenderPassCallback)(CPUState* cpu, void* user, u32 phase);
/* Returns the number of pictures that were drawn. */
u32 psx_mod_render_pass_frame(CPUState* cpu, const RenderPassFrameRequest* request, RenderPassCallback draw, void* user);
/* The same in single steps: choosing the phases that get a picture, and drawing one. */
u32 psx_mod_render_pass_plan(u32 period, u32 offset, u32* phases, u32 capacity);
i32 psx_mod_render_pass(CPUState* cpu, const RenderPassRequest* request, RenderPassCallback draw, void* user);

/* One player's own view of a game that is played over the net. It replaces the game's picture in that part of VRAM until the
 * game draws there again. Only with OpenGL. `phase` is ignored. */
i32 psx_mod_render_local_view(CPUState* cpu, const RenderPassRequest* request, RenderPassCallback draw, void* user);
int psx_mod_local_view_scope(void); /* 1 while `draw` of such a view runs */
/* Allows passes while playing over the net. */
int psx_mod_set_render_pass_netplay(i32 on);

/* --- Stereo pairs, side by side: `draw` runs once for each eye, and moves the camera by half the distance of the eyes --- */
typedef struct RenderStereoRequest {
    u32 size;       /* of this record */
    u32 period;     /* vertical blanks for a pair: 1 to 8 */
    u16 x, y, w, h; /* VRAM that the passes draw to */
} RenderStereoRequest;
/* Runs guest code on cpu for one eye, 0 being the left one. Returns 0 if the result is to be discarded. */
typedef i32 (*RenderEyeCallback)(CPUState* cpu, void* user, u32 eye);
i32 psx_mod_render_stereo(CPUState* cpu, const RenderStereoRequest* request, RenderEyeCallback draw, void* user);
int psx_mod_set_stereo_presentation(u32 on); /* while this is off, pairs are drawn but not shown */
/* Draws both pictures to memory instead, in RGBA, the left one above the right one: w * h * 8 bytes. */
i32 psx_mod_render_capture_rgba_pair(CPUState* cpu, const RenderPassRequest* request, RenderPassCallback draw, void* left_user,
                                     void* right_user, void* to, u32 to_bytes);
/* Sets how long a pair may take; slower ones are skipped. 0: as long as the period allows. */
double psx_mod_stereo_set_budget_ms(double ms);
void psx_mod_stereo_reset_budget(void);

/* --- While `draw` runs: moves the camera for everything that the guest projects --- */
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
int psx_mod_render_view(const GteRenderPose* pose);  /* 0: invalid, or no pass is running */
int psx_mod_render_view_offset(i32 x, i32 y, i32 z); /* an offset alone, in guest units */
void psx_mod_set_render_projective(int on);          /* passes are drawn in the plugin's own projection */
/* Runs guest code from `start` until it reaches `end`. */
int psx_mod_run_guest_span(CPUState* cpu, u32 start, u32 end);

/* --- Profiling a pass: adds entries to its record (runtime/render_pass/frame_trace.h, which names the stages). 0: there is no
 * record --- */
int psx_mod_frame_trace_note(const char* text);
int psx_mod_frame_trace_stage_begin(u32 stage);
int psx_mod_frame_trace_stage_end(u32 stage);

/* --- Why a pass can't run now --- */
enum RenderPassStatus {
    PASS_READY,
    PASS_IMPOSSIBLE, /* with this renderer and its settings */
    PASS_REFUSED,    /* another feature is in use that passes can't be combined with, or a test has turned them off */
    PASS_DISABLED,   /* for this session: too many went wrong */
    PASS_WRONG_MODE, /* the guest is being rewound, or repeats frames that it has run before */
    PASS_FAST_FORWARD,
    PASS_BUSY
};
int psx_mod_render_pass_status(void);
int psx_mod_render_local_view_status(void);
int psx_mod_render_stereo_status(void);

/* --- Headsets; not while a render pass runs --- */
typedef struct XrPose {
    float position[3];    /* meters */
    float orientation[4]; /* x, y, z, w */
} XrPose;
typedef struct OpenXrSurface { /* the plugin's own picture in front of an eye */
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
u64 psx_mod_openxr_recenter(void); /* makes the player's current direction straight ahead; returns the hands' sequence */
/* Shows the latest stereo pair as the headset's next frame: begin, get each eye's view, end. The last function shows the
 * game's normal picture on a wall in front of the player instead. */
int psx_mod_openxr_begin(u32 width, u32 height);
int psx_mod_openxr_view(u32 eye, GteRenderPose* pose);
int psx_mod_openxr_quad(float distance, float width, float height);
int psx_mod_openxr_end(int submit);
int psx_mod_openxr_native_surface(float units, float width, float distance);

/* --- Textures for the game's own drawing lists. A bank is one picture. A shaded textured triangle, in memory allocated here,
 * names its bank in the two bytes that the console ignores: the top bytes of its second and third color. OpenGL only --- */
int psx_mod_texture_banks_supported(void); /* by the current renderer and its settings */
/* Banks 1 to 65535, of up to 1024 by 512 pixels in VRAM's format. A bank can't be changed; defining the same again is fine. */
int psx_mod_define_texture_bank(u32 bank, u32 width, u32 height, const u16* pixels);
void psx_mod_set_texture_bank_batching(int on); /* allows semi-transparent triangles with a bank to be drawn in batches */
/* Sets a callback that defines missing banks; null removes it. */
void psx_mod_set_texture_bank_resolver(void (*resolver)(u32 bank));
/* Allocates guest memory for triangles that name a bank; can be called 16 times. A triangle's nine words may be followed by
 * precise positions: 0x48545031, three perspective weights (above 0, up to 1), and x and y of each corner, all floats. */
u32 psx_mod_alloc_texture_packet_memory(u32 size, u32 alignment);

/* --- Effects on the finished picture (OpenGL) --- */
/* Changes a uniform in all effect chains that have one of this name, at any time and on any thread. Up to 16 names. */
void psx_host_set_post_uniform(const char* name, float x, float y, float z, float w);

#ifdef __cplusplus
}
#endif

#endif

/* The part of plugin_api.h for plugins that draw. They can add pictures between two of the game's frames, show other views
 * of the game, and supply textures of their own. Valid C.
 *
 * To add pictures, a plugin replaces the guest function that draws a frame (psx_mod_register_function_override). It first runs
 * that function itself, and then once more for each picture that the display will show before the next frame, with the camera or
 * the objects moved on:
 *
 *     func_override_call_original(cpu);
 *     psx_mod_render_pass_frame(cpu, &request, draw, user); // `draw` also calls func_override_call_original
 *
 * Everything that `draw` changes is restored afterwards. To move the camera and the objects, see plugin_motion.h.
 *
 * All of this needs OpenGL. The program uses it if a plugin, while activated, calls psx_mod_activate_render_pass_rate,
 * psx_mod_set_stereo_presentation or psx_mod_alloc_texture_packet_memory. */
#ifndef RUNTIME_PLUGIN_PICTURES_H
#define RUNTIME_PLUGIN_PICTURES_H

#include "runtime/include/cpu_state.h"

#ifdef __cplusplus
extern "C" {
#endif

/* --- Start-up --- */
/* Requests pictures between the game's frames. The option holds their number per second. If it is "display" or has no
 * value, there are as many as the display shows. Pass 0 as `flip_shown` if the pictures are to be shown once the game
 * displays the buffer that `draw` drew into, and 1 if they are to be shown once it displays its other buffer. Returns 0
 * if the request is invalid. */
int psx_mod_activate_render_pass_rate(const char* package, const char* feature, const char* option, u32 flip_shown);
int psx_mod_set_render_pass_flip(u32 flip_shown);

/* --- For each of the guest's frames --- */
typedef struct RenderPassRequest {
    u32 size;       /* sizeof(RenderPassRequest) */
    u32 phase;      /* position of the picture between two frames: 1 to 65535 */
    u16 x, y, w, h; /* part of VRAM that the pass draws to */
} RenderPassRequest;
typedef struct RenderPassFrameRequest {
    u32 size;       /* sizeof(RenderPassFrameRequest) */
    u32 period;     /* guest frames from one picture of the guest to the next: 1 to 8 */
    u32 offset;     /* guest frames until the picture of this request is shown: 0 to 8 */
    u16 x, y, w, h; /* part of VRAM that the passes draw to */
} RenderPassFrameRequest;
/* Runs guest code on `cpu`. Returns 0 if the result has to be discarded. */
typedef i32 (*RenderPassCallback)(CPUState* cpu, void* user, u32 phase);
/* Draws all pictures that the display will show before the next frame. Returns the number of pictures that were drawn. */
u32 psx_mod_render_pass_frame(CPUState* cpu, const RenderPassFrameRequest* request, RenderPassCallback draw, void* user);
/* These functions do the work of psx_mod_render_pass_frame in single steps. The first one chooses the phases that get a
 * picture, and returns their number. The second one draws the picture for one phase. */
u32 psx_mod_render_pass_plan(u32 period, u32 offset, u32* phases, u32 capacity);
i32 psx_mod_render_pass(CPUState* cpu, const RenderPassRequest* request, RenderPassCallback draw, void* user);

/* Draws one player's own view of a game that is played over the net. The view replaces the game's picture in that part of
 * VRAM until the game draws there again. Requires OpenGL. `phase` is ignored. */
i32 psx_mod_render_local_view(CPUState* cpu, const RenderPassRequest* request, RenderPassCallback draw, void* user);
int psx_mod_local_view_scope(void); /* returns 1 while a local view is being drawn */
/* Allows or forbids render passes during netplay. They are forbidden by default. */
int psx_mod_set_render_pass_netplay(i32 on);

/* --- Stereo pairs, side by side: `draw` runs once for each eye, and moves the camera by half the distance of the eyes --- */
typedef struct RenderStereoRequest {
    u32 size;       /* sizeof(RenderStereoRequest) */
    u32 period;     /* vertical blanks from one pair to the next: 1 to 8 */
    u16 x, y, w, h; /* part of VRAM that the passes draw to */
} RenderStereoRequest;
/* Runs guest code on `cpu` for one eye: 0 is the left eye, 1 the right eye. Returns 0 if the result has to be discarded. */
typedef i32 (*RenderEyeCallback)(CPUState* cpu, void* user, u32 eye);
i32 psx_mod_render_stereo(CPUState* cpu, const RenderStereoRequest* request, RenderEyeCallback draw, void* user);
/* Sets whether the window shows stereo pairs. While this is off, pairs are drawn but not shown. */
int psx_mod_set_stereo_presentation(u32 on);
/* Draws both pictures into memory instead of the window. `to` receives w * h * 8 bytes of RGBA, with the left
 * picture above the right one. */
i32 psx_mod_render_capture_rgba_pair(CPUState* cpu, const RenderPassRequest* request, RenderPassCallback draw, void* left_user,
                                     void* right_user, void* to, u32 to_bytes);
/* Sets how long drawing a pair may take. If pairs take longer on average, most of them are skipped. With 0, and with 1000 ms or
 * more, the limit follows from the period. Returns the new value, which is 0 then. */
double psx_mod_stereo_set_budget_ms(double ms);
void psx_mod_stereo_reset_budget(void);

/* --- While `draw` runs: moves the camera for everything that the guest projects --- */
typedef struct GteRenderView {
    i32 view_offset[3]; /* in guest units */
} GteRenderView;
typedef struct __attribute__((aligned(8))) GteRenderPose {
    u32 size;        /* sizeof(GteRenderPose) */
    i32 rotation[9]; /* row by row, with 4096 as 1; applied after the guest's own transformation */
    GteRenderView view;
    u32 projective;                           /* 1 if the fields below are used */
    u32 h_reference;                          /* projection distance that the focal lengths are meant for */
    i32 focal_x, focal_y, center_x, center_y; /* in pixels, as 16.16 fixed point */
    u32 use_matrix;                           /* 1 if `matrix` and `translation` replace `rotation` */
    double matrix[9], translation[3];
} GteRenderPose;
int psx_mod_render_view(const GteRenderPose* pose);  /* returns 0 if the pose is invalid or no pass is running */
int psx_mod_render_view_offset(i32 x, i32 y, i32 z); /* moves the camera without turning it, in guest units */
void psx_mod_set_render_projective(int on);          /* sets whether passes use the plugin's own projection */
/* Runs guest code from `start` until it reaches `end`. Returns 0 if it leaves the span in another way or takes too long. */
int psx_mod_run_guest_span(CPUState* cpu, u32 start, u32 end);

/* --- Profiling a pass --- */
/* These functions add entries to the record of the current pass (runtime/render_pass/frame_trace.h, which names the
 * stages). They return 0 if there is no record. */
int psx_mod_frame_trace_note(const char* text);
int psx_mod_frame_trace_stage_begin(u32 stage);
int psx_mod_frame_trace_stage_end(u32 stage);

/* --- Why a pass can't run now --- */
enum RenderPassStatus {
    PASS_READY,
    PASS_IMPOSSIBLE, /* the renderer or its settings can't draw passes */
    /* Passes can't be combined with another feature that is in use, or a test has turned them off. */
    PASS_REFUSED,
    PASS_DISABLED, /* too many passes of this session have failed */
    /* The guest is being rewound or repeats earlier frames, or this kind of pass needs netplay, or isn't allowed in it. */
    PASS_WRONG_MODE,
    PASS_FAST_FORWARD,
    PASS_BUSY
};
int psx_mod_render_pass_status(void);
int psx_mod_render_local_view_status(void);
int psx_mod_render_stereo_status(void);

/* --- Headsets; not while a render pass runs --- */
typedef struct XrPose {
    float position[3];    /* in meters */
    float orientation[4]; /* x, y, z, w */
} XrPose;
typedef struct OpenXrSurface { /* a picture that the plugin shows in front of an eye */
    u32 size;                  /* sizeof(OpenXrSurface) */
    u32 eye, width, height;
    u32 follows_head;
    XrPose pose;
    float width_m, height_m;
    const u8* rgba;
} OpenXrSurface;
typedef struct OpenXrInput { /* state of the controllers, the left one first */
    u32 size;                /* sizeof(OpenXrInput) */
    u64 sequence;
    u32 synthetic, focused, active[2];
    float stick[2][2], trigger[2], squeeze[2];
    u32 trigger_active[2], squeeze_active[2];
    u32 buttons[2], buttons_active[2];
} OpenXrInput;
typedef struct OpenXrHands {
    u32 size;     /* sizeof(OpenXrHands) */
    i32 tracking; /* -1 if nothing is tracked */
    u64 sequence, predicted_time;
    u32 synthetic, focused, origin_valid, age_ms;
    XrPose origin;
    struct {
        u32 active, flags;
        XrPose pose;
    } hands[2];
} OpenXrHands;
int psx_mod_openxr_enable(int on); /* returns 0 if a session with the headset isn't possible */
int psx_mod_openxr_surface(const OpenXrSurface* surface);
int psx_mod_openxr_input(OpenXrInput* out);
int psx_mod_openxr_hands(OpenXrHands* out);
/* Makes the direction that the player is facing the new straight ahead. Returns the hands' sequence number. */
u64 psx_mod_openxr_recenter(void);
/* Shows the latest stereo pair as the headset's next frame: begin the frame, get the view of each eye, and end the
 * frame. The last function shows the game's normal picture on a wall in front of the player instead. All of them return
 * 0 if there is no session. */
int psx_mod_openxr_begin(u32 width, u32 height);
int psx_mod_openxr_view(u32 eye, GteRenderPose* pose);
int psx_mod_openxr_quad(float distance, float width, float height);
int psx_mod_openxr_end(int submit);
int psx_mod_openxr_native_surface(float units, float width, float distance);

/* --- Textures for the game's own drawing lists --- */
/* A bank is one picture. A shaded textured triangle names its bank in the two bytes that the console ignores: the top byte of
 * the second color has the lower half of the bank's number, and that of the third color has the upper half. The triangle must
 * be in memory that was allocated here. Requires OpenGL. */
int psx_mod_texture_banks_supported(void); /* returns 1 if the renderer and its settings support banks */
/* Defines a bank from 1 to 65535, with up to 1024 by 512 pixels in VRAM's format. A bank can't be changed later, but
 * defining it again with the same pixels is allowed. Returns 0 on failure. */
int psx_mod_define_texture_bank(u32 bank, u32 width, u32 height, const u16* pixels);
/* Allows semi-transparent triangles that name a bank to be drawn in batches. */
void psx_mod_set_texture_bank_batching(int on);
/* Sets a callback that defines banks when they are first needed. Null removes it. */
void psx_mod_set_texture_bank_resolver(void (*resolver)(u32 bank));
/* Allocates guest memory for triangles that name a bank, and returns its address or 0. Can be called up to 16 times.
 *
 * A triangle's nine words may be followed by precise positions: the word 0x48545031, three perspective weights (above 0, up
 * to 1), and the x and y of each corner. All numbers are floats. */
u32 psx_mod_alloc_texture_packet_memory(u32 size, u32 alignment);

/* --- Effects on the finished picture (OpenGL) --- */
/* Changes a uniform in all effect chains that have one of this name. Can be called at any time and from any
 * thread, for up to 16 names. */
void psx_host_set_post_uniform(const char* name, float x, float y, float z, float w);

#ifdef __cplusplus
}
#endif

#endif

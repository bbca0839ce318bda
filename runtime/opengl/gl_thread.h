// The commands that the emulation thread records for the render thread, and how that thread executes them.
#pragma once

#include "common/types.h"
#include "runtime/opengl/gl_local.h"
#include "runtime/render/wide_rules.h"

#include <atomic>

enum RthOp { // types of records. Presenting has one of its own, RTH_PRESENT = 31
    RTH_FILL = 7,
    RTH_COPY,
    RTH_SHAPE,
    RTH_VRAM_WRITE = 18,
    RTH_TRANSFER,
    RTH_TEXTURE_NOTE,
    RTH_WIDE_CONFIGURE = 23,
    RTH_WIDE_VIEW,
    RTH_WIDE_TARGET,
    RTH_WIDE_NO_TARGET,
    RTH_WIDE_CLEAR,
    RTH_WIDE_CLEAR_MARGINS,
    RTH_PROJECTED_TRIANGLE,
    RTH_WIDE_RULES = 33,
    RTH_PEEK,
    RTH_SCALE = 36,
    RTH_FRAME,
    RTH_WIDE_FEEDBACK = 42,
};

// Whether operations have to be recorded now; if not, this thread has the context.
bool gl_records();

// Takes the context while something is read, and then lets the render thread continue. After several reads in a frame the
// context stays here until the frame ends, because both threads wait for each other every time.
class ContextToRead {
public:
    explicit ContextToRead(const char* reason);
    ~ContextToRead();

private:
    bool returns_;
};

void gl_replay(int op, const void* payload);
void gl_replay_request(int op, const void* payload); // for commands that don't come from the chip

struct ReplayedPresents {
    std::atomic<u64> all, stale; // stale: skipped
};
extern ReplayedPresents g_presents;

// What a frame costs the render thread (gl_frame_cost.cpp).
void frame_cost_begin(); // with its first record
void frame_cost_end();
void frame_cost_spoil(); // discards the frame: the thread had to release the context meanwhile
void frame_cost_pause(); // for work that isn't part of the guest's frame
void frame_cost_resume();
struct FrameCostAverages {
    double cpu_s, gpu_s;
};
extern FrameCostAverages g_frame_cost_averages; // of the last frames, on the render thread
bool frame_cost_wanted();

// --- Inspecting records ---

extern WideRules g_recorded_rules; // as the render thread has them

const GpuShape* gl_recorded_shape(int op, const void* payload); // null: it has none

struct RecordedTriangle {
    float x[3], y[3], depth[3]; // depth 0: not known
    u32 look[6];                // its texture or color, regardless of its position
};
bool gl_recorded_triangle(int op, const void* payload, RecordedTriangle* out); // false: it isn't one
// The same for commands that don't come from the chip.
const GpuShape* gl_requested_shape(int op, const void* payload);
bool gl_requested_triangle(int op, const void* payload, RecordedTriangle* out);
VramRect gl_recorded_write(int op, const void* payload); // of fills, copies and uploads
int gl_recorded_base(int op, const void* payload);       // of operations on one wide picture
// Replays a triangle with its corners elsewhere.
void gl_replay_moved(int op, const void* payload, const float x[3], const float y[3]);
void gl_draw_moved(const GpuShape& triangle, const float x[3], const float y[3]);

// --- Frame generation (runtime/frame_generation) ---

struct FrameGenerator {                                          // called on the render thread, except for the last two
    void (*capture)(int op, const void* payload, u32 bytes);     // before a record is executed
    bool (*present)(const void* payload, u32 bytes, bool stale); // true: it shows the picture itself, now or later
    u64 (*tick)(u64 now_ns);                                     // returns when it is due again, or 0
    void (*release)();                                           // the emulation thread draws from now on
    void (*boundary)();                                          // on the emulation thread, with each frame
    void (*end)();                                               // on the emulation thread, before the renderer ends
};
extern const FrameGenerator* g_frame_generator; // null: none. Only changed while the emulation thread has the context
extern const GpuFrameGeneration GL_FRAME_GENERATION;

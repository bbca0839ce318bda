// The commands that the emulation thread records for the render thread, and how that thread executes them.
#pragma once

#include "common/types.h"
#include "runtime/opengl/gl_local.h"
#include "runtime/render/wide_rules.h"

#include <atomic>

// Types of records. Presenting defines its own type, RTH_PRESENT = 31.
enum RthOp {
    RTH_FILL = 7,
    RTH_COPY,
    RTH_SHAPE,
    RTH_TRANSFER = 19,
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

// Returns whether operations have to be recorded now. If not, the calling thread has the context.
bool gl_records();

// Takes the context for a short read, and then lets the render thread continue. After several reads in a frame, the emulation
// thread keeps the context until the frame ends, because each change makes both threads wait for each other.
class ContextToRead {
public:
    explicit ContextToRead(const char* reason);
    ~ContextToRead();

private:
    bool returns_;
};

void gl_replay(int op, const void* payload);
// Executes a command that doesn't come from the graphics chip.
void gl_replay_request(int op, const void* payload);

struct ReplayedPresents {
    std::atomic<u64> all, stale; // `stale` counts the presents that were skipped
};
extern ReplayedPresents g_presents;

// Measures what a frame costs the render thread (gl_frame_cost.cpp).
void frame_cost_begin(); // call with the frame's first record
void frame_cost_end();
// Discards the measurement of this frame, because the render thread had to release the context.
void frame_cost_spoil();
void frame_cost_pause(); // call before work that isn't part of the guest's frame
void frame_cost_resume();
struct FrameCostAverages {
    double cpu_s, gpu_s;
};
extern FrameCostAverages g_frame_cost_averages; // averages of the last frames, for the render thread
bool frame_cost_wanted();

// --- Inspecting records ---

// The rules for wide pictures that apply to the records that are being executed.
extern WideRules g_recorded_rules;

const GpuShape* gl_recorded_shape(int op, const void* payload); // returns null if the record has no shape

struct RecordedTriangle {
    float x[3], y[3], depth[3]; // `depth` is 0 where it is unknown
    u32 look[6];                // identifies the triangle's texture or color, wherever the triangle is
};
// Returns false if the record isn't a triangle.
bool gl_recorded_triangle(int op, const void* payload, RecordedTriangle* out);
// Like gl_recorded_shape() and gl_recorded_triangle(), but for commands that don't come from the graphics chip.
const GpuShape* gl_requested_shape(int op, const void* payload);
bool gl_requested_triangle(int op, const void* payload, RecordedTriangle* out);
// Returns the area that a fill, copy or upload writes to.
VramRect gl_recorded_write(int op, const void* payload);
// Returns the display buffer whose wide picture an operation selects or clears, otherwise 0.
int gl_recorded_base(int op, const void* payload);
// Executes the record of a triangle with its corners at other positions.
void gl_replay_moved(int op, const void* payload, const float x[3], const float y[3]);
void gl_draw_moved(const GpuShape& triangle, const float x[3], const float y[3]);

// --- Frame generation (runtime/frame_generation) ---

// A frame generator's functions. They are called on the render thread, except for the last two. The emulation thread may also
// call release().
struct FrameGenerator {
    void (*capture)(int op, const void* payload, u32 bytes); // called before a record is executed
    // Returns true if the generator shows the picture itself, now or later.
    bool (*present)(const void* payload, u32 bytes, bool stale);
    u64 (*tick)(u64 now_ns); // returns the time at which it has to be called again, or 0
    void (*release)();       // called when the emulation thread takes over drawing
    void (*boundary)();      // called on the emulation thread with each frame
    void (*end)();           // called on the emulation thread before the renderer ends
};
// The active frame generator, or null. Only changed while the emulation thread has the context.
extern const FrameGenerator* g_frame_generator;
extern const GpuFrameGeneration GL_FRAME_GENERATION;

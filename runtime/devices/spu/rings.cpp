// The buffers for CD audio on its way into the chip, and for mixed sound on its way out. A full buffer loses its oldest frames.
#include "runtime/devices/spu/spu_local.h"

#include "runtime/core/cycles.h"
#include "runtime/diagnostics/audio_trace.h"

SpuCdRing g_spu_cd;
static FrameRing<16384> s_out;

static void clear_cd_audio() {
    g_spu_cd.ring.clear();
    g_spu_cd.ring.dropped = g_spu_cd.pushed = g_spu_cd.missed = 0;
}

void spu_rings_reset() {
    clear_cd_audio();
    s_out.clear();
    s_out.dropped = 0;
}

void spu_cd_audio_reset() {
    spu_catch_up(); // mixes the CD audio that is due by now
    clear_cd_audio();
}

void spu_cd_audio_push(const i16* frames, int count) {
    if (!frames || count <= 0) return;
    spu_catch_up();
    g_spu_cd.ring.push(frames, count);
    g_spu_cd.pushed += count;
    audio_trace_pcm(AUDIO_TAP_CD, frames, count);
    audio_trace_event(AUDIO_EVENT_CD_PUSH, static_cast<i32>(psx_get_cycle_count()), g_spu_cd.ring.count);
}

void spu_output_push(const i16* frames, int count) { s_out.push(frames, count); }
void spu_output_flush() { s_out.clear(); }
int spu_output_available() { return static_cast<int>(s_out.count); }
int spu_output_pop(i16* frames, int max) { return max > 0 ? static_cast<int>(s_out.pop(frames, max)) : 0; }
int spu_output_drop(int count) {
    if (count > 0) s_out.skip(count);
    return spu_output_available();
}
u64 spu_output_overflow_drops() { return s_out.dropped; }

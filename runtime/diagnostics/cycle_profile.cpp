#include "runtime/diagnostics/cycle_profile.h"

#include "platform/environment.h"
#include "platform/files.h"
#include "runtime/core/code_tables.h"
#include "runtime/core/cycles.h"
#include "runtime/core/dispatch.h"
#include "runtime/core/events.h"
#include "runtime/core/interrupts.h"

#include <cstdio>
#include <cstdlib>

static Ring<CycleSample> s_samples;
static u32 s_period;

Ring<CycleSample>& guest_cycle_profile() { return s_samples; }
u32 guest_cycle_profile_period() { return s_period; }

static void take_sample(const CPUState* ctx, u32 pc, u32 periods) {
    // The interpreter takes over from translated code before each deadline, so `interpreted` may be set even where there is
    // translated code.
    const bool interpreted = g_guest_place.interpreted && !program_code_covers(pc, SAME_SEGMENT);
    const u32 native = interpreted ? 0 : loaded_function(g_guest_place.function);
    s_samples.push({psx_cycle_count, (u32)interrupts_vblank_count(), pc, g_guest_place.function, ctx->gpr[31], native, periods,
                    interpreted, psx_get_in_exception() != 0});
}

u32 guest_cycle_profile_install() {
    if (s_samples.armed()) return s_period;
    const int period = env_number("PSX_GCP_PERIOD", 0, 0);
    if (!s_samples.arm(CYCLE_SAMPLES)) return 0;
    s_period = period ? u32(period) : 4096;
    psx_sample_guest(s_period, take_sample);
    return s_period;
}

bool guest_cycle_profile_write_csv(const char* path, u64 first_frame, u64 last_frame, u64* count, u64* weight_sum) {
    PrintedReport file;
    u64 lines = 0, weight = 0;
    fputs("seq,cycle,frame,weight,phase,flags,block,fn,ra,native,disp\n", file);
    for (u64 n = s_samples.oldest(); n < s_samples.total(); n++) {
        const CycleSample& s = *s_samples.get(n);
        if (s.frame < first_frame || s.frame > last_frame) continue;
        fprintf(file, "%llu,%llu,%u,%u,%u,%u,%08X,%08X,%08X,%08X,%08X\n", (unsigned long long)n, (unsigned long long)s.cycle,
                s.frame, s.weight, s.phase, s.flags, s.block, s.fn, s.ra, s.native, s.fn);
        lines++;
        weight += s.weight;
    }
    if (!file.write(path)) return false;
    if (count) *count = lines;
    if (weight_sum) *weight_sum = weight;
    return true;
}

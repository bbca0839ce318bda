// Prints reports on the run, which tests compare.
#include "common/sha256.h"
#include "common/text.h"
#include "runtime/core/cycles.h"
#include "runtime/devices/spu/spu.h"
#include "runtime/gpu/gpu.h"
#include "runtime/gpu/precise.h"
#include "runtime/interpreter/lockstep.h"
#include "runtime/memory/memory.h"
#include "runtime/precision/precision.h"
#include "runtime/state/self_check.h"
#include "tools/run_exe/run_exe.h"

#include <cstdlib>

static void report_precision() {
    PGXPStats stats;
    pgxp_get_stats(&stats);
    u64 textured, in_perspective;
    gpu_texture_correction_stats(&textured, &in_perspective, nullptr, nullptr, nullptr);
    const auto percent = [](u64 part, u64 all) { return all ? 100.0 * double(part) / double(all) : 0; };
    const u64 triangles = stats.tri_precise + stats.tri_mixed + stats.tri_native;
    fprintf(g_output, "precise: %.1f%% of %llu triangles, %.1f%% in part; %.1f%% of %llu textured ones in perspective\n",
            percent(stats.tri_precise, triangles), (unsigned long long)triangles, percent(stats.tri_mixed, triangles),
            percent(in_perspective, textured), (unsigned long long)textured);
}

static void report_machine(const CPUState* cpu) {
    PsxSha256Ctx digest;
    psx_sha256_init(&digest);
    auto add = [&](const void* data, size_t size) { psx_sha256_update(&digest, data, size); };
    add(cpu->gpr, sizeof cpu->gpr);
    add(&cpu->hi, 8);
    add(cpu->cop0, sizeof cpu->cop0 + sizeof cpu->gte_data + sizeof cpu->gte_ctrl);
    add(memory_get_ram_ptr(), memory_get_ram_bytes());
    add(memory_get_scratchpad_ptr(), SCRATCHPAD_BYTES);
    add(gpu_get_vram(), gpu_get_vram_bytes());
    // Without this, the digest would depend on how far the host has mixed the sound.
    spu_catch_up();
    add(spu_get_ram_ptr(), spu_get_ram_bytes());
    u8 hash[32];
    psx_sha256_final(&digest, hash);
    fprintf(g_output, "cycles=%llu digest=%s\n", (unsigned long long)psx_get_cycle_count(), hex_text(hash).c_str());
}

static int report_self_check() {
    const SelfCheckResult& result = psx_selfcheck_result();
    fprintf(g_output, "self-check: %llu frames, %llu different", (unsigned long long)result.frames,
            (unsigned long long)result.differing);
    if (result.differing)
        fprintf(g_output, "; first frame %llu in %s, byte 0x%X", (unsigned long long)result.first_frame, result.section,
                result.offset);
    fprintf(g_output, "\n");
    return result.differing != 0;
}

static int report_lockstep() {
    char difference[2048];
    ls_get_diverge_json(difference, sizeof difference);
    fprintf(g_output, "lockstep: %s\n", difference);
    return ls_difference().found();
}

int report_run(const Start& start, int exit_code) {
    if (g_options.report && start.title.runtime.geometry_correction) report_precision();
    if (g_options.report) report_machine(start.cpu);
    if (g_options.self_check) return report_self_check();
    return g_options.lockstep && report_lockstep() ? EXIT_FAILURE : exit_code;
}

#include "runtime/devices/spu/spu_shadow.h"

#include "common/log.h"
#include "platform/environment.h"
#include "runtime/devices/spu/shadow_verifier.h"
#include "runtime/devices/spu/spu_local.h"
#include <cmath>
#include <cstdio>

static bool s_requested;
static int s_enabled = -1; // -1 until the next call reads the setting
static ShadowVerifier s_verifier;
static SpuShadowInfo s_info;
static bool s_cd_bypass;
static u64 s_cd_consumed;

void spu_shadow_set_enabled(bool on) {
    s_requested = on;
    s_enabled = -1;
}

bool spu_shadow_enabled() {
    if (s_enabled < 0) {
        const char wish = *env_text("PSX_AUDIO_SHADOW");
        s_enabled = env_is_set("PSX_AUDIO_SHADOW") ? wish && strchr("1oOtTyY", wish) : s_requested;
    }
    return s_enabled > 0;
}

void spu_shadow_reset() {
    shadow_verifier_init(&s_verifier);
    s_cd_bypass = false;
    s_cd_consumed = 0;
    s_info = {};
    s_info.enabled = spu_shadow_enabled();
    s_info.gain = s_verifier.gain;
}

void spu_shadow_get_info(SpuShadowInfo* out) { *out = s_info; }

float spu_shadow_gain() { return s_verifier.gain; }

// Returns whether CD audio is playing. CD audio isn't rendered a second time, so only the console's own mix is used while it
// plays.
static bool cd_plays() {
    const u64 consumed = g_spu_cd.pushed - g_spu_cd.ring.dropped - g_spu_cd.ring.count;
    const bool busy = g_spu_cd.ring.count > 0 || consumed != s_cd_consumed;
    s_cd_consumed = consumed;
    return busy && spu_reg(REG_CONTROL) & CONTROL_CD;
}

static void enter_bypass() {
    shadow_verifier_init(&s_verifier);
    s_info = {};
    s_info.enabled = 1;
    s_info.gain = 1.0f;
    snprintf(s_info.reason, sizeof s_info.reason, "CD/XA input uses the complete canonical mix");
    log_plain_error("[spu_shadow] CD/XA input: canonical mix immediately");
}

void spu_shadow_process(i16* block, const float* fine, int frames) {
    const bool bypass = cd_plays();
    if (bypass && !s_cd_bypass) enter_bypass();
    s_cd_bypass = bypass;
    if (bypass) return;

    const u64 reverts = s_verifier.reverts;
    for (int i = 0; i < 2 * frames; i += 2)
        shadow_verifier_judge(&s_verifier, block[i] / 32768.0f, block[i + 1] / 32768.0f, fine[i] / 32768.0f,
                              fine[i + 1] / 32768.0f);
    s_info.enabled = 1;
    s_info.proven = s_verifier.proven;
    s_info.reverts = s_verifier.reverts;
    s_info.correlation = s_verifier.correlation;
    s_info.level_ratio = s_verifier.level_ratio;
    s_info.gain = s_verifier.gain;
    if (s_verifier.reverts != reverts) {
        memcpy(s_info.reason, s_verifier.reason, sizeof s_info.reason);
        log_plain_error("[spu_shadow] DEGRADED: reverting to canon SPU mix — %s", s_info.reason);
    }
    if (!s_verifier.proven) return;
    for (int i = 0; i < 2 * frames; ++i) block[i] = static_cast<i16>(std::lrintf(std::clamp(fine[i], -32768.0f, 32767.0f)));
}

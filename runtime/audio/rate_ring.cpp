#include "runtime/audio/rate_ring.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <numbers>

static constexpr double FADE_SECONDS = 0.003;

void rab_config_defaults(RabConfig* config) {
    *config = {
        .channels = 2,
        .in_rate = 48000,
        .out_rate = 48000,
        .taps = 32,
        .phases = 32,
        .target_ms = 180,
        .capacity_ms = 280,
        .kp = 0.02,
        .ki = 0,
        .max_adjust = 0.005,
        .filter_ms = 75,
        .slew_pct_per_s = 0.75,
        .deadband_ms = 1,
    };
}

// --- Set-up ---

static double blackman(double x) { // x ranges from -1 to 1
    if (x <= -1 || x >= 1) return 0;
    return 0.42 - 0.5 * std::cos(std::numbers::pi * (x + 1)) + 0.08 * std::cos(2 * std::numbers::pi * (x + 1));
}

static double sinc(double x) { return std::fabs(x) < 1e-9 ? 1 : std::sin(std::numbers::pi * x) / (std::numbers::pi * x); }

static void make_filter(const RabConfig& config, float* filter) {
    const int half = config.taps / 2;
    const double cutoff = 0.92 * std::min(1.0, config.out_rate / config.in_rate);
    for (int phase = 0; phase < config.phases; ++phase) {
        float* row = filter + phase * config.taps;
        double sum = 0;
        for (int tap = 0; tap < config.taps; ++tap) {
            const double x = tap - (half - 1) - static_cast<double>(phase) / config.phases;
            row[tap] = static_cast<float>(blackman(x / half) * cutoff * sinc(cutoff * x));
            sum += row[tap];
        }
        if (sum <= 1e-12) continue;
        for (int tap = 0; tap < config.taps; ++tap) row[tap] = static_cast<float>(row[tap] / sum);
    }
}

static RabError check(const RabConfig& config) {
    if (config.channels != 1 && config.channels != 2) return RAB_CHANNELS;
    if (config.taps < 4 || config.taps % 2 != 0) return RAB_TAPS;
    if (config.phases < 16) return RAB_PHASES;
    if (!(config.in_rate > 0) || !(config.out_rate > 0)) return RAB_RATE;
    return RAB_OK;
}

// Returns the highest fill level that steering allows. The ring gets fuller to make up for a difference between the clocks.
static double fullest_ms(const RabConfig& config) { return config.target_ms * (1 + config.max_adjust / config.kp); }

int rab_init(RabState* state, const RabConfig* config) {
    if (!state || !config) return RAB_NULL;
    if (const RabError error = check(*config)) return error;
    const double ring_ms = std::max(fullest_ms(*config) + 40, config->capacity_ms);
    const u64 ring_frames = static_cast<u64>(ring_ms * config->in_rate / 1000) + config->taps + 2;

    auto* filter = static_cast<float*>(malloc(sizeof(float) * config->phases * config->taps));
    if (!filter) return RAB_NO_FILTER;
    auto* ring = static_cast<float*>(calloc(ring_frames * config->channels, sizeof(float)));
    if (!ring) {
        free(filter);
        return RAB_NO_RING;
    }
    make_filter(*config, filter);
    *state = {};
    state->config = *config;
    state->filter = filter;
    state->ring = ring;
    state->ring_frames = ring_frames;
    state->read_pos = config->taps / 2 - 1;
    state->step = config->in_rate / config->out_rate;
    return RAB_OK;
}

void rab_free(RabState* state) {
    if (!state) return;
    free(state->filter);
    free(state->ring);
    state->filter = state->ring = nullptr;
}

// --- In ---

// Drops input until the fill level is back at its target, and next_frame() smooths the cut. Making room frame by frame would
// leave the ring full, and every uneven batch would cut the sound again.
static void drop_oldest(RabState& s) {
    const double target = s.config.target_ms * s.config.in_rate / 1000;
    const double dropped = static_cast<double>(s.write_pos) - target - s.read_pos;
    s.read_pos += dropped;
    s.stats.overflows += static_cast<u64>(dropped);
    s.cut = true;
}

void rab_push(RabState* state, const i16* samples, int frames) {
    RabState& s = *state;
    const int channels = s.config.channels;
    // The filter also reads frames before the read position, up to half its length. They must not be overwritten.
    const double room = static_cast<double>(s.ring_frames) - s.config.taps / 2;
    u64 slot = s.write_pos % s.ring_frames;
    for (int i = 0; i < frames; ++i) {
        if (static_cast<double>(s.write_pos) - s.read_pos >= room) drop_oldest(s);
        for (int c = 0; c < channels; ++c) s.ring[slot * channels + c] = samples[i * channels + c] / 32768.0f;
        if (++slot == s.ring_frames) slot = 0;
        ++s.write_pos;
    }
    s.stats.pushed += std::max(frames, 0);
}

void rab_pause(RabState* state) { state->paused = true; }

void rab_refill(RabState* state) {
    state->paused = false;
    if (rab_fill_ms(state) < state->config.target_ms / 2) state->primed = false;
}

double rab_fill_ms(const RabState* state) {
    const double frames = static_cast<double>(state->write_pos) - state->read_pos;
    return std::max(0.0, frames) * 1000 / state->config.in_rate;
}

// --- Out ---

// Sets the ratio for the next `frames` frames: the fuller the ring, the faster input is consumed.
static void steer(RabState& s, int frames) {
    const RabConfig& c = s.config;
    const double dt_ms = std::clamp(frames * 1000 / c.out_rate, 0.1, 100.0);
    const double excess_ms = s.stats.fill_ms - c.target_ms;
    const double error = std::fabs(excess_ms) < c.deadband_ms ? 0 : excess_ms / c.target_ms;
    s.err_filtered += dt_ms / (c.filter_ms + dt_ms) * (error - s.err_filtered);

    const double wanted = c.kp * s.err_filtered + s.integral;
    const bool winding_up = (wanted > c.max_adjust && s.err_filtered >= 0) || (wanted < -c.max_adjust && s.err_filtered <= 0);
    if (!winding_up) s.integral = std::clamp(s.integral + c.ki * dt_ms / 1000 * s.err_filtered, -c.max_adjust, c.max_adjust);

    const double reach = c.slew_pct_per_s / 100 * dt_ms / 1000;
    s.adjust += std::clamp(std::clamp(wanted, -c.max_adjust, c.max_adjust) - s.adjust, -reach, reach);
    s.step = c.in_rate / c.out_rate * (1 + s.adjust);
}

// Stores the frame at the read position in `last`, and advances that position. Returns false if there isn't enough input.
static bool next_frame(RabState& s, float fade) {
    const int taps = s.config.taps, channels = s.config.channels;
    const u64 whole = static_cast<u64>(s.read_pos);
    if (!s.primed || whole + taps / 2 >= s.write_pos) return false;
    const int phase =
        std::min(static_cast<int>((s.read_pos - static_cast<double>(whole)) * s.config.phases), s.config.phases - 1);
    const float* row = s.filter + phase * taps;
    u64 slot = (whole + 1 - taps / 2) % s.ring_frames;
    float sums[2] = {};
    for (int tap = 0; tap < taps; ++tap) {
        for (int c = 0; c < channels; ++c) sums[c] += s.ring[slot * channels + c] * row[tap];
        if (++slot == s.ring_frames) slot = 0;
    }
    if (s.cut) {
        std::copy_n(s.last, 2, s.before_cut);
        s.before_gain = 1;
        s.cut = false;
    }
    for (int c = 0; c < channels; ++c) sums[c] += (s.before_cut[c] - sums[c]) * s.before_gain;
    s.before_gain = std::max(0.0f, s.before_gain - fade);
    std::copy_n(sums, 2, s.last);
    s.read_pos += s.step;
    return true;
}

// Drops input if the ring stays too full. That happens after the guest has stalled and caught up. Steering alone would need
// half a minute to correct it, with the sound behind the picture all that time.
static void cut_lasting_delay(RabState& s, int frames) {
    constexpr double PATIENCE_MS = 250; // shorter delays are normal, because batches are uneven
    const double taken_ms = frames * 1000 / s.config.out_rate;
    const bool late = s.primed && rab_fill_ms(&s) - taken_ms > fullest_ms(s.config);
    s.late_ms = late ? s.late_ms + taken_ms : 0;
    if (s.late_ms < PATIENCE_MS) return;
    drop_oldest(s);
    s.late_ms = 0;
}

int rab_pull(RabState* state, i16* out, int frames) {
    RabState& s = *state;
    const int channels = s.config.channels;
    if (!s.paused) cut_lasting_delay(s, frames);
    s.stats.fill_ms = rab_fill_ms(state);
    if (s.stats.fill_ms >= s.config.target_ms) s.primed = true;
    if (!s.paused) steer(s, frames);
    const float fade = static_cast<float>(1 / (s.config.out_rate * FADE_SECONDS));
    for (int i = 0; i < frames; ++i) {
        const bool fed = next_frame(s, fade);
        s.stats.underruns += s.primed && !fed && !s.paused;
        s.gain = fed ? std::min(1.0f, s.gain + fade) : std::max(0.0f, s.gain - fade);
        for (int c = 0; c < channels; ++c)
            out[i * channels + c] = static_cast<i16>(std::lrintf(std::clamp(s.last[c] * s.gain * 32768, -32768.0f, 32767.0f)));
    }
    s.stats.pulled += std::max(frames, 0);
    return frames;
}

void rab_get_stats(const RabState* state, RabStats* out) {
    *out = state->stats;
    out->correction = state->adjust;
}

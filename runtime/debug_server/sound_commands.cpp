// Debug commands for the sound chip, and for the path of its sound to the host.
#include "runtime/audio/audio.h"
#include "runtime/debug_server/commands.h"
#include "runtime/devices/spu/spu.h"
#include "runtime/devices/spu/spu_debug.h"
#include "runtime/diagnostics/audio_trace.h"

#include <vector>

// --- The chip ---

static void tell_status(const DebugRequest&, DebugReply& reply) {
    SpuDebugInfo info;
    SpuGlobalState global;
    spu_debug_info(&info);
    spu_get_global_state(&global);
    reply.hex("ctrl", info.control, 4).hex("active_mask", info.active_voices, 6);
    reply.number("main_l", info.main_left).number("main_r", info.main_right).number("cd_l", info.cd_left);
    reply.number("cd_r", info.cd_right).number("key_on_count", info.key_on_count);
    reply.number("render_frames", i64(info.rendered_frames));
    reply.number("nonzero_frames", i64(info.nonzero_frames)).number("last_peak", info.last_peak);
    reply.number("peak", info.peak).number("cd_frames", info.cd_frames_waiting);
    reply.number("cd_push_frames", i64(info.cd_pushed)).number("cd_overflow_frames", i64(info.cd_overflowed));
    reply.number("cd_underflow_frames", i64(info.cd_underflowed)).hex("pmon", global.pitch_modulation, 6);
    reply.hex("non", global.noise, 6).hex("eon", global.reverb, 6).hex("endx", global.end_flags, 6);
    reply.number("irq_flag", global.irq_flag).hex("irq_addr", global.irq_address, 5);
    reply.number("reverb_on", global.reverb_enabled).hex("reverb_mbase", global.reverb_start, 5);
    reply.hex("reverb_cur", global.reverb_address, 5).hex("capture_pos", global.capture_position, 3);
    reply.hex("noise_lfsr", global.noise_level, 4).hex("sweep_l_mask", global.sweeping_left, 6);
    reply.hex("sweep_r_mask", global.sweeping_right, 6).number("sweep_main", global.sweeping_main);
}

static void add_voice(DebugReply& reply, int number) {
    enum { VOLUME_LEFT, VOLUME_RIGHT, PITCH, START, ADSR_LOW, ADSR_HIGH, LEVEL, REPEAT };
    SpuVoiceState voice;
    spu_get_voice_state(number, &voice);
    reply.object().number("v", number).number("active", voice.active);
    reply.hex("vol_l", voice.regs[VOLUME_LEFT], 4).hex("vol_r", voice.regs[VOLUME_RIGHT], 4);
    reply.hex("pitch", voice.regs[PITCH], 4).hex("start", voice.regs[START] * 8u, 5);
    reply.hex("loop", voice.regs[REPEAT] * 8u, 5).hex("adsr_lo", voice.regs[ADSR_LOW], 4);
    reply.hex("adsr_hi", voice.regs[ADSR_HIGH], 4).hex("cur_addr", voice.address, 5);
    reply.hex("repeat_addr", voice.repeat_address, 5).hex("flags", voice.block_flags, 2);
    reply.number("sample_idx", voice.sample_index).hex("phase", voice.pitch_counter, 4);
    reply.hex("env", voice.envelope, 4).number("env_phase", voice.phase);
    reply.number("vol_cur_l", voice.volume_left).number("vol_cur_r", voice.volume_right).close();
}

static void list_voices(const DebugRequest&, DebugReply& reply) {
    SpuGlobalState global;
    spu_get_global_state(&global);
    reply.hex("ctrl", global.control, 4).hex("main_l", global.main_left, 4);
    reply.hex("main_r", global.main_right, 4).hex("kon", global.key_on, 6).hex("koff", global.key_off, 6);
    reply.hex("pmon", global.pitch_modulation, 6).hex("non", global.noise, 6).hex("eon", global.reverb, 6);
    reply.hex("endx", global.end_flags, 6).hex("active_mask", global.active_voices, 6).array("voices");
    for (int voice = 0; voice < 24; voice++) add_voice(reply, voice);
}

static void read_memory(const DebugRequest& request, DebugReply& reply) {
    u8 bytes[4096];
    const u32 address = u32(request.number("addr", 0));
    const u32 length = spu_ram_peek(address, bytes, u32(request.number("len", 16, 1, sizeof bytes)));
    reply.hex("addr", address, 5).number("len", length).bytes("hex", bytes, length);
}

// --- The chip's events ---

template <size_t COUNT> static const char* name_of(const char* const (&names)[COUNT], size_t kind) {
    return kind < COUNT ? names[kind] : "?";
}

static void list_events(const DebugRequest& request, DebugReply& reply) {
    static const char* const kinds[] = {"?", "KEYON", "KEYOFF", "END_STOP", "END_LOOP", "IRQ"};
    std::vector<SpuEvent> events(size_t(request.number("count", 256, 1, 4096)));
    events.resize(spu_event_get(events.data(), u32(events.size())));
    reply.number("total", i64(spu_event_total())).number("count", i64(events.size())).array("events");
    for (const SpuEvent& e : events) {
        reply.object().number("seq", i64(e.sequence)).number("frame", e.frame);
        reply.text("kind", name_of(kinds, e.kind)).number("v", e.voice).hex("pitch", e.pitch, 4);
        reply.hex("addr", e.value, 5).hex("adsr_lo", e.adsr & 0xFFFF, 4).hex("adsr_hi", e.adsr >> 16, 4);
        reply.hex("vol_l", e.volume_left, 4).hex("vol_r", e.volume_right, 4).close();
    }
}

static void clear_events(const DebugRequest&, DebugReply&) { spu_event_reset(); }

// --- The sound's path to the host ---

static void list_audio_events(const DebugRequest& request, DebugReply& reply) {
    static const char* const kinds[] = {"?",      "REG",     "RENDER", "SKIP",    "UNDERRUN", "MUTE",
                                        "UNMUTE", "CD_PUSH", "DMA",    "XA_ZERO", "SINK_DROP"};
    std::vector<AudioTraceEvent> events(size_t(request.number("count", 256, 1, 8192)));
    events.resize(audio_trace_events_get(events.data(), u32(events.size())));
    reply.number("total", i64(audio_trace_events_total())).number("count", i64(events.size()));
    reply.array("events");
    for (const AudioTraceEvent& e : events) {
        reply.object().number("seq", i64(e.sequence)).number("smp", i64(e.spu_frames));
        reply.number("frame", e.frame).text("kind", name_of(kinds, e.type)).hex("a", u32(e.value), 1);
        reply.hex("b", e.detail, 1).close();
    }
}

static void add_host_output(DebugReply& reply) {
    double fill = 0, target = 0, correction = 0;
    u64 underruns = 0, overflows = 0;
    i32 legacy = 1, rate = SOUND_RATE;
    const int active = psx_audio_out_stats(&fill, &target, &underruns, &overflows, &correction, &legacy, &rate);
    reply.object("out").number("active", active).text("mode", legacy ? "legacy-push" : "bridge-pull");
    reply.number("host_rate", rate).real("fill_ms", fill, 1).real("target_ms", target, 1);
    reply.number("underruns", i64(underruns)).number("overflow_drops", i64(overflows));
    reply.real("correction", correction, 5).close();
}

static void tell_audio(const DebugRequest&, DebugReply& reply) {
    static const char* const taps[] = {"spu_out", "cd_in", "host"};
    AudioTraceStats stats;
    audio_trace_get_stats(&stats);
    reply.array("taps");
    for (int tap = 0; tap < 3; tap++) {
        reply.object().text("name", taps[tap]).number("frames", i64(stats.samples[tap]));
        reply.number("nonzero", i64(stats.nonzero_frames[tap]));
        reply.number("audible", i64(stats.loud_frames[tap])).number("peak", stats.peak[tap]);
        reply.number("rate", audio_trace_tap_rate(tap)).close();
    }
    reply.close().number("pump_calls", i64(stats.pump_calls)).number("pump_skips", i64(stats.pump_skips));
    reply.number("underruns", i64(stats.underruns)).number("queue_hiwater", stats.queue_high_water);
    reply.number("queue_lowater", stats.queue_low_water).number("mutes", i64(stats.mutes));
    reply.number("unmutes", i64(stats.unmutes)).number("events_total", i64(stats.events));
    add_host_output(reply);
    reply.object("spu_out").number("queued", spu_output_available());
    reply.number("drops", i64(spu_output_overflow_drops()));
}

static const DebugCommand s_commands[] = {{"spu_status", tell_status},        {"spu_voices", list_voices},
                                          {"spu_ram", read_memory},           {"spu_events", list_events},
                                          {"spu_events_reset", clear_events}, {"audio_events", list_audio_events},
                                          {"audio_stats", tell_audio}};
const DebugFamily SOUND_COMMANDS = s_commands;

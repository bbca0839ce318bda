// Debug commands for loading and movies: what the player has to wait for, and which waits the program shortens.
#include "runtime/audio/audio.h"
#include "runtime/core/game_start.h"
#include "runtime/core/interrupts.h"
#include "runtime/debug_server/commands.h"
#include "runtime/devices/cdrom/cdrom.h"
#include "runtime/devices/cdrom/cdrom_debug.h"
#include "runtime/devices/mdec/mdec.h"
#include "runtime/devices/mdec/mdec_debug.h"
#include "runtime/devices/sio/pads.h"
#include "runtime/frame/loading.h"

static void list_transitions(const DebugRequest& request, DebugReply& reply) {
    const u64 total = g_load_transitions.total(), count = u64(request.number("count", 128, 1, 512));
    reply.number("total", i64(total)).array("edges");
    for (u64 n = std::max(total - std::min(total, count), g_load_transitions.oldest()); n < total; n++) {
        const LoadTransitionRecord& t = *g_load_transitions.get(n);
        reply.object().number("seq", i64(n)).number("frame", t.frame).number("host_ms", t.host_ms);
        reply.number("read", t.read).number("load", t.load).number("turbo", t.hurried);
        reply.number("load_run", t.load_run).close();
    }
}

static void hurry_loads(const DebugRequest& request, DebugReply& reply) {
    const int on = request.number("n", -1);
    if (on == 0 || on == 1) g_turbo_loads_enabled = on;
    reply.number("enabled", g_turbo_loads_enabled).number("load_active", cdrom_load_in_progress());
    reply.number("game_started", game_has_started()).number("turbo_frames", i64(g_turbo_loads_frames));
}

static void discard_hurried_sound(const DebugRequest& request, DebugReply& reply) {
    const int on = request.number("n", -1);
    if (on == 0 || on == 1) g_turbo_audio_sink_enabled = on;
    reply.number("enabled", g_turbo_audio_sink_enabled).number("active", g_turbo_audio_sink_active);
    reply.number("discarded_spu_frames", i64(g_turbo_audio_sink_frames));
}

static void tell_movies(const DebugRequest&, DebugReply& reply) {
    const MdecReport& movie = mdec_report();
    reply.text("config_path", g_fmv_config.empty() ? "(null)" : g_fmv_config.c_str()).number("auto_skip_fmv", g_auto_skip_fmv);
    reply.number("fmv_skip_no_xa_hold", g_fmv_skip_no_xa_hold);
    reply.hex("fmv_skip_total_table", g_fmv_skip_total_table).hex("fmv_skip_movie_id", g_fmv_skip_movie_id);
    reply.number("mdec_decode_count", mdec_get_decode_count());
    reply.number("mdec_decode_macroblocks", movie.blocks_done).number("mdec_dma_out_words", movie.words_read);
    reply.number("xa_stream_active", cdrom_xa_stream_active());
    reply.number("cd_dataready_fires", i64(cdrom_get_dataready_fires()));
    reply.number("cd_irq_delivered", i64(psx_interrupt_stats().deliveries[IRQ_CDROM]));
    reply.hex("pad1", u32(sio_get_pad_buttons_slot(0)), 4);
}

static const DebugCommand s_commands[] = {{"load_transitions", list_transitions},
                                          {"turbo_loads", hurry_loads},
                                          {"turbo_audio_sink", discard_hurried_sound},
                                          {"fmv_state", tell_movies}};
const DebugFamily LOADING_COMMANDS = s_commands;

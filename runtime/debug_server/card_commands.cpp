// Debug commands for memory cards: what is in the slots, and what the guest did with the cards.
#include "runtime/debug_server/commands.h"
#include "runtime/debug_server/ring_lists.h"
#include "runtime/devices/memcard/memcard.h"
#include "runtime/devices/sio/sio_debug.h"
#include "runtime/diagnostics/card_diagnostics.h"

// --- The cards ---

static void tell_cards(const DebugRequest&, DebugReply& reply) {
    static const char* const names[CARD_SLOTS] = {"slot0", "slot1"};
    for (int slot = 0; slot < int(CARD_SLOTS); slot++) {
        const char* path;
        u8 magic[2];
        int present, dirty;
        memcard_debug_info(slot, &path, magic, &present, &dirty);
        const auto printable = [](u8 c) { return c >= 32 && c <= 126 ? char(c) : '?'; };
        const char letters[] = {printable(magic[0]), printable(magic[1]), 0};
        char digits[8];
        snprintf(digits, sizeof digits, "%02X%02X", magic[0], magic[1]);
        reply.object(names[slot]).flag("present", present).flag("dirty", dirty).text("path", path);
        reply.text("magic", letters).text("magic_hex", digits);
        reply.number("flush_result", memcard_last_flush_result(slot)).close();
    }
}

static void read_card(const DebugRequest& request, DebugReply& reply) {
    static u8 card[CARD_BYTES];
    const int slot = request.number("slot", 0), offset = request.number("offset", 0), length = request.number("len", 256);
    if (slot < 0 || slot >= int(CARD_SLOTS)) return reply.fail("bad slot");
    if (offset < 0 || offset > int(CARD_BYTES)) return reply.fail("bad offset");
    if (length <= 0) return reply.fail("bad len");
    const int got = memcard_is_present(slot) ? memcard_debug_read_buffer(slot, u32(offset), u32(length), card) : 0;
    if (got <= 0) return reply.fail("slot empty or read failed");
    reply.number("slot", slot).number("offset", offset).number("len", got).bytes("hex", card, size_t(got));
}

// --- Exchanges ---

static const char* name_of_end(u8 end) {
    static const char* const names[] = {"open",       "success",       "abort_reselect", "abort_reset",
                                        "abort_slot", "abort_bad_cmd", "abort_other"};
    return end < std::size(names) ? names[end] : "unknown";
}

static void add_transaction(DebugReply& reply, u64 number, const CardTransaction& t, bool live) {
    const u32 kept = std::min<u32>(t.bytes, sizeof t.sent);
    reply.object().number("txn_seq", i64(number)).number("slot", t.slot).hex("cmd", t.command, 2);
    reply.hex("sector", t.sector, 4).number("bytes", t.bytes).number("acks", t.acknowledges);
    reply.number("start_byte_seq", t.first_sequence).number("end_byte_seq", t.last_sequence);
    reply.hex("start_func", t.first_function).hex("end_func", t.last_function);
    reply.text("end_reason", name_of_end(t.end)).number("terminal_state", t.last_step).flag("live", live);
    reply.array("tx");
    for (u32 i = 0; i < kept; i++) reply.hex(nullptr, t.sent[i], 2);
    reply.close().array("rx");
    for (u32 i = 0; i < kept; i++) reply.hex(nullptr, t.answers[i], 2);
    reply.close().close();
}

static void list_transactions(const DebugRequest& request, DebugReply& reply) {
    const int slot = request.number("slot", -1);
    const auto is_wanted = [slot](u64, const CardTransaction& t) { return slot < 0 || t.slot == slot; };
    Ring<CardTransaction>& closed = sio_debug_rings().transactions;
    const CardTransaction* open = sio_debug_open_transaction();
    const RingView ring = {closed.total() + (open != nullptr), closed.total() + (open != nullptr) - closed.oldest(),
                           [&](u64 n) { return n == closed.total() ? open : closed.get(n); }};
    reply.number("total_closed", i64(closed.total())).flag("open", open).number("slot_filter", slot);
    const int count =
        list_ring(reply, ring, ring_list(request, 16, 65536), is_wanted,
                  [&](DebugReply& to, u64 n, const CardTransaction& t) { add_transaction(to, n, t, &t == open); });
    reply.number("count", count);
}

static void list_handoffs(const DebugRequest& request, DebugReply& reply) {
    Ring<CardHandoff>& ring = sio_debug_rings().handoffs;
    RingList how = ring_list(request, 64, 256);
    how.count = "count";
    reply.number("armed", ring.armed());
    list_ring(reply, ring, how, EVERY_ENTRY, [](DebugReply& to, u64, const CardHandoff& e) {
        static const char* const KINDS[] = {"?", "probe_abort", "b7_set", "b7_clear", "tx", "card_ack"};
        to.object().text("kind", KINDS[e.kind < std::size(KINDS) ? e.kind : 0]).hex("byte", e.value, 2);
        to.hex("imask", e.i_mask, 3).hex("pc", e.store_pc).hex("func", e.function).hex("ctrl", e.ctrl, 4);
        to.hex("stat", e.stat, 4).number("card_state", e.card_step).number("cyc", i64(e.cycle)).close();
    });
}

// Lists which frames the guest read from a card, and where in memory it put them. Recording starts with the first request.
static void list_reads(const DebugRequest&, DebugReply& reply) {
    card_diagnostics_arm();
    const CardReadRecord* records;
    const int count = card_read_summary_get(&records);
    reply.number("count", count).number("cap", CARD_READ_RECORDS).array("entries");
    for (int i = 0; i < count; i++) {
        const CardReadRecord& r = records[i];
        reply.object().number("seq", i64(r.seq)).number("cyc", i64(r.cycle)).number("slot", r.slot);
        reply.hex("cmd", r.command, 2).number("sector", r.sector).hex("checksum", r.checksum, 2);
        reply.number("data_idx", r.data_index).hex("current_func", r.function);
        reply.hex("last_store_pc", r.store_pc).hex("dest_ram", r.destination);
        reply.bytes("data_peek", r.data, sizeof r.data).close();
    }
}
static void forget_reads(const DebugRequest&, DebugReply&) { card_read_summary_reset(); }

static void list_stores(const DebugRequest& request, DebugReply& reply) {
    card_diagnostics_arm();
    Ring<CardStoreRecord>& ring = card_data_writes();
    RingList how = ring_list(request, 256, CARD_STORE_RECORDS);
    how.count = "count";
    reply.number("total_seq", i64(ring.total())).number("avail", i64(ring.total() - ring.oldest()));
    list_ring(reply, ring, how, EVERY_ENTRY, [](DebugReply& to, u64, const CardStoreRecord& r) {
        to.object().number("seq", i64(r.seq)).number("cyc", i64(r.cycle)).hex("addr", r.address);
        to.hex("value", r.value).number("width", r.width).number("mc_state", r.step);
        to.number("mc_idx", r.data_index).number("slot", r.slot).hex("store_pc", r.store_pc);
        to.hex("func", r.function).close();
    });
}
static void forget_stores(const DebugRequest&, DebugReply&) { card_data_writes_reset(); }

static const DebugCommand s_commands[] = {{"card_read_summary", list_reads},
                                          {"card_read_summary_reset", forget_reads},
                                          {"card_data_writes", list_stores},
                                          {"card_data_writes_reset", forget_stores},
                                          {"mc_status", tell_cards},
                                          {"card_buffer_dump", read_card},
                                          {"card_txn_dump", list_transactions},
                                          {"card_handoff", list_handoffs}};
const DebugFamily CARD_COMMANDS = s_commands;

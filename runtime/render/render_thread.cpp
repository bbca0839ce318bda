#include "runtime/render/render_thread.h"

#include "platform/clock.h"
#include "platform/threads.h"

#include <algorithm>
#include <atomic>
#include <bit>
#include <chrono>
#include <condition_variable>
#include <cstdlib>
#include <mutex>

// The records are in a ring buffer. Positions in the ring only grow. The producer is the only thread that advances `written`,
// and the render thread is the only one that advances `executed`. A thread announces that it is going to sleep, and then checks
// for work once more, so that no wake-up is lost.
//
// Reading a position that the other thread writes costs as much as executing a small record. Records are therefore published in
// batches, and the producer keeps the last value of `executed` that it has read.

constexpr u32 HEADER = sizeof(RtRecordHeader);
static_assert(HEADER == 16);
constexpr u16 FRAME_MARKER = 0x8000;
constexpr u64 SMALLEST_RING = 1 << 20;
constexpr int EVENTS = 64;

// A counter that one thread writes and any thread may read.
struct Counter {
    std::atomic<u64> value{0};
    void add(u64 n) { value.store(value.load(std::memory_order_relaxed) + n, std::memory_order_relaxed); }
    operator u64() const { return value.load(std::memory_order_relaxed); }
};

// Members that a thread writes with every record have cache lines of their own, so that the threads don't slow each other down.
struct RenderRing {
    // The ring of the previous start. Only the bytes of a ring are freed, because another thread may be reading its statistics.
    RenderRing* previous;
    RtConfig config;
    u8* bytes;
    std::thread thread;
    std::atomic<bool> running, held;
    std::atomic<bool> render_sleeps;
    // The render thread wakes the emulation thread once it has executed everything up to this position. Only the emulation
    // thread changes it.
    std::atomic<u64> emulation_wakes;

    alignas(64) std::mutex lock;
    std::condition_variable for_render, for_emulation;
    bool park_wanted, parked, quit; // protected by `lock`

    // Written by the emulation thread.
    alignas(64) std::atomic<u64> written;
    std::atomic<u64> frames_produced;
    alignas(64) u64 end; // position after the last record
    u64 seen_executed;
    u64 open_at;
    u32 open_size; // size of the record that is being filled, or 0
    u32 sequence;
    u32 unannounced_records, unannounced_bytes;
    Counter records, record_bytes, acquires, releases, oversize, backpressure_waits, ring_full_waits;
    Counter backpressure_ns, ring_full_ns, acquire_ns, high_water;
    RtAcquireEvent events[EVENTS];

    // Written by the render thread.
    alignas(64) std::atomic<u64> executed;
    std::atomic<u64> frames_consumed;
    u64 tick_deadline; // 0 if no tick is due
    Counter busy_ns, idle_ns;
};
static std::atomic<RenderRing*> s_ring; // the latest ring, or null before the first start
static RenderRing* ring() { return s_ring.load(std::memory_order_acquire); }
static thread_local bool t_render;

u64 rt_now_ns() { return monotonic_ns(); }
bool rt_on_render_thread() { return t_render; }
bool rt_running() { return ring() && ring()->running; }
bool rt_held() { return ring() && ring()->held; }

// --- Waking the other thread ---

static void announce() {
    RenderRing& r = *ring();
    r.unannounced_records = r.unannounced_bytes = 0;
    r.written = r.end;
    const u64 in_use = r.end - r.executed;
    if (in_use > r.high_water) r.high_water.value = in_use;
    if (!r.render_sleeps) return;
    std::lock_guard guard(r.lock);
    r.for_render.notify_all();
}

constexpr u64 NEVER = ~u64{0}, WITH_EACH_RECORD = 0;
static void wake_emulation() {
    RenderRing& r = *ring();
    if (r.executed < r.emulation_wakes) return;
    std::lock_guard guard(r.lock);
    r.for_emulation.notify_all();
}

// Waits until `condition` is true, and returns how many nanoseconds that took. The render thread wakes this thread for the
// first time when it has executed everything up to position `wakes`.
template <typename Condition> static u64 wait_for_render(Condition condition, u64 wakes = WITH_EACH_RECORD) {
    RenderRing& r = *ring();
    const u64 start = rt_now_ns();
    announce();
    std::unique_lock guard(r.lock);
    r.emulation_wakes = wakes;
    r.for_emulation.wait(guard, condition);
    r.emulation_wakes = NEVER;
    return rt_now_ns() - start;
}
static u64 wait_until_executed(u64 position) {
    return wait_for_render([=] { return ring()->executed >= position; }, position);
}

// --- Writing ---

static bool has_room_until(u64 end) {
    RenderRing& r = *ring();
    if (end - r.seen_executed <= r.config.ring_size) return true;
    r.seen_executed = r.executed;
    return end - r.seen_executed <= r.config.ring_size;
}
// Waits until half the ring is free, so that it isn't full again at once.
static u64 wait_for_room(u64 end) { return wait_until_executed(std::min(ring()->end, end - ring()->config.ring_size / 2)); }

static RtRecordHeader* record_at(u64 position) {
    return reinterpret_cast<RtRecordHeader*>(ring()->bytes + (position & (ring()->config.ring_size - 1)));
}

static void prefetch_for_writing(void* at) {
#ifdef __x86_64__
    asm("prefetchw %0" ::"m"(*static_cast<char*>(at))); // processors without this instruction ignore it
#else
    __builtin_prefetch(at, 1);
#endif
}

// Prefetches the ring's next cache lines for writing. They have been in the render thread's core since the last round.
static void fetch_ahead(u64 end) {
    for (u64 line : {1024, 1024 + 64}) prefetch_for_writing(record_at(end + line));
}

void* rt_cmd_begin(int type, int flags, u32 payload) {
    if (!rt_running() || ring()->open_size || !type) return nullptr;
    RenderRing& r = *ring();
    const u64 size = HEADER + ((u64{payload} + 15) & ~u64{15}), ring = r.config.ring_size;
    if (size > ring / 2) {
        r.oversize.add(1);
        return nullptr;
    }
    // A record is never split. If it doesn't fit before the end of the ring, the rest of the ring is skipped.
    const u64 start = r.end, left = ring - (start & (ring - 1)), skipped = left < size ? left : 0;
    const u64 end = start + skipped + size;
    if (!has_room_until(end)) {
        r.ring_full_waits.add(1);
        r.ring_full_ns.add(wait_for_room(end));
    }
    if (skipped) *record_at(start) = {u32(skipped), 0, 0, 0, 0};
    r.open_at = start + skipped;
    r.open_size = u32(size);
    RtRecordHeader* header = record_at(r.open_at);
    *header = {u32(size), u16(type), u16(flags), payload, r.sequence++};
    fetch_ahead(end);
    return header + 1;
}

void rt_cmd_commit() {
    if (!ring() || !ring()->open_size) return;
    RenderRing& r = *ring();
    const u32 size = r.open_size;
    r.open_size = 0;
    r.end = r.open_at + size;
    r.records.add(1);
    r.record_bytes.add(size);

    constexpr u32 WORTH_RECORDS = 256, WORTH_BYTES = 128 << 10;
    r.unannounced_bytes += size;
    if (++r.unannounced_records >= WORTH_RECORDS || r.unannounced_bytes >= WORTH_BYTES) announce();
}

void rt_frame_end() {
    if (!rt_running()) return;
    RenderRing& r = *ring();
    if (r.held) {
        r.frames_produced++;
        r.frames_consumed++;
        return;
    }
    const u64 start = r.end;
    if (!has_room_until(start + HEADER)) wait_for_room(start + HEADER);
    *record_at(start) = {HEADER, 0, FRAME_MARKER, 0, r.sequence++};
    r.frames_produced++;
    r.end = start + HEADER;
    announce();

    const auto near_enough = [&r] { return i64(r.frames_produced - r.frames_consumed) <= r.config.max_frames_ahead; };
    if (near_enough()) return;
    r.backpressure_waits.add(1);
    r.backpressure_ns.add(wait_for_render(near_enough));
}

i64 rt_frames_ahead() {
    if (!ring()) return 0;
    return std::max<i64>(0, i64(ring()->frames_produced - ring()->frames_consumed) - 1);
}

void rt_drain() {
    if (!rt_running() || ring()->held) return;
    RenderRing& r = *ring();
    if (r.seen_executed == r.end) return;
    if (r.executed != r.end) wait_until_executed(r.end);
    r.seen_executed = r.end;
}

// --- The render thread ---

static void run_tick(RenderRing& r) {
    if (!r.config.tick || !r.tick_deadline) return;
    const u64 now = rt_now_ns();
    if (now < r.tick_deadline) return;
    r.tick_deadline = 0;
    rt_tick_at(r.config.tick(r.config.context, now));
    r.busy_ns.add(rt_now_ns() - now);
}

void rt_tick_at(u64 deadline) {
    if (!t_render || !deadline) return;
    u64& next = ring()->tick_deadline;
    if (!next || deadline < next) next = deadline;
}

static bool is_empty(const RenderRing& r) { return r.written == r.executed; }

// Executes several records at a time, because waking the emulation thread or reading the clock takes as long as a small record.
static void execute_some(RenderRing& r) {
    const u64 start = rt_now_ns(), written = r.written;
    u64 position = r.executed;
    bool frame_ended = false;
    for (int i = 0; i < 64 && position != written && !frame_ended; i++) {
        const RtRecordHeader* record = record_at(position);
        if (record->type)
            r.config.execute(r.config.context, record, record + 1);
        else
            frame_ended = record->flags & FRAME_MARKER;
        position += record->size;
    }
    if (frame_ended) r.frames_consumed++;
    r.executed = position; // from here on, the producer may overwrite these records
    wake_emulation();
    r.busy_ns.add(rt_now_ns() - start);
}

static void pause_briefly() {
#if defined(__x86_64__)
    __builtin_ia32_pause();
#elif defined(__aarch64__)
    asm volatile("isb"); // `yield` does nothing on most ARM processors
#endif
}

// Waits briefly for new records, which usually arrive before a sleeping thread could wake up. Returns true if there are any.
static bool spin(const RenderRing& r) {
    for (int i = 0; i < r.config.looks && is_empty(r); i++) pause_briefly();
    return !is_empty(r);
}

static void wait_for_news(RenderRing& r, std::unique_lock<std::mutex>& guard) {
    r.render_sleeps = true;
    while (is_empty(r) && !r.quit && !r.park_wanted) {
        const u64 now = rt_now_ns(), due = r.tick_deadline;
        if (due && now >= due) break;
        if (due)
            r.for_render.wait_for(guard, std::chrono::nanoseconds(due - now));
        else
            r.for_render.wait(guard);
    }
    r.render_sleeps = false;
}

// Releases the graphics context to the emulation thread, and waits to get it back. Returns false if this thread has to end
// without the context.
static bool park(RenderRing& r, std::unique_lock<std::mutex>& guard) {
    guard.unlock();
    r.config.bind(r.config.context, false);
    guard.lock();
    r.parked = true;
    r.for_emulation.notify_all();
    r.for_render.wait(guard, [&r] { return !r.park_wanted || r.quit; });
    r.parked = false;
    if (r.quit) return false;
    guard.unlock();
    r.config.bind(r.config.context, true);
    guard.lock();
    return true;
}

// Sleeps until there is something to do. Returns false if the thread has to end.
static bool rest(RenderRing& r) {
    const u64 start = rt_now_ns();
    std::unique_lock guard(r.lock);
    wait_for_news(r, guard);
    const bool bound = !(r.park_wanted && is_empty(r)) || park(r, guard);
    const bool ends = r.quit && is_empty(r);
    guard.unlock();
    r.idle_ns.add(rt_now_ns() - start);
    if (ends && bound) r.config.bind(r.config.context, false);
    return !ends;
}

static void render_main() {
    RenderRing& r = *ring();
    t_render = true;
    r.config.bind(r.config.context, true);
    for (;;) {
        run_tick(r);
        if (!is_empty(r) || spin(r))
            execute_some(r);
        else if (!rest(r))
            return;
    }
}

// --- Start and end ---

static bool is_valid(const RtConfig& c) {
    return c.execute && c.bind && c.ring_size >= SMALLEST_RING && std::has_single_bit(c.ring_size);
}

bool rt_start(const RtConfig& config) {
    if (rt_running() || !is_valid(config)) return false;
    auto* bytes = static_cast<u8*>(malloc(config.ring_size));
    if (!bytes) return false;
    RenderRing& r = *new RenderRing{};
    r.previous = ring();
    r.config = config;
    r.config.max_frames_ahead = std::max(config.max_frames_ahead, 1);
    r.bytes = bytes;
    r.emulation_wakes = NEVER;
    s_ring = &r;
    config.bind(config.context, false);
    r.running = true;
    if (start_thread(r.thread, render_main)) return true;
    r.running = false;
    free(bytes);
    config.bind(config.context, true);
    return false;
}

void rt_stop() {
    if (!rt_running()) return;
    RenderRing& r = *ring();
    const bool held = r.held;
    rt_drain();
    {
        std::lock_guard guard(r.lock);
        r.park_wanted = false;
        r.quit = true;
        r.for_render.notify_all();
    }
    r.thread.join();
    r.running = r.held = false;
    if (!held) r.config.bind(r.config.context, true);
    free(r.bytes);
    r.bytes = nullptr;
}

// --- The graphics context on the emulation thread ---

void rt_acquire(const char* reason) {
    if (!rt_running() || ring()->held) return;
    RenderRing& r = *ring();
    const u64 start = rt_now_ns();
    rt_drain();
    {
        std::lock_guard guard(r.lock);
        r.park_wanted = true;
        r.for_render.notify_all();
    }
    wait_for_render([&r] { return r.parked; });
    r.config.bind(r.config.context, true);
    r.held = true;
    const u64 took = rt_now_ns() - start;
    r.events[r.acquires % EVENTS] = {r.frames_produced, took, reason ? reason : "?"};
    r.acquires.add(1);
    r.acquire_ns.add(took);
}

void rt_release() {
    if (!rt_running() || !ring()->held) return;
    RenderRing& r = *ring();
    r.config.bind(r.config.context, false);
    r.held = false;
    r.releases.add(1);
    std::lock_guard guard(r.lock);
    r.park_wanted = false;
    r.for_render.notify_all();
}

// --- Statistics ---

void rt_get_stats(RtStats* stats) {
    *stats = {};
    if (!ring()) return;
    const RenderRing& r = *ring();
    *stats = {.records = r.records,
              .bytes = r.record_bytes,
              .frames_produced = r.frames_produced,
              .frames_consumed = r.frames_consumed,
              .acquires = r.acquires,
              .releases = r.releases,
              .oversize = r.oversize,
              .backpressure_waits = r.backpressure_waits,
              .ring_full_waits = r.ring_full_waits,
              .backpressure_ns = r.backpressure_ns,
              .ring_full_ns = r.ring_full_ns,
              .acquire_ns = r.acquire_ns,
              .render_busy_ns = r.busy_ns,
              .render_idle_ns = r.idle_ns,
              .ring_high_water = r.high_water,
              .max_frames = r.config.max_frames_ahead,
              .active = r.running,
              .held = r.held};
}

u64 rt_render_idle_ns() { return ring() ? u64{ring()->idle_ns} : 0; }
u64 rt_backpressure_events() { return ring() ? ring()->backpressure_waits + ring()->ring_full_waits : 0; }
u64 rt_backpressure_ns() { return ring() ? ring()->backpressure_ns + ring()->ring_full_ns : 0; }

int rt_acquire_events(RtAcquireEvent* out, int max) {
    if (!ring()) return 0;
    const u64 total = ring()->acquires;
    const int count = int(std::min<u64>({total, EVENTS, u64(std::max(max, 0))}));
    for (int i = 0; i < count; i++) out[i] = ring()->events[(total - 1 - i) % EVENTS];
    return count;
}

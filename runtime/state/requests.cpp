// Saves and loads states at the guest's next block end. A save only copies the machine's memory there. Compressing the copy and
// writing the file happen in the background.
#include "common/log.h"
#include "platform/clock.h"
#include "platform/files.h"
#include "platform/threads.h"
#include "runtime/core/dispatch.h"
#include "runtime/core/interrupts.h"
#include "runtime/core/run_loop.h"
#include "runtime/devices/cdrom/cdrom.h"
#include "runtime/include/plugin_api.h"
#include "runtime/memory/memory.h"
#include "runtime/netplay/netplay.h"
#include "runtime/netplay/session.h"
#include "runtime/state/savestate_local.h"
#include "runtime/state/state_file.h"
#include "runtime/state/state_polls.h"
#include "textures/textures.h"

#include <algorithm>
#include <atomic>
#include <filesystem>

const StateHooks* g_state_hooks;

namespace {

constexpr int NONE = -1;

struct Requests {
    std::vector<int> saves; // slots, in the order in which they were requested
    int load = NONE;        // slot to load when all saves are done
    StateBytes received;    // state to load instead of the slot's file, or empty
    // Time since which a request has been waiting for a place at which the guest can be resumed, or 0.
    u64 waiting_since;
    bool title_blocked;
    bool load_completed, load_failed, save_failed;
    u32 last_save_pc, polls;
    const char* wait = "";
    SavestateStatus status;
} s_requests;

// --- Writing a file ---

// Writes the files of a state in the background, one state at a time. The program doesn't exit before the writer has finished.
class Writer {
public:
    ~Writer() { wait(); }
    void start(int slot, u32 pc) {
        slot_ = slot;
        pc_ = pc;
        home_ = state_home();
        state_path_ = savestate_slot_path(slot);
        thumbnail_path_ = state_thumbnail_path(slot);
        textures_path_ = state_textures_path(slot);
        done_ = false;
        active_ = true;
        if (!start_thread(thread_, [this] { run(); })) run();
    }
    void wait() {
        if (thread_.joinable()) thread_.join();
        active_ = false;
    }
    bool active() const { return active_; } // true until wait() has been called
    bool done() const { return done_; }

    StateBytes raw; // the state to write, filled by the emulation thread; keeps its memory
    StateThumbnail thumbnail;
    std::vector<u8> textures; // which textures of the pack are in use, and where; may be empty
    int slot() const { return slot_; }
    u32 pc() const { return pc_; }
    const std::string& error() const { return error_; }
    const std::string& path() const { return state_path_; }

private:
    void run() {
        error_.clear();
        try {
            write();
        } catch (const std::exception& e) { // usually out of memory
            error_ = e.what();
        }
        done_ = true;
    }
    void write() {
        const StateBytes state = boot_state_compress(raw);
        std::error_code ignored;
        error_ = make_state_folder(state_path_, home_);
        if (!error_.empty()) return;
        if (!write_file_atomic(state_path_, state.data(), state.size(), &error_)) return;
        const std::vector<u8> picture = state_thumbnail_file(thumbnail);
        // The picture and the textures of the previous state must not remain, even if there are no new ones.
        if (!write_file_atomic(thumbnail_path_, picture.data(), picture.size()))
            std::filesystem::remove(thumbnail_path_, ignored);
        if (textures.empty() || !write_file_atomic(textures_path_, textures.data(), textures.size()))
            std::filesystem::remove(textures_path_, ignored);
    }

    std::thread thread_;
    bool active_ = false;
    std::atomic<bool> done_;
    int slot_;
    u32 pc_;
    StateHome home_;
    std::string state_path_, thumbnail_path_, textures_path_, error_;
};
Writer s_writer;

// --- The end of a request ---

void finish(bool is_load, int slot, const char* failure) {
    SavestateStatus& status = s_requests.status;
    status.generation++;
    status.last_ok = !failure;
    status.last_was_load = is_load;
    status.last_slot = slot;
    status.pending = savestate_pending();
    if (g_state_hooks) g_state_hooks->notify(is_load, slot, failure);
}

// Returns the reason at the end of the message. The path before it is too long for any screen.
const char* reason_in(const std::string& error) {
    const size_t colon = error.rfind(": ");
    return error.c_str() + (colon == error.npos ? 0 : colon + 2);
}

void finish_save() {
    s_writer.wait();
    const bool ok = s_writer.error().empty();
    log_plain_info("savestate: %s slot %d @ pc=0x%08X -> %s", ok ? "SAVED" : "SAVE FAILED", s_writer.slot(), s_writer.pc(),
                   ok ? s_writer.path().c_str() : s_writer.error().c_str());
    s_requests.last_save_pc = ok ? s_writer.pc() : 0;
    s_requests.save_failed |= !ok;
    finish(false, s_writer.slot(), ok ? nullptr : reason_in(s_writer.error()));
}

// --- At a block end ---

void save(const CPUState& cpu, u32 pc) {
    CPUState at_pc = cpu;
    at_pc.pc = pc;
    const StateIdentity identity = state_identity();
    boot_state_save_raw(&at_pc, identity.bios_checksum, identity.entry_pc, s_writer.raw);
    savestate_capture_thumb(s_writer.thumbnail);
    s_writer.textures = gpu_hd_textures_residency_save();
    s_writer.start(s_requests.saves.front(), pc);
    s_requests.saves.erase(s_requests.saves.begin());
}

double milliseconds_since(u64 ns) { return double(monotonic_ns() - ns) / 1e6; }

// Reads the state of a slot. Returns the reason why it can't be loaded, or "". `state` refers to `file`, which therefore has to
// outlive it.
std::string read_slot(int slot, StateBytes& file, CheckedState& state) {
    constexpr char EMPTY[] = "it is empty", DAMAGED[] = "the file is damaged";
    const StateIdentity identity = state_identity();
    const std::string path = savestate_slot_path(slot);
    std::string error;
    file = std::exchange(s_requests.received, {});
    const FileRead result = file.empty() ? read_file(path, file, 64 << 20, &error) : FileRead::ok;
    if (result != FileRead::ok) {
        log_plain_error("savestate: LOAD FAILED slot %d %s", slot, error.c_str());
        return result == FileRead::missing ? EMPTY : reason_in(error);
    }
    if (!state.read(file.data(), file.size(), identity.bios_checksum, identity.entry_pc)) {
        log_plain_error("savestate: LOAD FAILED slot %d %s", slot, path.c_str());
        return file.empty() ? EMPTY : DAMAGED;
    }
    if (state_can_resume_at(state.pc())) return "";
    log_plain_error("savestate: LOAD FAILED slot %d — resume pc=0x%08X (null/undispatchable)", slot, state.pc());
    return DAMAGED;
}

// Restores which replacement textures are in use. If this fails, they only reappear when the game uploads the original textures
// again.
void load_textures(int slot) {
    StateBytes file;
    if (read_file(state_textures_path(slot), file, 64 << 20) != FileRead::ok) return;
    if (!gpu_hd_textures_residency_load(file.data(), file.size()))
        log_plain_info("savestate: slot %d HD texture residency not restored (different pack or VRAM); replacements "
                       "resume on new uploads",
                       slot);
}

// Returns true if a state was loaded. The guest then continues at cpu->pc.
bool load(CPUState& cpu) {
    const u64 start = monotonic_ns();
    const int slot = s_requests.load;
    const bool is_from_slot = s_requests.received.empty();
    s_requests.load = NONE;
    StateBytes file;
    CheckedState state;
    const std::string failure = read_slot(slot, file, state);
    if (!failure.empty()) {
        s_requests.load_failed = true;
        finish(true, is_from_slot ? slot : NONE, failure.c_str());
        return false;
    }
    const double checked = milliseconds_since(start);
    state.apply(&cpu);
    cdrom_accelerate_after_savestate();
    if (g_state_hooks) g_state_hooks->loaded();
    if (is_from_slot) load_textures(slot);
    log_plain_info("savestate: LOADED slot %d -> resuming pc=0x%08X (read %.1f, total %.1f ms)", slot, cpu.pc, checked,
                   milliseconds_since(start));
    s_requests.load_completed = true;
    finish(true, is_from_slot ? slot : NONE, nullptr);
    return true;
}

// Returns true if the guest can be resumed at `pc`, which is possible nearly everywhere. After two seconds without success, the
// request fails.
bool can_go_on(u32 pc) {
    constexpr u64 PATIENCE_NS = 2000000000;
    if (state_can_resume_at(pc)) {
        s_requests.waiting_since = 0;
        return true;
    }
    s_requests.wait = "resume_pc";
    const u64 now = monotonic_ns();
    if (!s_requests.waiting_since) {
        s_requests.waiting_since = now;
        log_plain_error("savestate: deferring — no safe resume PC (0x%08X)", pc);
    }
    if (now - s_requests.waiting_since < PATIENCE_NS) return false;
    s_requests.waiting_since = 0;
    log_plain_error("savestate: FAILED — no safe resume PC (0x%08X)", pc);
    savestate_fail_requests("");
    return false;
}

// Carries out the pending requests as soon as possible. Returns true if a state was loaded. A load waits for the writer,
// because it may need the file that is being written.
bool serve_requests(CPUState* cpu, u32 pc) {
    if (s_writer.active() && s_writer.done()) finish_save();
    if (s_requests.saves.empty() && s_requests.load == NONE) return false;
    s_requests.polls++;
    if (s_writer.active() || state_has_to_wait(true) || !can_go_on(pc)) return false;
    if (!s_requests.saves.empty()) save(*cpu, pc);
    if (s_requests.load == NONE || !s_requests.saves.empty()) return false;
    if (s_writer.active()) finish_save();
    return load(*cpu);
}

// --- Asking ---

bool refuse(bool is_load, int slot, const char* message) {
    log_plain_error("savestate: %s", message);
    if (g_state_hooks) g_state_hooks->refused(is_load, slot, message);
    return false;
}

bool is_requested(int save) { return std::ranges::count(s_requests.saves, save) != 0; }

// Returns the reason why the slot can't be loaded, or null. If the state may work nevertheless, a second request in a row loads
// it.
const SlotFault* find_fault(int slot) {
    static int s_asked_for = NONE;
    // A state that is still being written fits this machine, because it comes from here.
    if (savestate_is_coming(slot)) return nullptr;
    const SlotFault* fault = savestate_slot_fault(slot);
    const bool insists = s_asked_for == slot;
    s_asked_for = fault && !insists ? slot : NONE;
    return fault && fault->may_work && insists ? nullptr : fault;
}

enum Source { PLAYER, SESSION, SESSION_WITH_STATE };

bool is_allowed(bool is_load, int slot, Source source) {
    if (source == PLAYER && psx_netplay_active() && !psx_netplay_is_host())
        return refuse(is_load, slot, "Save states are host-only in netplay");
    if (!state_slots_open()) return refuse(is_load, slot, "Save states require a verified content plan");
    if (s_requests.title_blocked) return refuse(is_load, slot, "Save states are unavailable in this game mode");
    if (!psx_mod_netplay_savestates_supported())
        return refuse(is_load, slot, "Save states are unavailable in this netplay mode");
    if (!state_slots_configured()) return refuse(is_load, slot, "Save states are not available yet");
    if (slot < 0 || slot >= STATE_SLOTS) return false;
    if (is_load && !psx_hle_scheduler_enabled())
        return refuse(is_load, slot, "Cannot load: this run uses the legacy thread scheduler");
    if (source == SESSION_WITH_STATE) return true;
    if (is_load && !savestates_can_be_read()) return refuse(is_load, slot, "Cannot load: the drive isn't responding");
    const SlotFault* fault = is_load ? find_fault(slot) : nullptr;
    return !fault || refuse(is_load, slot, fault->sentence);
}

bool request(bool is_load, int slot, Source source) {
    if (!is_allowed(is_load, slot, source)) return false;
    // During netplay, the session carries out the request, because it has to happen on every machine.
    if (source == PLAYER && psx_netplay_active())
        return (is_load ? psx_netplay_request_load : psx_netplay_request_save)() ||
               refuse(is_load, slot, "Save states are unavailable in this netplay mode");
    if (is_load)
        s_requests.load = slot;
    else if (!is_requested(slot))
        s_requests.saves.push_back(slot);
    (is_load ? s_requests.load_failed : s_requests.save_failed) = false;
    if (is_load) {
        s_requests.load_completed = false;
        s_requests.received.clear();
    } else {
        s_requests.last_save_pc = 0;
    }
    s_requests.waiting_since = 0;
    s_requests.polls = 0;
    s_requests.wait = "boundary";
    s_requests.status.pending = true;
    s_requests.status.last_was_load = is_load;
    s_requests.status.last_slot = slot;
    psx_poll_soon();
    return true;
}

bool take(bool& flag) {
    const bool was = flag;
    flag = false;
    return was;
}

} // namespace

void savestate_poll(CPUState* cpu, u32 pc) {
    if (serve_requests(cpu, pc)) psx_scheduler_resume_at(cpu->pc); // doesn't return
}

bool savestate_request_save(int slot) { return request(false, slot, PLAYER); }
bool savestate_request_load(int slot) { return request(true, slot, PLAYER); }
bool savestate_request_save_protocol(int slot) { return request(false, slot, SESSION); }
bool savestate_request_load_protocol(int slot) { return request(true, slot, SESSION); }
bool savestate_request_load_blob_protocol(const void* data, size_t size) {
    if (!size || !request(true, 0, SESSION_WITH_STATE)) return false;
    const u8* bytes = static_cast<const u8*>(data);
    s_requests.received.assign(bytes, bytes + size);
    return true;
}
bool savestate_is_coming(int slot) { return is_requested(slot) || (s_writer.active() && s_writer.slot() == slot); }
bool savestate_pending() { return !s_requests.saves.empty() || s_requests.load != NONE || s_writer.active(); }

void savestate_fail_requests(const char* reason) {
    if (s_requests.saves.empty() && s_requests.load == NONE) return;
    const bool was_load = s_requests.saves.empty();
    const int slot = was_load ? s_requests.load : s_requests.saves.front();
    s_requests.save_failed |= !was_load;
    s_requests.load_failed |= s_requests.load != NONE;
    s_requests.saves.clear();
    s_requests.load = NONE;
    s_requests.last_save_pc = 0;
    finish(was_load, slot, reason);
}

void savestate_cancel_requests() {
    s_requests.saves.clear();
    s_requests.load = NONE;
    s_requests.status.pending = savestate_pending();
}

void savestate_set_title_blocked(bool blocked) {
    s_requests.title_blocked = blocked;
    if (blocked) savestate_cancel_requests();
}
bool savestate_title_blocked() { return s_requests.title_blocked; }

void savestate_finish() {
    if (s_writer.active()) finish_save();
}

SavestateStatus savestate_get_status() { return s_requests.status; }

std::string savestate_status_json() {
    const SavestateStatus& status = s_requests.status;
    // While a plugin calls the guest, no requests are served. That is then the reason why they wait.
    const char* wait = psx_snapshot_host_call_depth() ? "mod_callback" : s_requests.wait;
    char text[256];
    snprintf(text, sizeof text,
             "\"generation\":%u,\"pending\":%d,\"last_ok\":%d,\"last_op\":\"%s\",\"last_slot\":%d,"
             "\"polls\":%u,\"wait\":\"%s\"",
             status.generation, status.pending, status.last_ok, status.last_was_load ? "load" : "save", status.last_slot,
             s_requests.polls, status.pending ? wait : "");
    return text;
}

bool savestate_take_load_completed() { return take(s_requests.load_completed); }
bool savestate_take_load_failed() { return take(s_requests.load_failed); }
bool savestate_take_save_failed() { return take(s_requests.save_failed); }
u32 savestate_last_save_pc() { return s_requests.last_save_pc; }

// The player's savestates: twelve numbered slots, each a file with a picture beside it. Menus, hotkeys, the command
// line and the debug server ask for a save or a load; it is done at the guest's next block end.
#pragma once

#include "runtime/include/cpu_state.h"

#include <string>
#include <vector>

constexpr int STATE_SLOTS = 12;

// --- Start-up ---
// `root`: the player's folder for states. In it, each BIOS has a folder (`bios_token`, may be ""), and in that, each `game` has
// one, because most games have the same entry address. The built-in title has none: its `game` is "". The checksums are sums of
// the images' words; the built-in BIOS's shows which BIOS old states belong to.
void savestate_configure(const std::string& root, u32 bios_checksum, u32 entry_pc, const std::string& bios_token,
                         u32 openbios_wordsum, const std::string& game = "");
// If a title has several discs, each has slots of its own. 0: the title has one disc.
void savestate_set_disc_scope(int disc);
int savestate_disc_scope();
// A checksum of the running program and its disc: a state from another version of a game would usually crash this one.
void savestate_set_program(u64 checksum);
// Each set of mods that needs separate states has slots of its own, too: `digest` has 64 hex digits, or is "" without such
// mods. Anything else disables the slots and returns false.
bool savestate_set_content_scope(const std::string& digest);

// --- Requests ---
// These return false if the request is refused; the player is told why.
bool savestate_request_save(int slot);
bool savestate_request_load(int slot);
bool savestate_pending();
bool savestate_is_coming(int slot); // a save was requested, and isn't finished yet
// A title may disable the slots for a while. That also drops pending requests.
void savestate_set_title_blocked(bool blocked);
bool savestate_title_blocked();
// Waits for a file that is still being written. Call before the program ends.
void savestate_finish();

struct SavestateStatus {
    u32 generation; // incremented after every save and load
    bool pending;
    bool last_ok;
    bool last_was_load;
    int last_slot;
};
SavestateStatus savestate_get_status();
std::string savestate_status_json(); // members of an object, without its braces
// These return true once after each such result.
bool savestate_take_load_completed();
bool savestate_take_load_failed();
bool savestate_take_save_failed();
u32 savestate_last_save_pc(); // where the last saved state resumes; 0 after a failure

// --- Slots ---
std::string savestate_slot_path(int slot); // "": there is no such slot now
bool savestates_can_be_read();             // their drive answers
bool savestate_slot_exists(int slot);
i64 savestate_slot_mtime(int slot); // seconds since 1970; 0 for an empty slot
// Whether the state fits this machine; otherwise `reason` says what doesn't.
bool savestate_slot_compatible(int slot, std::string* reason);
// Why a slot can't be loaded, for players: a few letters for the menu, and a sentence. savestate_slot_fault: null if it can.
struct SlotFault {
    const char *mark, *sentence;
    bool may_work; // a second request loads it anyway
};
const SlotFault* savestate_slot_fault(int slot);
// Where else there is a state for an empty slot's number: "ON DISC 1", "DISC UNKNOWN", "OTHER MODS"; "" if nowhere.
std::string savestate_slot_elsewhere(int slot);

struct StateThumbnail {
    static constexpr u32 WIDTH = 128, HEIGHT = 96;
    u32 pixels[WIDTH * HEIGHT]; // 0xFFRRGGBB
};
void savestate_capture_thumb(StateThumbnail& out); // of the displayed picture
bool savestate_read_thumb(int slot, StateThumbnail& out);

// --- For the player's side ---
// Called when a state has been saved, refused or loaded.
struct StateHooks {
    void (*notify)(bool is_load, int slot, const char* failure); // `failure`: null for success, "" if the reason is unknown
    void (*refused)(bool is_load, int slot, const char* message);
    void (*loaded)();              // before the guest continues
    void (*rb_snap_loaded)();      // the same after rewinding
    void (*waits)(bool) = nullptr; // true: a request is waiting while the guest saves on a memory card; false: no longer
};
extern const StateHooks* g_state_hooks; // null: there are none

// The player's savestates. There are twelve numbered slots, and each is a file with a picture next to it. Menus, hotkeys, the
// command line and the debug server request a save or a load, which happens at the guest's next block end.
#pragma once

#include "runtime/include/cpu_state.h"

#include <string>
#include <vector>

constexpr int STATE_SLOTS = 12;

// --- Start-up ---
// Sets where states are stored, and what they belong to. `root` is the player's folder for states. Each BIOS has a folder in
// it, named `bios_token`, which may be "". Each game has a folder in that, named `game`, because most games have the same entry
// address. The built-in title has no such folder, so its `game` is "".
//
// The checksums are the sums of the images' words. `openbios_wordsum` is the one of the built-in BIOS, and shows which BIOS old
// states belong to.
void savestate_configure(const std::string& root, u32 bios_checksum, u32 entry_pc, const std::string& bios_token,
                         u32 openbios_wordsum, const std::string& game = "");
// If a title has several discs, each disc has slots of its own. `disc` is 0 if the title has one disc.
void savestate_set_disc_scope(int disc);
int savestate_disc_scope();
// Sets the checksum of the running program and its disc. A state from another version of a game would usually crash this one.
void savestate_set_program(u64 checksum);
// Each set of mods that needs separate states has slots of its own. `digest` has 64 hex digits, or is "" if there are no such
// mods. Anything else disables the slots and returns false.
bool savestate_set_content_scope(const std::string& digest);

// --- Requests ---
// These return false if the request is refused. The player is told the reason, unless there is no such slot.
bool savestate_request_save(int slot);
bool savestate_request_load(int slot);
bool savestate_pending();
bool savestate_is_coming(int slot); // true if a save was requested and hasn't finished yet
// Drops the requests that haven't been served yet, and tells the player the reason.
void savestate_fail_requests(const char* reason);
// A title may disable the slots for a while. That also drops pending requests.
void savestate_set_title_blocked(bool blocked);
bool savestate_title_blocked();
// Waits for a file that is still being written. Call before the program ends.
void savestate_finish();

struct SavestateStatus {
    u32 generation; // incremented after every save and every load
    bool pending;
    bool last_ok;
    bool last_was_load;
    int last_slot;
};
SavestateStatus savestate_get_status();
std::string savestate_status_json(); // returns members of an object, without its braces
// Each of these functions returns true once after the event that it is named after.
bool savestate_take_load_completed();
bool savestate_take_load_failed();
bool savestate_take_save_failed();
u32 savestate_last_save_pc(); // address at which the last saved state resumes, or 0 after a failure

// --- Slots ---
std::string savestate_slot_path(int slot); // returns "" if there is no such slot now
bool savestates_can_be_read();             // returns true if their drive answers
bool savestate_slot_exists(int slot);
i64 savestate_slot_mtime(int slot); // seconds since 1970, or 0 if the slot is empty or its drive doesn't answer
// Returns true if the state fits this machine. Otherwise `reason` receives what doesn't fit.
bool savestate_slot_compatible(int slot, std::string* reason);
// Tells players why a slot can't be loaded. `mark` is a few letters for the menu, and `sentence` is the explanation.
// savestate_slot_fault() returns null if the slot can be loaded or is empty.
struct SlotFault {
    const char *mark, *sentence;
    bool may_work; // a second request loads the state anyway
};
const SlotFault* savestate_slot_fault(int slot);
// Returns where else there is a state with the number of an empty slot: "ON DISC 1", "DISC UNKNOWN" or "OTHER MODS". Returns ""
// if there is none.
std::string savestate_slot_elsewhere(int slot);

struct StateThumbnail {
    static constexpr u32 WIDTH = 128, HEIGHT = 96;
    u32 pixels[WIDTH * HEIGHT]; // 0xFFRRGGBB
};
void savestate_capture_thumb(StateThumbnail& out); // copies the picture that is displayed
bool savestate_read_thumb(int slot, StateThumbnail& out);

// --- For session layers, which save and load on every machine at the same frame ---
// Save or load a state on this machine. During a match, the functions above pass requests to the session layer instead, and
// refuse them unless the player is the host.
bool savestate_request_save_protocol(int slot);
bool savestate_request_load_protocol(int slot);
bool savestate_request_load_blob_protocol(const void* data, size_t size); // `data` is a slot's file from another machine
// Read and write the whole file of a slot.
bool savestate_read_slot(int slot, std::vector<u8>& out);
bool savestate_write_slot(int slot, const void* data, size_t size);
void savestate_get_integrity(u32* bios_checksum, u32* entry_pc); // sets the values that the functions in state_file.h need

// --- For the player's side ---
// Called when a state has been saved, refused or loaded.
struct StateHooks {
    // Reports a result. `slot` is -1 for a state from another machine. `failure` is null for success, and "" if the reason is
    // unknown.
    void (*notify)(bool is_load, int slot, const char* failure);
    void (*refused)(bool is_load, int slot, const char* message);
    void (*loaded)();         // called before the guest continues
    void (*rb_snap_loaded)(); // called instead of `loaded` after rewinding
    // Called with true while a request has to wait because the guest saves on a memory card, and with false afterwards.
    void (*waits)(bool) = nullptr;
};
extern const StateHooks* g_state_hooks; // null if there are no hooks

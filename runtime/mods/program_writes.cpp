// Makes the plan's changes to the game's program. They are made once the program is in memory, and only if all the bytes
// that they expect are there.
#include "common/log.h"
#include "common/text.h"
#include "runtime/core/dispatch.h"
#include "runtime/core/game_start.h"
#include "runtime/memory/changed_program.h"
#include "runtime/memory/memory.h"
#include "runtime/mods/immediates.h"
#include "runtime/mods/mod_runtime_local.h"
#include "runtime/window/osd.h"

#include <algorithm>

namespace PSXTovelV4 {

using Write = ModResolution::Write;

static u8 guest_byte(u32 address) {
    u32 word = 0;
    psx_peek_word(address & ~3u, &word);
    return u8(word >> 8 * (address % 4));
}

static void write_bytes(u32 address, const std::vector<u8>& bytes) {
    for (size_t i = 0; i < bytes.size(); i++) psx_host_write_byte(address + u32(i), bytes[i]);
}

static void apply_main_write(const Write& write) {
    write_bytes(u32(write.address), write.replace);
    for (const Write::Field& field : write.fields) write_bytes(u32(write.address + field.offset), field.bytes);
}

// Returns the bytes at all changed addresses, as they are after the changes.
static std::map<u32, u8> written_bytes() {
    std::map<u32, u8> written;
    const auto note = [&](u64 address, const std::vector<u8>& bytes) {
        for (size_t i = 0; i < bytes.size(); i++) written[u32(address + i)] = bytes[i];
    };
    for (const Write& write : mods().plan.writes) {
        if (!is_program_write(write)) continue;
        note(write.address, write.replace);
        for (const Write::Field& field : write.fields) note(write.address + field.offset, field.bytes);
    }
    return written;
}

// Returns whether guest memory has the bytes that the write expects. At addresses in `written`, memory has to have those bytes
// instead, because the plan has already written them.
static bool holds(const Write& write, const std::map<u32, u8>& written = {}) {
    for (size_t i = 0; i < write.expected.size(); i++) {
        const u32 address = u32(write.address + i);
        const auto ours = written.find(address);
        if (guest_byte(address) != (ours == written.end() ? write.expected[i] : ours->second)) return false;
    }
    return true;
}

static std::vector<const Write*> program_writes() {
    std::vector<const Write*> writes;
    for (const Write& write : mods().plan.writes)
        if (is_program_write(write)) writes.push_back(&write);
    return writes;
}

// Returns the first write at whose address memory has neither the expected bytes nor those that the plan writes. If there is
// none, this is the program that the plan was made for, and the result is null.
static const Write* first_foreign(const std::vector<const Write*>& writes) {
    const std::map<u32, u8> written = written_bytes();
    const auto found =
        std::ranges::find_if(writes, [&](const Write* write) { return !holds(*write) && !holds(*write, written); });
    return found == writes.end() ? nullptr : *found;
}

// Makes these writes. Then records everything that the plan has changed so far, for savestates. Translations may have recorded
// their own changes already.
static void apply(const std::vector<const Write*>& writes) {
    for (const Write* write : writes) apply_main_write(*write);
    const std::map<u32, u8> written = written_bytes();
    const std::vector<const Write*> all = program_writes();
    std::vector<u32> addresses;
    for (const Write* write : all) addresses.push_back(u32(write->address));
    changed_program_forget_at(addresses);
    for (const Write* write : all) {
        if (!holds(*write, written)) continue; // the game has written there in the meantime
        std::vector<u8> changed;
        for (size_t i = 0; i < write->expected.size(); i++) changed.push_back(guest_byte(u32(write->address + i)));
        changed_program_note(u32(write->address), write->expected, changed);
    }
}

// --- When the program is there ---

// Called when the program is completely in memory. This happens again after a reset, and after rewinding.
static void program_is_there(CPUState*, void*) {
    constexpr int MESSAGE_MS = 10000;
    if (!has_plan()) return;
    const char* plan = mods().plan.fingerprint.c_str();
    const std::vector<const Write*> writes = program_writes();
    if (const Write* other = first_foreign(writes)) {
        const std::string whose = mod_feature_title(other->package, other->feature);
        log_error("mod plan %s rejected at 0x%08X of %s (expected-byte guard failed; booting unmodified)", plan,
                  u32(other->address), whose.c_str());
        host_osd_warn(("Not compatible with this game: " + whose).c_str(), MESSAGE_MS);
        mods().writes_refused = !mods().writes_applied;
        return;
    }
    if (!mods().writes_applied) log_info("applied mod plan %s", plan);
    mods().writes_applied = true;
    mods().writes_refused = false;
    apply(writes);
}

void watch_for_program() {
    forget_program();
    if (!has_plan() || !mods().apply_address || program_writes().empty()) return;
    dispatch_call_at(mods().apply_address, program_is_there, nullptr);
}

void forget_program() { dispatch_cancel_call_at(mods().apply_address, program_is_there, nullptr); }

// --- Savestates ---

// Makes the plan's changes after a savestate was loaded, which may come from a run without these mods. Only places with the
// game's own bytes are changed. The other places contain a variable that the game has used since, another program, or the
// plan's own bytes, if the savestate doesn't record what was changed.
static void restore_writes() {
    if (!game_has_started()) return;
    std::vector<const Write*> writes = program_writes();
    if (mods().writes_refused && first_foreign(writes)) return; // either all writes are made, or none
    std::erase_if(writes, [](const Write* write) { return !holds(*write); });
    apply(writes);
    if (!writes.empty()) log_info("reapplied mod plan %s after savestate restore", mods().plan.fingerprint.c_str());
}

void mod_runtime_on_savestate_loaded() {
    changed_program_undo(); // undoes the mods of the run that the savestate comes from
    if (!has_plan()) return;
    restore_writes();
    for (const ModResolution::Plugin& plugin : mods().plan.plugins)
        as_plugin(plugin, nullptr, [&] { mod_invoke_savestate_plugin(plugin.id); });
}

bool mod_runtime_savestate_scope(std::string& scope, std::string* detail) {
    scope.clear();
    const RuntimeMods& state = mods();
    if (!state.initialized) return set_error(detail, "Save-state mod catalog is unavailable");
    if (!state.committed) return set_error(detail, "Save-state content plan has not been committed");
    if (!state.plan.isolated.empty()) scope = sha256_text("psxtovel savestates of\n" + state.plan.isolated);
    return true;
}

} // namespace PSXTovelV4

// The plan's changes to the game's program. They wait until it lies in memory, and are made only if every byte that
// they count on is there.
#include "common/log.h"
#include "common/text.h"
#include "runtime/core/dispatch.h"
#include "runtime/diagnostics/dispatch_trace.h"
#include "runtime/memory/memory.h"
#include "runtime/mods/immediates.h"
#include "runtime/mods/mod_runtime_local.h"

#include <algorithm>

namespace PSXTovelV4 {

using Write = ModResolution::Write;

static bool is_program_write(const Write& write) { return write.target == ModPatchTarget::main_exe; }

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
    for (const Write::Field& field : write.fields)
        write_bytes(u32(write.address + field.offset), field.bytes);
}

static void apply_all() {
    for (const Write& write : mods().plan.writes)
        if (is_program_write(write)) apply_main_write(write);
    mods().writes_applied = true;
}

// What each changed address holds afterwards.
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

// The first write whose guard doesn't hold. Bytes that `written` has already may stand there too.
static const Write* first_mismatch(const std::map<u32, u8>& written) {
    for (const Write& write : mods().plan.writes) {
        if (!is_program_write(write)) continue;
        for (size_t i = 0; i < write.expected.size(); i++) {
            const u32 address = u32(write.address + i);
            const u8 found = guest_byte(address);
            if (found == write.expected[i]) continue;
            const auto ours = written.find(address);
            if (ours == written.end() || ours->second != found) return &write;
        }
    }
    return nullptr;
}

// --- When the program is there ---

// The guest may come here again: after a reset, or going back in time.
static void program_is_there(CPUState*, void*) {
    if (!has_plan()) return;
    const char* plan = mods().plan.fingerprint.c_str();
    if (const Write* write = first_mismatch({})) {
        if (first_mismatch(written_bytes()))
            log_error("mod plan %s rejected at 0x%08X (expected-byte guard failed; booting unmodified)", plan,
                      u32(write->address));
        return;
    }
    if (!mods().writes_applied) log_info("applied mod plan %s", plan);
    apply_all();
}

void watch_for_program() {
    forget_program();
    if (!has_plan() || !mods().apply_address || std::ranges::none_of(mods().plan.writes, is_program_write))
        return;
    mods().watched_address = mods().apply_address;
    dispatch_call_at(mods().watched_address, program_is_there, nullptr);
}

void forget_program() {
    if (mods().watched_address) dispatch_call_no_more(mods().watched_address, program_is_there, nullptr);
    mods().watched_address = 0;
}

// --- Savestates ---

// A state may come from a run without these mods, or from before the game was loaded.
static bool restore_writes() {
    if (!fntrace_is_game_started() || std::ranges::none_of(mods().plan.writes, is_program_write)) return true;
    const char* plan = mods().plan.fingerprint.c_str();
    const Write* write = mods().writes_applied ? nullptr : first_mismatch(written_bytes());
    if (write) {
        log_error("mod plan %s rejected after savestate restore at 0x%08X (expected-byte guard failed)", plan,
                  u32(write->address));
        return false;
    }
    apply_all();
    log_info("reapplied mod plan %s after savestate restore", plan);
    return true;
}

void mod_runtime_on_savestate_loaded() {
    if (!has_plan() || !restore_writes()) return;
    for (const ModResolution::Plugin& plugin : mods().plan.plugins) {
        const PluginScope outer = enter_plugin(plugin);
        mod_invoke_savestate_plugin(plugin.id);
        mods().scope = outer;
    }
}

bool mod_runtime_savestate_scope(std::string& scope, std::string* detail) {
    scope.clear();
    const RuntimeMods& state = mods();
    if (!state.initialised) return set_error(detail, "Save-state mod catalog is unavailable");
    if (!state.committed) return set_error(detail, "Save-state content plan has not been committed");
    if (!state.isolated_saves) return true;
    if (!state.plan.ok) return set_error(detail, "Isolated save states require a verified content plan");
    std::string text = "psxtovel savestate content\n" + state.plan.fingerprint + "\n";
    for (u32 group = 0; group < IMMEDIATE_GROUPS; group++) text += char('a' + psx_mod_immediate_select(group));
    scope = sha256_text(text);
    return true;
}

} // namespace PSXTovelV4

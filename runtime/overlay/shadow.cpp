#include "runtime/overlay/shadow.h"

#include "runtime/interpreter/lockstep.h"
#include "runtime/overlay/overlay_local.h"

namespace {

enum : size_t { MOST_RECORDS = 512, MOST_AT_ONE_PLACE = 16 };

ShadowReport s_report;
u32 s_address;
bool s_is_on;

DivergenceKind kind_of(const LockstepDifference& difference) {
    static constexpr struct {
        const char* name;
        DivergenceKind kind;
    } KINDS[] = {{"pc", DIFFERENT_PC},        {"reg", DIFFERENT_REGISTER},      {"hi", DIFFERENT_HI},
                 {"lo", DIFFERENT_LO},        {"gte-data", DIFFERENT_GTE_DATA}, {"gte-ctrl", DIFFERENT_GTE_CONTROL},
                 {"cycles", DIFFERENT_CYCLES}};
    for (const auto& known : KINDS)
        if (!strcmp(difference.kind, known.name)) return known.kind;
    return DIFFERENT_STORE;
}

ShadowRegisters registers_of(const CPUState& cpu) {
    ShadowRegisters registers;
    memcpy(registers.gpr, cpu.gpr, sizeof registers.gpr);
    registers.hi = cpu.hi;
    registers.lo = cpu.lo;
    return registers;
}

bool has_room_for(u32 address) {
    const std::vector<Divergence>& records = s_report.records;
    size_t here = 0;
    for (const Divergence& record : records) here += record.address == address;
    return records.size() < MOST_RECORDS && here < MOST_AT_ONE_PLACE;
}

void note_difference(const LockstepDifference& d, const LockstepEnd& interpreted, const LockstepEnd& native) {
    if (!s_report.divergences++) {
        s_report.native = registers_of(*native.cpu);
        s_report.interpreted = registers_of(*interpreted.cpu);
    }
    if (has_room_for(d.block))
        s_report.records.push_back({lockstep_counters().checked, d.block, kind_of(d), d.reg, d.actual, d.expected,
                                    native.cycles, interpreted.cycles, native.stores, interpreted.stores, d.pc, d.address});
    if (native_code_forbid(d.block))
        set_loader_message("native code at 0x%08X went wrong (%s): interpreted from now on", d.block, d.kind);
}

constexpr LockstepJudge JUDGE = {[](u32 entry) { return native_code_needs_check(entry, s_address); }, native_code_agreed,
                                 note_difference};

} // namespace

void overlay_loader_set_diff_mode(int on) {
    s_is_on = on != 0;
    lockstep_set_judge(s_is_on ? &JUDGE : nullptr);
    ls_set_window(0, s_is_on ? ~0u : 0);
}
int overlay_loader_get_diff_mode() { return s_is_on; }
void overlay_loader_set_diff_address(u32 address) {
    s_address = address;
    if (s_is_on) overlay_loader_set_diff_mode(1); // functions that had passed may have to be checked again
}
const ShadowReport& overlay_loader_shadow_report() { return s_report; }

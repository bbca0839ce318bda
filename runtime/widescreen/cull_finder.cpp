// Finds the most common kind of culling without a description of the title. It looks for functions that compare with both the
// width and the height of the screen. Memory is searched in parts, one per frame, so that overlays are found soon, too.
#include "runtime/widescreen/cull_local.h"

#include "common/log.h"
#include "runtime/hooks/sites.h"
#include "runtime/include/guest_instruction.h"
#include "runtime/memory/memory.h"
#include "runtime/widescreen/surface.h"

#include <cstring>

namespace {

struct Immediates {
    u32 values[8];
    int count;
    bool has(u32 value) const { return std::find(values, values + count, value) != values + count; }
    void set(const u32* given, int wanted) {
        if (!given || wanted <= 0) return;
        count = std::min(wanted, 8);
        std::copy_n(given, count, values);
    }
};
Immediates s_widths = {{320, 321}, 2}, s_heights = {{224, 241}, 2};
bool s_finds_culls, s_finds_backdrops;

bool compares_with(const Immediates& list, u32 word) {
    const u32 opcode = word >> 26;
    return (opcode == OP_SLTI || opcode == OP_SLTIU) && list.has(word & 0xFFFF);
}

bool is_sum(Instruction in, u32 function, u32 rs, u32 rt) {
    return in.opcode() == OP_SPECIAL && in.function() == function && in.rs() == rs && in.rt() == rt;
}

} // namespace

void gpu_ws_set_cull_imms(const u32* widths, int width_count, const u32* heights, int height_count) {
    s_widths.set(widths, width_count);
    s_heights.set(heights, height_count);
}
bool ws_auto_backdrop_on() { return s_finds_backdrops; }

int psx_ws_func_has_screen_cull(const u32* words, int count) {
    bool width = false, height = false;
    for (int i = 0; i < count && !(width && height); i++)
        if (compares_with(s_widths, words[i]))
            width = true;
        else
            height |= compares_with(s_heights, words[i]);
    return width && height;
}

int psx_ws_cull_bltz_at(const u32* words, int count, int index) {
    if (index < 0 || index >= count || (words[index] & 0xFC1F0000) != u32(OP_REGIMM) << 26) return 0;
    if (index + 1 < count && compares_with(s_widths, words[index + 1])) return 1;
    // Some games include the size of an object in the test: they check x + size < 0, and then x - size < width.
    const Instruction sum = {index ? words[index - 1] : 0};
    if (!index || !is_sum(sum, FN_ADDU, sum.rs(), sum.rt()) || sum.rd() != Instruction{words[index]}.rs()) return 0;
    for (int i = index + 1; i < std::min(index + 5, count); i++) {
        if (!is_sum({words[i]}, FN_SUBU, sum.rs(), sum.rt())) continue;
        for (int k = i + 1; k < std::min(i + 3, count); k++)
            if (compares_with(s_widths, words[k])) return 1;
    }
    return 0;
}

// --- In memory ---

namespace {

struct FoundSite {
    u32 address, word; // both are 0 if the entry is free
};
// REACH is the number of words around a place that count as its function.
enum : u32 { MOST_FOUND = 1024, PARTS = 16, REACH = 128 };
FoundSite s_found[MOST_FOUND];
u32 s_found_count, s_part;

void at_found_site(CPUState* cpu, SiteStep& step, void* site) {
    const Instruction in = {step.instruction};
    if (in.word != static_cast<const FoundSite*>(site)->word) return; // the code at this address has been replaced
    const u32 rs = cpu->gpr[in.rs()], imm = in.signed_immediate();
    if (in.opcode() == OP_REGIMM) {
        step.done |= i32(rs) < 0 && !psx_ws_cull_bltz(i32(rs));
        return;
    }
    cpu->gpr[in.rt()] = u32(in.opcode() == OP_SLTI ? psx_ws_cull_slti(i32(rs), i32(imm)) : psx_ws_cull_sltiu(rs, imm));
    step.done = true;
}

FoundSite* site_with(u32 address) { return std::ranges::find(s_found, address, &FoundSite::address); }

void add_found(u32 address, u32 word) {
    if (s_found_count == MOST_FOUND || site_with(address) != std::end(s_found)) return;
    FoundSite* site = site_with(0);
    *site = {address, word};
    site_add(address, at_found_site, site);
    s_found_count++;
}

u32 word_at(u32 address) {
    u32 word;
    memcpy(&word, g_psx_ram + address, sizeof word);
    return word;
}

void forget_changed() {
    for (FoundSite& site : s_found) {
        if (!site.address || (word_at(site.address) == site.word && s_finds_culls && g_ws_on)) continue;
        site_remove(site.address, at_found_site, &site);
        site = {};
        s_found_count--;
    }
}

void judge(u32 address, u32 word) {
    const u32 first = address < REACH * 4 ? 0 : address - REACH * 4;
    const u32 end = std::min(address + REACH * 4 + 4, g_psx_ram_size);
    u32 words[2 * REACH + 1];
    const int count = int(end - first) / 4, index = int(address - first) / 4;
    memcpy(words, g_psx_ram + first, size_t(count) * 4);
    const bool is_branch = word >> 26 == OP_REGIMM;
    if (is_branch && !psx_ws_cull_bltz_at(words, count, index)) return;
    if (psx_ws_func_has_screen_cull(words, count)) add_found(address, word);
}

} // namespace

void gpu_ws_set_auto_hooks(int cull, int backdrop) {
    s_finds_culls = cull != 0;
    s_finds_backdrops = backdrop != 0;
    if (backdrop) log_info("[widescreen] auto_backdrop finds no places: list them in [widescreen.backdrop] x_sites");
}

void ws_find_culls() {
    if (s_found_count) forget_changed();
    if (!s_finds_culls || !g_ws_on) return;
    const u32 size = g_psx_ram_size / PARTS, start = s_part++ % PARTS * size;
    for (u32 address = start; address < start + size; address += 4) {
        const u32 word = word_at(address), opcode = word >> 26;
        const bool compares = (opcode == OP_SLTI || opcode == OP_SLTIU) && s_widths.has(word & 0xFFFF);
        if (compares || (word & 0xFC1F0000) == u32(OP_REGIMM) << 26) judge(address, word);
    }
}

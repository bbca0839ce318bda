// Helpers for tests that run small guest programs: a machine with an empty BIOS image, and functions that encode instructions.
#pragma once

#include "runtime/core/run_loop.h"
#include "runtime/host/machine.h"
#include "runtime/memory/memory.h"

#include <cstdio>
#include <cstdlib>
#include <initializer_list>
#include <unistd.h>

inline CPUState* power_on() {
    char path[] = "/tmp/empty_bios_XXXXXX";
    int file = mkstemp(path);
    if (ftruncate(file, BIOS_ROM_BYTES)) perror("bios image");
    close(file);
    CPUState* cpu = machine_init(path, nullptr);
    unlink(path);
    return cpu;
}

namespace mips {
enum Reg : u32 { ZERO, AT, V0, V1, A0, A1, T0 = 8, T1, T2, S0 = 16, K0 = 26, K1, GP, SP, FP, RA };
enum Cop0 : u32 { SR = 12, CAUSE = 13, EPC = 14 };

constexpr u32 imm_op(u32 op, u32 rs, u32 rt, i32 imm) { return op << 26 | rs << 21 | rt << 16 | (imm & 0xFFFF); }
constexpr u32 NOP = 0;
constexpr u32 RFE = 0x42000010;
constexpr u32 SYSCALL = 12;
constexpr u32 lui(u32 rt, i32 imm) { return imm_op(15, 0, rt, imm); }
constexpr u32 ori(u32 rt, u32 rs, i32 imm) { return imm_op(13, rs, rt, imm); }
constexpr u32 addiu(u32 rt, u32 rs, i32 imm) { return imm_op(9, rs, rt, imm); }
constexpr u32 lw(u32 rt, i32 offset, u32 base) { return imm_op(35, base, rt, offset); }
constexpr u32 sw(u32 rt, i32 offset, u32 base) { return imm_op(43, base, rt, offset); }
// Distances of branches are counted in instructions, starting at the delay slot.
constexpr u32 bne(u32 rs, u32 rt, i32 distance) { return imm_op(5, rs, rt, distance); }
constexpr u32 beq(u32 rs, u32 rt, i32 distance) { return imm_op(4, rs, rt, distance); }
constexpr u32 j(u32 target) { return 2u << 26 | (target >> 2 & 0x3FFFFFF); }
constexpr u32 jr(u32 rs) { return rs << 21 | 8; }
constexpr u32 mfc0(u32 rt, u32 rd) { return 0x40000000 | rt << 16 | rd << 11; }
constexpr u32 mtc0(u32 rt, u32 rd) { return 0x40800000 | rt << 16 | rd << 11; }
} // namespace mips

// Writes code to guest RAM. Returns the address after it.
inline u32 place(u32 address, std::initializer_list<u32> words) {
    for (u32 word : words) {
        psx_host_write_word(address, word);
        address += 4;
    }
    return address;
}

inline void run_from(CPUState* cpu, u32 pc) {
    psx_scheduler_resume_at(pc);
    psx_scheduler_run(cpu);
}

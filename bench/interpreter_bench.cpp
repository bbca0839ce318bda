// Measures how many guest instructions per second the interpreter runs with exact guest time. The program is an integer mix of
// loads, stores, arithmetic, branches and calls over 16 KiB of data.
#include "runtime/core/dispatch.h"
#include "runtime/interpreter/interpreter.h"
#include "tests/guest_rig.h"

#include <benchmark/benchmark.h>

using namespace mips;

enum : u32 { CODE = 0x80010000, DATA = 0x80020000, DATA_BYTES = 0x4000 };
enum : u32 { T3 = 11, T4, T5, T6, T7, S1 = 17, S2 };

static constexpr u32 three(u32 function, u32 rd, u32 rs, u32 rt) { return rs << 21 | rt << 16 | rd << 11 | function; }
static constexpr u32 shift(u32 function, u32 rd, u32 rt, u32 by) { return rt << 16 | rd << 11 | by << 6 | function; }
static constexpr u32 addu(u32 rd, u32 rs, u32 rt) { return three(33, rd, rs, rt); }
static constexpr u32 or_(u32 rd, u32 rs, u32 rt) { return three(37, rd, rs, rt); }
static constexpr u32 xor_(u32 rd, u32 rs, u32 rt) { return three(38, rd, rs, rt); }
static constexpr u32 sll(u32 rd, u32 rt, u32 by) { return shift(0, rd, rt, by); }
static constexpr u32 srl(u32 rd, u32 rt, u32 by) { return shift(2, rd, rt, by); }
static constexpr u32 lbu(u32 rt, i32 offset, u32 base) { return imm_op(36, base, rt, offset); }
static constexpr u32 jal(u32 target) { return 3u << 26 | (target >> 2 & 0x3FFFFFF); }

// Places a program that does three things for each word of the data: it mixes the word into a running hash, adds up one of its
// bytes if the hash's low byte is below 64, and calls a function that updates a table.
static void place_program() {
    u32 table_update = place(CODE, {lui(S0, DATA >> 16),
                                    ori(S1, S0, DATA_BYTES), // start and end of the data
                                    lw(T0, 0, S0),
                                    NOP,
                                    xor_(T1, T0, T2),
                                    sll(T3, T1, 5), // hash = rotate(word ^ hash, 5)
                                    srl(T4, T1, 27),
                                    or_(T2, T3, T4),
                                    imm_op(12, T2, T5, 0xFF),
                                    imm_op(11, T5, T6, 64),
                                    beq(T6, ZERO, 4),
                                    addiu(S2, S2, 1),
                                    lbu(T7, 1, S0),
                                    NOP,
                                    addu(V0, V0, T7),
                                    jal(CODE + 4 * 22),
                                    addu(A0, T2, ZERO),
                                    addiu(S0, S0, 4),
                                    bne(S0, S1, -17),
                                    sw(T2, -4, S0),
                                    jr(ZERO),
                                    NOP});
    place(table_update, {srl(V1, A0, 24), sll(V1, V1, 2), lui(A1, (DATA + 0x10000) >> 16), addu(A1, A1, V1), lw(V1, 0, A1), NOP,
                         addu(V1, V1, A0), jr(RA), sw(V1, 0, A1)});
}

static void run_program(CPUState* cpu) {
    cpu->gpr[T2] = 1;
    run_from(cpu, CODE);
}

static u64 count_instructions(CPUState* cpu) {
    u64 before = g_dirty_ram_insns_run;
    g_psx_slow_access |= SLOW_WATCH; // runs and counts instructions one at a time
    run_program(cpu);
    g_psx_slow_access &= ~(u32)SLOW_WATCH;
    return g_dirty_ram_insns_run - before;
}

// Places a program that loads the two words of a vertex into the geometry engine, projects it, and stores two results.
static void place_geometry_program() {
    constexpr u32 LWC2 = 50, SWC2 = 58, RTPS = 0x4A180001;
    place(CODE, {lui(S0, DATA >> 16), ori(S1, S0, DATA_BYTES), imm_op(LWC2, S0, 0, 0), imm_op(LWC2, S0, 1, 4), NOP, NOP, RTPS,
                 imm_op(SWC2, S0, 14, 8), 0x48009800 | T0 << 16, NOP, sw(T0, 12, S0), addiu(S0, S0, 16), bne(S0, S1, -11), NOP,
                 jr(ZERO), NOP});
}

static void measure(benchmark::State& state, void (*place_it)()) {
    CPUState* cpu = power_on();
    cpu->cop0[SR] |= 1 << 30; // turns the geometry engine on, as the kernel does
    place_it();
    u64 instructions = count_instructions(cpu);
    for (auto _ : state) run_program(cpu);
    state.SetItemsProcessed((i64)(instructions * state.iterations()));
}
static void interpreter_integer_mix(benchmark::State& state) { measure(state, place_program); }
BENCHMARK(interpreter_integer_mix);
static void interpreter_geometry(benchmark::State& state) { measure(state, place_geometry_program); }
BENCHMARK(interpreter_geometry);

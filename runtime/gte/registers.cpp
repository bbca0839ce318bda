// Geometry engine: register transfers.
#include "runtime/gte/gte.h"
#include "runtime/gte/view.h"
#include "runtime/precision/precision.h"

#include <bit>

namespace {

constexpr u32 CTRL_16_BIT = 0x6C101010; // has a bit for each control register with a signed half

u32 sign_extended(u32 value) { return u32(i32(i16(value))); }

u32 leading_bits(u32 value) { return u32(std::countl_zero(i32(value) < 0 ? ~value : value)); }

u32 with_summary(u32 flag) {
    flag &= 0x7FFFF000;
    return flag & FLAG_ERROR_CAUSES ? flag | FLAG_ERROR : flag;
}

} // namespace

u32 gte_read_data(CPUState* cpu, u32 reg) { return reg < 32 ? cpu->gte_data[reg] : 0; }

u32 gte_read_ctrl(CPUState* cpu, u32 reg) { return reg < 32 ? cpu->gte_ctrl[reg] : 0; }

void gte_write_data(CPUState* cpu, u32 reg, u32 value) {
    u32* data = cpu->gte_data;
    if (g_pgxp_active) {
        gte_forget_zero_area();
        if (reg >= SXY0 && reg <= SXYP && !g_gte_replay) pgxp_gte_reg_written(reg, value);
    }
    switch (reg) {
    case 1:
    case 3:
    case 5:
    case IR0: data[reg] = sign_extended(value); break;
    case IR1:
    case IR1 + 1:
    case IR1 + 2:
        data[reg] = sign_extended(value);
        gte_derive_color(data);
        break;
    case OTZ:
    case SZ0:
    case SZ1:
    case SZ2:
    case SZ3: data[reg] = value & 0xFFFF; break;
    case SXY2: data[SXY2] = data[SXYP] = value; break;
    case SXYP: gte_push_screen(data, value); break;
    case IRGB:
        for (int i = 0; i < 3; i++) data[IR1 + i] = ((value >> (5 * i)) & 31) << 7;
        data[IRGB] = data[ORGB] = value & 0x7FFF;
        break;
    case ORGB:
    case LZCR: break; // these registers are read-only
    case LZCS:
        data[LZCS] = value;
        data[LZCR] = leading_bits(value);
        break;
    default:
        if (reg < 32) data[reg] = value;
    }
}

void gte_write_ctrl(CPUState* cpu, u32 reg, u32 value) {
    if (reg >= 32) return;
    if (g_pgxp_active) gte_forget_zero_area();
    if (reg == FLAG)
        value = with_summary(value);
    else if (CTRL_16_BIT >> reg & 1)
        value = sign_extended(value);
    cpu->gte_ctrl[reg] = value;
}

void gte_canonicalize_cpu_state(CPUState* cpu) {
    // Writing a register's own value back normalizes it. The two registers with side effects are left out.
    for (u32 reg = 0; reg < 32; reg++) {
        if (reg != SXYP && reg != IRGB) gte_write_data(cpu, reg, cpu->gte_data[reg]);
        gte_write_ctrl(cpu, reg, cpu->gte_ctrl[reg]);
    }
    gte_precision_timeline_invalidate();
}

// Geometry engine: the command set, except the perspective transformation.
#include "common/log.h"
#include "runtime/core/latency.h"
#include "runtime/gte/gte.h"
#include "runtime/gte/view.h"
#include "runtime/precision/precision.h"

namespace {

enum Opcode {
    RTPS = 0x01,
    NCLIP = 0x06,
    OP = 0x0C,
    DPCS = 0x10,
    INTPL = 0x11,
    MVMVA = 0x12,
    NCDS = 0x13,
    CDP = 0x14,
    NCDT = 0x16,
    NCCS = 0x1B,
    CC = 0x1C,
    NCS = 0x1E,
    NCT = 0x20,
    SQR = 0x28,
    DCPL = 0x29,
    DPCT = 0x2A,
    AVSZ3 = 0x2D,
    AVSZ4 = 0x2E,
    RTPT = 0x30,
    GPF = 0x3D,
    GPL = 0x3E,
    NCCT = 0x3F,
};

i32 ir(const GteOp& op, int i) { return i32(op.data[IR1 + i]); }

i32 color(u32 rgb, int i) { return i32(rgb >> (8 * i) & 0xFF); }

void set_mac_and_ir(GteOp& op, int i, i64 sum) {
    const i32 mac = i32(sum >> op.shift);
    op.data[MAC1 + i] = u32(mac);
    op.data[IR1 + i] = u32(gte_clamp(op, mac, op.ir_floor, 0x7FFF, FLAG_IR1 >> i));
}

void set_mac_and_ir(GteOp& op, const GteSums& sums) {
    for (int i = 0; i < 3; i++) set_mac_and_ir(op, i, sums.row[i]);
}

// Adds MAC1..MAC3 to the queue of the last three colors. The code byte always comes from RGBC.
void push_color(GteOp& op) {
    u32 rgb = op.data[RGBC] & 0xFF000000;
    for (int i = 0; i < 3; i++) rgb |= u32(gte_clamp(op, i32(op.data[MAC1 + i]) >> 4, 0, 0xFF, FLAG_RED >> i)) << (8 * i);
    op.data[RGB0] = op.data[RGB1];
    op.data[RGB1] = op.data[RGB2];
    op.data[RGB2] = rgb;
}

// Computes how much of each light falls on a surface with this normal.
void light(GteOp& op, int vector) {
    const GteHalf* v = gte_halves(op.data + VXY0 + 2 * vector);
    set_mac_and_ir(op, gte_transform(op, gte_halves(op.ctrl + LIGHT), v[0], v[1], v[2], nullptr));
}

// Turns the amounts of light in IR1..IR3 into their color, and adds the background's.
void light_color(GteOp& op) {
    set_mac_and_ir(op,
                   gte_transform(op, gte_halves(op.ctrl + LIGHT_COLOR), ir(op, 0), ir(op, 1), ir(op, 2), op.ctrl + BACKGROUND));
}

GteSums surface_color(const GteOp& op) {
    GteSums sums;
    for (int i = 0; i < 3; i++) sums.row[i] = i64(color(op.data[RGBC], i) * ir(op, i)) * 16;
    return sums;
}

// Moves a color towards the far color by IR0.
void depth_cue(GteOp& op, const GteSums& near) {
    const i32 factor = i32(op.data[IR0]);
    for (int i = 0; i < 3; i++) {
        const i64 way = gte_wrap44(op, i64(i32(op.ctrl[FAR_COLOR + i])) * 4096 - near.row[i], i);
        const i32 step = gte_clamp(op, i32(way >> op.shift), -0x8000, 0x7FFF, FLAG_IR1 >> i);
        set_mac_and_ir(op, i, near.row[i] + i64(step) * factor);
    }
}

void depth_cue_color(GteOp& op, u32 rgb) {
    GteSums near;
    for (int i = 0; i < 3; i++) near.row[i] = i64(color(rgb, i)) << 16;
    depth_cue(op, near);
    push_color(op);
}

void shade_plain(GteOp& op, int vector) {
    light(op, vector);
    light_color(op);
    push_color(op);
}

void shade_surface(GteOp& op, int vector) {
    light(op, vector);
    light_color(op);
    set_mac_and_ir(op, surface_color(op));
    push_color(op);
}

void shade_surface_with_depth(GteOp& op, int vector) {
    light(op, vector);
    light_color(op);
    depth_cue(op, surface_color(op));
    push_color(op);
}

void for_three_vectors(GteOp& op, void (*shade)(GteOp&, int)) {
    for (int vector = 0; vector < 3; vector++) shade(op, vector);
}

void interpolate(GteOp& op) {
    GteSums near;
    for (int i = 0; i < 3; i++) near.row[i] = i64(ir(op, i)) * 4096;
    depth_cue(op, near);
    push_color(op);
}

void outer_product(GteOp& op) {
    const GteHalf* m = gte_halves(op.ctrl + ROTATION);
    const i64 d1 = m[0], d2 = m[4], d3 = m[8];
    const i32 x = ir(op, 0), y = ir(op, 1), z = ir(op, 2);
    set_mac_and_ir(op, {z * d2 - y * d3, x * d3 - z * d1, y * d1 - x * d2});
}

// Reports a product of matrix and vector to precise geometry.
void note_product(const GteOp& op, u32 command, const GteHalf* matrix, const i32 v[3], const u32* translation) {
    if (!g_pgxp_active || g_gte_replay) return;
    PGXPMvmva note = {command >> 17 & 3, command >> 15 & 3, command >> 13 & 3, u32(op.shift), {}, {}, {}, {}, op.flag};
    for (int i = 0; i < 9; i++) note.operands[i] = matrix[i];
    for (int i = 0; i < 3; i++) {
        note.operands[9 + i] = i16(v[i]);
        note.terms[i] = translation ? i64(i32(translation[i])) * 4096 : 0;
        note.mac[i] = op.data[MAC1 + i];
        note.ir[i] = op.data[IR1 + i];
    }
    pgxp_gte_mvmva(&note);
}

void matrix_vector(GteOp& op, u32 command) {
    const u32 matrix_choice = command >> 17 & 3, vector_choice = command >> 15 & 3;
    const u32 translation_choice = command >> 13 & 3;

    const GteHalf* matrix = gte_halves(op.ctrl + 8 * matrix_choice);
    // There is no fourth matrix. The chip multiplies by the values that are on its buses instead.
    i16 leftovers[9];
    if (matrix_choice == 3) {
        const GteHalf* rotation = gte_halves(op.ctrl + ROTATION);
        const i16 red = i16(color(op.data[RGBC], 0) << 4);
        leftovers[0] = i16(-red);
        leftovers[1] = red;
        leftovers[2] = i16(op.data[IR0]);
        std::fill_n(leftovers + 3, 3, rotation[2]);
        std::fill_n(leftovers + 6, 3, rotation[4]);
        matrix = leftovers;
    }

    i32 v[3] = {ir(op, 0), ir(op, 1), ir(op, 2)};
    if (vector_choice < 3) std::copy_n(gte_halves(op.data + VXY0 + 2 * vector_choice), 3, v);

    if (translation_choice == 2) {
        // The far color and the first product only affect the error flags.
        for (int i = 0; i < 3; i++) {
            const GteHalf* m = matrix + 3 * i;
            const i64 lost = gte_wrap44(op, i64(i32(op.ctrl[FAR_COLOR + i])) * 4096 + m[0] * v[0], i);
            gte_clamp(op, i32(lost >> op.shift), -0x8000, 0x7FFF, FLAG_IR1 >> i);
            set_mac_and_ir(op, i, i64(m[1] * v[1]) + m[2] * v[2]);
        }
        return note_product(op, command, matrix, v, nullptr);
    }
    static constexpr int TRANSLATIONS[] = {TRANSLATION, BACKGROUND};
    const u32* translation = translation_choice < 2 ? op.ctrl + TRANSLATIONS[translation_choice] : nullptr;
    set_mac_and_ir(op, gte_transform(op, matrix, v[0], v[1], v[2], translation));
    note_product(op, command, matrix, v, translation);
}

void general_interpolation(GteOp& op, bool with_base) {
    const i32 factor = i32(op.data[IR0]);
    for (int i = 0; i < 3; i++) {
        i64 sum = i64(factor) * ir(op, i);
        if (with_base) sum = gte_wrap44(op, sum + (i64(i32(op.data[MAC1 + i])) << op.shift), i);
        set_mac_and_ir(op, i, sum);
    }
    push_color(op);
}

// Computes the winding of the last three screen positions, as twice the signed area of their triangle.
void facing(const CPUState* cpu, GteOp& op) {
    const GteHalf* p = gte_halves(op.data + SXY0);
    const i64 area = i64(p[0]) * (p[3] - p[5]) + i64(p[2]) * (p[5] - p[1]) + i64(p[4]) * (p[1] - p[3]);
    gte_check_mac0(op, area);
    op.data[MAC0] = u32(g_pgxp_active ? gte_facing(cpu, i32(area)) : i32(area));
}

void average_depth(GteOp& op, i32 factor, u32 sum) {
    const i64 average = i64(factor) * sum;
    gte_check_mac0(op, average);
    op.data[MAC0] = u32(average);
    op.data[OTZ] = u32(gte_clamp(op, i32(average >> 12), 0, 0xFFFF, FLAG_DEPTH));
}

void square(GteOp& op) {
    for (int i = 0; i < 3; i++) set_mac_and_ir(op, i, i64(ir(op, i)) * ir(op, i));
}

void project_as_seen(CPUState* cpu, GteOp& op, int vertices) {
    const bool is_followed = (g_pgxp_active || g_gte_correction) && !g_gte_replay;
    if (g_gte_view_changed || (is_followed && (pgxp_preserve_projection() || pgxp_projection_tracking())))
        gte_project_changed(cpu, op, vertices);
    else
        (is_followed ? gte_project_followed : gte_project)(op, vertices);
}

void project(CPUState* cpu, GteOp& op, u32 command, int vertices) {
    if (!g_psx_projection_command) [[likely]]
        return project_as_seen(cpu, op, vertices);
    u32 view[LIGHT];
    std::copy_n(cpu->gte_ctrl, LIGHT, view);
    const bool changed = g_psx_projection_command(cpu, command);
    project_as_seen(cpu, op, vertices);
    if (changed) std::copy_n(view, LIGHT, cpu->gte_ctrl);
}

void warn_unknown(u32 command) {
    static bool s_warned;
    if (s_warned) return;
    s_warned = true;
    log_warn("unknown geometry command 0x%07X ignored", unsigned(command));
}

} // namespace

int (*g_psx_projection_command)(CPUState* cpu, u32 command);

u64 g_gte_commands;

void psx_hle_gte_execute(CPUState* cpu, u32 command) {
    g_gte_commands++;
    GteOp op(cpu, command);
    const u32* data = op.data;
    switch (command & 0x3F) {
    case RTPS: project(cpu, op, command, 1); break;
    case RTPT: project(cpu, op, command, 3); break;
    case NCLIP: facing(cpu, op); break;
    case OP: outer_product(op); break;
    case DPCS: depth_cue_color(op, data[RGBC]); break;
    case DPCT:
        for (int i = 0; i < 3; i++) depth_cue_color(op, data[RGB0]);
        break;
    case INTPL: interpolate(op); break;
    case MVMVA: matrix_vector(op, command); break;
    case NCS: shade_plain(op, 0); break;
    case NCT: for_three_vectors(op, shade_plain); break;
    case NCCS: shade_surface(op, 0); break;
    case NCCT: for_three_vectors(op, shade_surface); break;
    case NCDS: shade_surface_with_depth(op, 0); break;
    case NCDT: for_three_vectors(op, shade_surface_with_depth); break;
    case CC:
        light_color(op);
        set_mac_and_ir(op, surface_color(op));
        push_color(op);
        break;
    case CDP:
        light_color(op);
        depth_cue(op, surface_color(op));
        push_color(op);
        break;
    case DCPL:
        depth_cue(op, surface_color(op));
        push_color(op);
        break;
    case SQR: square(op); break;
    case AVSZ3: average_depth(op, i32(op.ctrl[ZSF3]), data[SZ1] + data[SZ2] + data[SZ3]); break;
    case AVSZ4: average_depth(op, i32(op.ctrl[ZSF4]), data[SZ0] + data[SZ1] + data[SZ2] + data[SZ3]); break;
    case GPF: general_interpolation(op, false); break;
    case GPL: general_interpolation(op, true); break;
    default: warn_unknown(command);
    }
    if (g_pgxp_active) {
        if ((command & 0x3F) != NCLIP) gte_forget_zero_area();
        pgxp_gte_op_end(command & 0x3F);
    }
    gte_derive_color(op.data);
    cpu->gte_ctrl[FLAG] = op.flag & FLAG_ERROR_CAUSES ? op.flag | FLAG_ERROR : op.flag;
}

void gte_execute(CPUState* cpu, u32 command) {
    psx_hle_gte_execute(cpu, command);
    psx_gte_set(cpu, psx_gte_cmd_latency(command));
}

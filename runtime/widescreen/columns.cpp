// Supports backgrounds that are stored as a ring of columns. Makes the game draw more of these columns, and fills those that
// the game itself wouldn't fill.
#include "runtime/widescreen/columns.h"

#include "runtime/memory/memory.h"
#include "runtime/render/backend.h"
#include "runtime/widescreen/primitives.h"
#include "runtime/widescreen/views_local.h"
#include "runtime/widescreen/widescreen_local.h"

#include <algorithm>

namespace {

bool s_freshfix = true, s_clears_reveal;
i32 s_refill_cols;

// --- How many extra columns ---

bool streams() { return !g_bg2d.host_size && ws_native_wide_active() && ws_disp_w() <= WIDEST_LAYOUT; }

struct More {
    i32 left = 0, right = 0;
};
More more_columns() {
    if (!streams()) return {};
    const WidescreenView view = ws_bg2d_layer_view(u32(g_ws_seen.layer));
    return {view.left > 0 ? (view.left + 15) / 16 : 0, (view.right + 15) / 16};
}

// --- The game's map of blocks, 16 x 16 cells of 16 x 16 pixels each ---

enum : i32 { CELL = 16, PAGE = 256, RING_ROWS = 32 };

struct Ring {
    u32 base;
    u32 columns;
    u32 cell(i32 row, i32 column) const { return base + (u32(row % RING_ROWS) * columns + (u32(column) & (columns - 1))) * 2; }
};

struct Layer {
    u32 number;
    Bg2dLayer record;
    i32 x, y; // position of the layer's camera
    Ring ring;
    i32 first_row, rows; // the rows that the screen shows
};

Layer read_layer(u32 number) {
    enum : u32 { HAS_OWN_CAMERA = 0x80 };
    const Bg2dLayout& layout = g_bg2d.layout;
    Layer l = {number, ws_bg2d_read_layer(number), 0, 0, {}, 0, 0};
    l.x = l.record.x;
    l.y = l.record.y;
    if (g_bg2d.parent_links && !(l.record.parent & HAS_OWN_CAMERA) && l.record.parent < layout.layer_count) {
        const Bg2dLayer parent = ws_bg2d_read_layer(l.record.parent);
        l.x += parent.x;
        l.y += parent.y;
    }
    l.ring = {layout.ring_base + number * layout.ring_cols * RING_ROWS * 2, layout.ring_cols};
    l.first_row = std::max(l.y - CELL, 0) / CELL;
    l.rows = l.y < CELL ? 17 : 18;
    return l;
}

// A column of a layer, and the place where the game keeps the column's cells.
struct Column {
    enum Kind { LEFT_OF_ALL, IS_THERE, STAYS, NO_MAP } kind;
    i32 ring, page;
    u32 map, blocks; // addresses
    u32 map_width;

    u32 cell(i32 row) const {
        const u32 block = psx_guest_read_byte(map + u32(row / CELL) * map_width + u32(page));
        return psx_guest_read_half(blocks + block * 512 + u32(row % CELL) * 32 + u32(ring & 15) * 2);
    }
};

Column find_column(const Layer& l, i32 number) {
    enum : u32 { MAP = 0x1F800004, BLOCKS = 0x1F800008 };
    const i32 x = l.x + CELL * number, first = i32(l.record.first), last = i32(l.record.last);
    Column c = {Column::IS_THERE, x / CELL, x / PAGE, 0, 0, 0};
    if (x < 0) return {Column::LEFT_OF_ALL, l.x / CELL + number, 0, 0, 0, 0};
    if (x < first * PAGE || (c.page > last && l.x >= (last + 1) * PAGE)) return {Column::STAYS, 0, 0, 0, 0, 0};
    if (c.page > last) c.page -= last - first + 1;
    c.map_width = psx_guest_read_byte(g_bg2d.layout.map_size_addr);
    c.map = psx_guest_read_word(MAP);
    c.blocks = psx_guest_read_word(BLOCKS);
    if (!c.map || !c.blocks || !c.map_width) return {Column::NO_MAP, 0, 0, 0, 0, 0};
    c.map += l.number * psx_guest_read_half(g_bg2d.layout.layer_stride_addr);
    return c;
}

// --- Filling them ---

void fill_column(const Layer& l, const Column& c) {
    for (i32 row = l.first_row; row < l.first_row + l.rows; row++)
        psx_host_write_half(l.ring.cell(row, c.ring), c.kind == Column::LEFT_OF_ALL ? 0 : c.cell(row));
}

void refill() {
    s_refill_cols = 0;
    for (u32 i = 0; i < g_bg2d.layout.layer_count; i++) {
        const Layer l = read_layer(i);
        const WidescreenView view = ws_bg2d_layer_view(i);
        const i32 end = g_ws_seen.native_cols + (view.right + 15) / 16;
        for (i32 number = -((view.left + 15) / 16); number < end; number++) {
            const Column c = find_column(l, number);
            if (c.kind == Column::LEFT_OF_ALL || c.kind == Column::IS_THERE) fill_column(l, c);
            s_refill_cols += c.kind == Column::IS_THERE || c.kind == Column::STAYS;
        }
    }
}

// Refills the columns once per frame, before the game asks for the first one.
void refill_once() {
    if (g_ws_seen.refill_frame == ws_frame()) return;
    g_ws_seen.refill_frame = ws_frame();
    ws_view_refresh();
    psx_ws_qorv_bg_refill_all();
}

} // namespace

// --- What the game computes ---

u32 psx_ws_bg2d_startx(u32 x) { return x - u32(16 * more_columns().left); }
u32 psx_ws_bg2d_stream_left(u32 x) { return psx_ws_bg2d_startx(x); }
u32 psx_ws_bg2d_stream_right(u32 x) { return x + u32(16 * more_columns().right); }
u32 psx_ws_bg2d_startcol(u32 column, u32 mask) {
    refill_once();
    return (column - u32(more_columns().left)) & mask;
}
u32 psx_ws_bg2d_cols(i32 count) {
    g_ws_seen.native_cols = std::clamp(count, 0, i32(g_bg2d.layout.ring_cols)); // the guest may pass any value
    refill_once();
    const More more = more_columns();
    return u32(count + more.left + more.right);
}
int psx_ws_bg2d_undercap(i32 count, i32 cap) {
    const More more = more_columns();
    return count < (more.left + more.right > 0 ? g_bg2d.layout.packet_cap : cap);
}

u32 psx_ws_qorv_bg_startx(u32 x) { return psx_ws_bg2d_startx(x); }
u32 psx_ws_qorv_bg_stream_left(u32 x) { return psx_ws_bg2d_stream_left(x); }
u32 psx_ws_qorv_bg_stream_right(u32 x) { return psx_ws_bg2d_stream_right(x); }
u32 psx_ws_qorv_bg_startcol(u32 column) { return psx_ws_bg2d_startcol(column, 63); }
u32 psx_ws_qorv_bg_cols(i32 count) { return psx_ws_bg2d_cols(count); }
int psx_ws_qorv_bg_undercap(i32 count) { return psx_ws_bg2d_undercap(count, 1000); }
u32 psx_ws_qorv_bg_bufbase(u32 address) { return address; }

void psx_ws_qorv_bg_refill_all() {
    if (s_freshfix && streams() && ws_nw_offset() > 0) refill();
}

// Chooses whether to clear the margins when a new stage begins. Otherwise they still show the old stage.
void gpu_ws_set_clear_reveal(int on) { s_clears_reveal = on != 0; }
static void clear_margins() {
    for (int i = 0; i < g_ws_seen.fb_count; i++) gr_wide_clear_margins(g_ws_seen.fb_base[i], 0, 512, 0, 3);
}
void psx_ws_qorv_bg_stage_init() {
    if (!s_clears_reveal || g_ws.mode != WS_NATIVE_WIDE || g_ws_seen.stage_frame == ws_frame()) return;
    g_ws_seen.stage_frame = ws_frame();
    if (!g_bg2d.host_size) clear_margins();
}
void ws_display_turned_off() {
    if (s_clears_reveal && g_ws.mode == WS_NATIVE_WIDE) clear_margins();
}

// --- Diagnostics ---

int gpu_ws_qorv_set_freshfix(int on) { return s_freshfix = on != 0; }
int gpu_ws_qorv_freshfix_get() { return s_freshfix; }
int gpu_ws_qorv_refill_cols() { return s_refill_cols; }

int gpu_ws_qorv_validate(i32* wrong) {
    i32 total = 0, differ = 0;
    for (u32 i = 0; i < g_bg2d.layout.layer_count; i++) {
        const Layer l = read_layer(i);
        for (i32 number = 0; number < g_ws_seen.native_cols; number++) {
            const Column c = find_column(l, number);
            if (c.kind != Column::IS_THERE) continue;
            for (i32 row = l.first_row; row < l.first_row + l.rows; row++)
                differ += psx_guest_read_half(l.ring.cell(row, c.ring)) != c.cell(row);
            total += l.rows;
        }
    }
    if (wrong) *wrong = differ;
    return total;
}

// --- Sites ---

Bg2dSites g_ws_bg2d_sites;

void gpu_ws_bg2d_set_sites(const Bg2dSites& sites) {
    g_ws_bg2d_sites = sites;
    ws_sites_changed();
}

void ws_each_column_site(void (*visit)(u32 address)) {
    const Bg2dSites& s = g_ws_bg2d_sites;
    for (const u32 address : {s.count, s.startcol, s.startx, s.stream_left, s.stream_right, s.cap, s.init_function})
        if (address) visit(physical_address(address));
}

bool ws_column_answer(u32 pc, u32 value, i32 cap, u32* answer) {
    const auto is = [&](u32 site) { return site && physical_address(site) == physical_address(pc); };
    const Bg2dSites& s = g_ws_bg2d_sites;
    if (is(s.count))
        *answer = psx_ws_bg2d_cols(i32(value));
    else if (is(s.startcol))
        *answer = psx_ws_bg2d_startcol(value, g_bg2d.layout.ring_cols - 1);
    else if (is(s.startx))
        *answer = psx_ws_bg2d_startx(value);
    else if (is(s.stream_left))
        *answer = psx_ws_bg2d_stream_left(value);
    else if (is(s.stream_right))
        *answer = psx_ws_bg2d_stream_right(value);
    else if (is(s.cap))
        *answer = u32(psx_ws_bg2d_undercap(i32(value), cap));
    else
        return false;
    return true;
}

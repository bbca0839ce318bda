// The GPU's drawing port. It puts words together into commands, streams uploads into VRAM, and draws polylines as they arrive.
#include "runtime/gpu/diagnostics.h"
#include "runtime/gpu/dirty_rows.h"
#include "runtime/gpu/gpu_local.h"

#include <algorithm>
#include <array>
#include <cstdlib>
#include <cstring>

// Collects the pixels of the current upload, row by row. The renderer gets them when the upload is complete. If the mask test
// is on, the buffer starts with VRAM's old pixels.
static u16 s_upload_pixels[VRAM_PIXELS];
void (*g_gpu_upload_hook)(int x, int y, int w, int h);

// --- How long commands are ---

static constexpr int POLYLINE = -1;

static constexpr int word_count(u32 opcode) {
    const bool textured = opcode & 4, quad = opcode & 8, shaded = opcode & 16;
    switch (opcode >> 5) {
    case 0: return opcode == 0x02 ? 3 : 1;
    case 1: {
        const int corners = quad ? 4 : 3;
        return 1 + corners * (1 + textured) + (shaded ? corners - 1 : 0);
    }
    case 2: return opcode & 8 ? POLYLINE : shaded ? 4 : 3;
    case 3: return 2 + textured + ((opcode & 0x18) == 0);
    case 4: return 4;
    case 5:
    case 6: return 3;
    default: return opcode < 0xF0 || opcode == 0xFF ? 1 : 0;
    }
}

static constexpr auto WORD_COUNTS = [] {
    std::array<i8, 256> counts{};
    for (u32 opcode = 0; opcode < 256; opcode++) counts[opcode] = i8(word_count(opcode));
    return counts;
}();

int gpu_gp0_command_word_count(u8 opcode) { return WORD_COUNTS[opcode]; }

void gpu_set_gp0_source(u32 addr) { g_gpu.gp0_next_source_addr = addr; }

// --- Uploads ---

// Reads the position and size of a transfer from the command. A size of 0 means the full width or height of VRAM.
static void read_transfer_rectangle(u16* x, u16* y, u16* w, u16* h) {
    const u32 position = g_gpu.gp0_cmd_buf[1], size = g_gpu.gp0_cmd_buf[2];
    *x = position % VRAM_W;
    *y = (position >> 16) % VRAM_H;
    *w = size % VRAM_W ? size % VRAM_W : VRAM_W;
    *h = (size >> 16) % VRAM_H ? (size >> 16) % VRAM_H : VRAM_H;
}

// Reads the old pixels if the mask test is on, because those with the mask bit are kept. VRAM can't change there during the
// upload, so they are only read once.
static void fetch_masked_pixels() {
    const GpuState& g = g_gpu;
    if (g.check_mask_bit) gr_vram_transfer_out(g.vram_write_x, g.vram_write_y, g.vram_write_w, g.vram_write_h, s_upload_pixels);
}

void gp0_start_upload() {
    GpuState& g = g_gpu;
    read_transfer_rectangle(&g.vram_write_x, &g.vram_write_y, &g.vram_write_w, &g.vram_write_h);
    g.vram_write_col = g.vram_write_row = 0;
    g.vram_write_remaining = (g.vram_write_w * g.vram_write_h + 1) / 2;
    g.gp0_state = GP0_UPLOAD;
    gr_vram_upload_begin(g.vram_write_x, g.vram_write_y, g.vram_write_w, g.vram_write_h);
    fetch_masked_pixels();
    gpu_note_upload(g.vram_write_x, g.vram_write_y, g.vram_write_w, g.vram_write_h);
}

void gp0_resume_upload() {
    const GpuState& g = g_gpu;
    const bool open = g.gp0_state == GP0_UPLOAD;
    gr_vram_upload_set_open(open);
    if (open) gr_vram_transfer_out(g.vram_write_x, g.vram_write_y, g.vram_write_w, g.vram_write_h, s_upload_pixels);
}

void gp0_add_upload(u16* vram) {
    const GpuState& g = g_gpu;
    for (u32 row = 0; row <= g.vram_write_row && row < g.vram_write_h; row++) {
        const u32 count = row < g.vram_write_row ? g.vram_write_w : g.vram_write_col;
        const u32 before_edge = std::min<u32>(count, VRAM_W - g.vram_write_x);
        const u16* from = s_upload_pixels + row * g.vram_write_w;
        u16* to = vram + (g.vram_write_y + row) % VRAM_H * VRAM_W;
        std::copy_n(from, before_edge, to + g.vram_write_x);
        std::copy_n(from + before_edge, count - before_edge, to);
    }
}

// Passes the first w pixels of some of the upload's rows to the renderer.
static void hand_over(u32 first_row, u32 rows, u32 w) {
    const GpuState& g = g_gpu;
    if (!rows || !w) return;
    gr_vram_transfer_in(g.vram_write_x, int(g.vram_write_y + first_row), int(w), int(rows),
                        s_upload_pixels + first_row * g.vram_write_w);
}

static void finish_upload() {
    GpuState& g = g_gpu;
    hand_over(0, g.vram_write_h, g.vram_write_w);
    gr_vram_upload_set_open(0);
    if (g.display_depth && g.vram_write_w >= 256 && g.d24_present_hold <= 0)
        g.d24_upload_x1 = std::max(g.d24_upload_x1, std::min<u32>(g.vram_write_x + g.vram_write_w, VRAM_W));
    g.gp0_state = GP0_COMMAND;
    g.vram_write_remaining = 0;
    if (g_gpu_upload_hook) g_gpu_upload_hook(g.vram_write_x, g.vram_write_y, g.vram_write_w, g.vram_write_h);
}

static u16* next_upload_pixel() { return s_upload_pixels + g_gpu.vram_write_row * g_gpu.vram_write_w + g_gpu.vram_write_col; }

static void upload_pixel(u16 pixel) {
    GpuState& g = g_gpu;
    if (g_psx_vram_dirty_tracking) gpu_vram_dirty_mark_row_impl(g.vram_write_y + g.vram_write_row);
    u16* at = next_upload_pixel();
    if (!g.check_mask_bit || !(*at >> 15)) *at = pixel | (g.set_mask_bit ? 0x8000 : 0);
    if (++g.vram_write_col < g.vram_write_w) return;
    g.vram_write_col = 0;
    if (++g.vram_write_row >= g.vram_write_h) finish_upload();
}

static void upload_word(u32 word) {
    GpuState& g = g_gpu;
    gpu_note_transfer_word(g_gpu_upload_record, word);
    g.vram_write_remaining--;
    upload_pixel(u16(word));
    if (g.gp0_state == GP0_UPLOAD) upload_pixel(u16(word >> 16)); // the last word may hold only one pixel
}

// Takes as many words as fit into the current row without completing it. This is the fast path, which handles nearly all of an
// upload.
static u32 upload_within_row(const u8* words, u32 source, u32 count) {
    GpuState& g = g_gpu;
    if (g.gp0_state != GP0_UPLOAD || g.check_mask_bit || g.set_mask_bit || g_psx_vram_dirty_tracking || g_gpu_upload_record)
        return 0;
    const u32 taken = std::min(count, (g.vram_write_w - g.vram_write_col - 1u) / 2);
    if (!taken) return 0;
    std::memcpy(next_upload_pixel(), words, 4 * taken);
    gpu_set_gp0_source(source + 4 * (taken - 1));
    g.vram_write_col += 2 * taken;
    g.vram_write_remaining -= taken;
    g_gpu_counts.words += taken;
    return taken;
}

void gp0_start_download() {
    GpuState& g = g_gpu;
    read_transfer_rectangle(&g.vram_read_x, &g.vram_read_y, &g.vram_read_w, &g.vram_read_h);
    g.vram_read_col = g.vram_read_row = 0;
    g.vram_read_active = 1;
    gpu_note_download(g.vram_read_x, g.vram_read_y, g.vram_read_w, g.vram_read_h);
}

void gp0_abort() {
    GpuState& g = g_gpu;
    if (g.gp0_state == GP0_UPLOAD) {
        hand_over(0, g.vram_write_row, g.vram_write_w);
        hand_over(g.vram_write_row, 1, g.vram_write_col);
        gr_vram_upload_set_open(0);
    }
    g.gp0_state = GP0_COMMAND;
    g.gp0_words_collected = g.gp0_words_needed = 0;
    g.vram_write_remaining = 0;
}

// --- Polylines ---

static void start_polyline(u32 word) {
    GpuState& g = g_gpu;
    const u32 opcode = word >> 24;
    g.polyline_has_prev = 0;
    g.polyline_color = g.polyline_prev_c = word & 0xFFFFFF;
    g.polyline_semi_trans = word >> 25 & 1;
    g.gp0_state = opcode & 0x10 ? GP0_SHADED_POLYLINE : GP0_FLAT_POLYLINE;
    gp0_command_begins();
}

// Draws a line from the previous vertex, if there is one, and remembers this one.
static void polyline_vertex(u32 word, bool draw) {
    GpuState& g = g_gpu;
    Vertex at = parse_vertex(word);
    if (g_ws_on) {
        i32 x[] = {at.x, at.x}, y[] = {at.y, at.y};
        ws_place_line(x, y);
        at = {x[0], y[0]};
    }
    const Vertex from = {g.polyline_prev_x, g.polyline_prev_y}, to = with_offset(at);
    const u32 command = g.polyline_semi_trans << 25;
    GpuShape shape = gpu_shape(GpuShape::LINE, &command);
    shape.shaded = g.gp0_state == GP0_SHADED_POLYLINE;
    GpuCorner &first = shape.corner[0], &last = shape.corner[1];
    first.x = from.x, first.y = from.y, first.color = g.polyline_prev_c;
    last.x = to.x, last.y = to.y, last.color = g.polyline_color;
    if (draw && std::abs(to.x - from.x) <= MAX_PRIMITIVE_WIDTH && std::abs(to.y - from.y) <= MAX_PRIMITIVE_HEIGHT &&
        frame_has_room(line_pixels(from, to)))
        gr_draw(shape);
    g.polyline_prev_x = to.x;
    g.polyline_prev_y = to.y;
    g.polyline_prev_c = g.polyline_color;
}

// Handles the next word of a flat polyline. The first two words are always vertices, even if they look like the terminator.
static void flat_polyline_word(u32 word) {
    GpuState& g = g_gpu;
    if (g.polyline_has_prev > 1 && gpu_ends_polyline(word)) {
        g.gp0_state = GP0_COMMAND;
        return;
    }
    polyline_vertex(word, g.polyline_has_prev > 0);
    if (g.polyline_has_prev < 2) g.polyline_has_prev++;
}

// Handles the next word of a shaded polyline. polyline_has_prev says what the word is: 0 for the first vertex, 1 for a color, 2
// for a vertex, and 3 for a color or the terminator.
static void shaded_polyline_word(u32 word) {
    GpuState& g = g_gpu;
    switch (g.polyline_has_prev) {
    case 0:
        polyline_vertex(word, false);
        g.polyline_has_prev = 1;
        break;
    case 2:
        polyline_vertex(word, true);
        g.polyline_has_prev = 3;
        break;
    default:
        if (g.polyline_has_prev == 3 && gpu_ends_polyline(word)) {
            g.gp0_state = GP0_COMMAND;
            break;
        }
        g.polyline_color = word & 0xFFFFFF;
        g.polyline_has_prev = 2;
    }
}

// --- The drawing port ---

static void start_command(u32 word) {
    GpuState& g = g_gpu;
    const u32 opcode = word >> 24;
    const int words = WORD_COUNTS[opcode];
    if (words == 0) gpu_unknown_command("GP0 unknown", opcode, word);
    g.gp0_cmd_buf[0] = word;
    g.gp0_cmd_source_addr = g.gp0_next_source_addr;
    g.gp0_words_collected = 1;
    g.gp0_words_needed = std::max(words, 1); // a polyline can have any length, so its corners are drawn as they arrive
    if (words == POLYLINE)
        start_polyline(word);
    else if (words == 1)
        gp0_execute_command();
    else
        g.gp0_state = GP0_PARAMETER;
}

static void parameter(u32 word) {
    GpuState& g = g_gpu;
    g.gp0_cmd_buf[g.gp0_words_collected++] = word;
    if (g.gp0_words_collected < g.gp0_words_needed) return;
    // The state changes before the command runs, because the command may start an upload.
    g.gp0_state = GP0_COMMAND;
    gp0_execute_command();
}

void gpu_write_gp0(u32 word) {
    g_gpu_counts.words++;
    switch (g_gpu.gp0_state) {
    case GP0_COMMAND: return start_command(word);
    case GP0_PARAMETER: return parameter(word);
    case GP0_UPLOAD: return upload_word(word);
    case GP0_FLAT_POLYLINE: return flat_polyline_word(word);
    case GP0_SHADED_POLYLINE: return shaded_polyline_word(word);
    }
}

// Executes the command at `words` if all of its words have arrived. Returns how many words the command has, or 0 if it wasn't
// executed.
static u32 whole_command(const u8* words, u32 source, u32 count) {
    GpuState& g = g_gpu;
    const int needed = WORD_COUNTS[words[3]]; // the opcode is a word's highest byte
    if (g.gp0_state != GP0_COMMAND || needed < 1 || u32(needed) > count) return 0;
    std::memcpy(g.gp0_cmd_buf, words, 4 * u32(needed));
    g.gp0_cmd_source_addr = source;
    g.gp0_next_source_addr = source + 4 * u32(needed - 1);
    g.gp0_words_collected = g.gp0_words_needed = needed;
    g_gpu_counts.words += u32(needed);
    gp0_execute_command();
    return u32(needed);
}

static u32 single_word(const u8* words, u32 source) {
    u32 word;
    std::memcpy(&word, words, sizeof word);
    gpu_set_gp0_source(source);
    gpu_write_gp0(word);
    return 1;
}

void gpu_write_gp0_words(const u8* words, u32 source, u32 count) {
    while (count) {
        u32 taken = whole_command(words, source, count);
        if (!taken) taken = upload_within_row(words, source, count);
        if (!taken) taken = single_word(words, source);
        words += 4 * taken;
        source += 4 * taken;
        count -= taken;
    }
}

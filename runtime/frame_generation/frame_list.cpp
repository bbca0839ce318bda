#include "runtime/frame_generation/frame_list.h"

#include "runtime/frame_generation/generator.h"
#include "runtime/opengl/gl_thread.h"

#include <cstring>
#include <utility>

FgHistory g_fg_history;

namespace {

// A triangle of the current frame, with positions in VRAM.
struct Capture {
    FgPrim prim;
    VramRect area;
};

} // namespace

static FgList s_lists[4];
static FgList* s_current = &s_lists[0];
static const FgList* s_kept[2];
static std::vector<Capture> s_captures;
static VramRect s_drawn;      // the part of the display buffer that the current frame has drawn to
static DrawnPages s_replaced; // textures that were changed after the frame had used them
static bool s_draws_kept_texture;
static bool s_partial; // set if the current list began in the middle of a frame

constexpr size_t DISPLAYS = 4;
static std::vector<VramRect> s_displays; // buffers that were shown, the latest first

// --- Lists ---

static void open_list() {
    FgList& list = *s_current;
    list.bytes.clear();
    list.commands.clear();
    list.prims.clear();
    static u64 s_frames;
    list.frame = ++s_frames;
    list.valid = list.painted = list.once = false;
    list.textures = {};
    s_drawn = {};
    s_replaced = {};
    list.wide_state = g_targets->wide;
    list.rules = wide_rules();
    s_captures.clear();
}

static void close_list() {
    FgList& list = *s_current;
    const VramRect& display = g_fg_history.capturing;
    list.valid = !s_partial;
    s_partial = false;
    list.display = display;
    list.wide = false;
    list.wide_width = g_targets->wide.width;
    list.wide_margin = g_targets->wide.margin;
    for (const Capture& capture : s_captures) {
        if (!capture.area.overlaps(display)) continue;
        FgPrim prim = capture.prim;
        // Only the displayed part counts. The rest of the drawing area may differ from buffer to buffer.
        const VramRect seen = capture.area.clipped(display);
        const int area[] = {seen.x0 - display.x0, seen.y0 - display.y0, seen.x1 - display.x0, seen.y1 - display.y0};
        u32 words[4];
        std::memcpy(words, area, sizeof words);
        prim.match_key = fg_hash(prim.match_key, words, 4);
        prim.view_key = fg_hash(FG_HASH_START, words, 4);
        std::copy(area, area + 4, prim.rect);
        for (float& x : prim.x) x -= float(display.x0);
        for (float& y : prim.y) y -= float(display.y0);
        list.commands[prim.command].prim = int(list.prims.size());
        list.prims.push_back(prim);
    }
}

void fg_keep_lists(const FgList* a, const FgList* b) {
    s_kept[0] = a, s_kept[1] = b;
    s_draws_kept_texture = false;
}

bool fg_kept_textures_ready() { return !std::exchange(s_draws_kept_texture, false); }

void fg_rotate() {
    close_list();
    g_fg_history.older = g_fg_history.newer;
    g_fg_history.newer = s_current;
    for (FgList& list : s_lists) {
        const FgList* const used[] = {g_fg_history.older, g_fg_history.newer, s_kept[0], s_kept[1]};
        if (std::find(used, used + 4, &list) != used + 4) continue;
        s_current = &list;
        break;
    }
    open_list();
}

void fg_history_break(bool in_middle) {
    for (FgList& list : s_lists) list.valid = false;
    g_fg_history = {};
    s_partial = in_middle;
    s_displays.clear();
    open_list();
}

// --- Display buffers ---

void fg_note_display(const VramRect& rect) {
    std::erase_if(s_displays, [&](const VramRect& known) { return known.x0 == rect.x0 && known.y0 == rect.y0; });
    if (s_displays.size() == DISPLAYS) {
        s_displays.pop_back();
        g_fg_history.capturing = {};
    }
    s_displays.insert(s_displays.begin(), rect);
}

// Finds out which display buffer the guest draws into. If it is another one than before, another frame begins.
//
// The middle of the drawing area decides which buffer it is. The edges can't, because televisions hide them, and games that
// shake the screen also show areas slightly beside their buffers. Some drawing areas extend far beyond the buffer, so only the
// part that is as large as the display counts.
static void follow_buffer(const VramRect& drawn) {
    for (const VramRect& display : s_displays) {
        const int x = drawn.x0 + std::min(drawn.width(), display.width()) / 2;
        const int y = drawn.y0 + std::min(drawn.height(), display.height()) / 2;
        VramRect& now = g_fg_history.capturing;
        if (!display.overlaps({x, y, x, y})) continue;
        if (now.valid() && (now.x0 != display.x0 || now.y0 != display.y0)) {
            fg_rotate();
        } else if (!now.valid()) {
            open_list();
            s_partial = false;
        }
        now = display;
        return;
    }
}

// --- Capturing ---

constexpr u64 bit(int op) { return u64{1} << op; }
constexpr u64 bits(int first, int last) { return (bit(last + 1) - 1) & ~(bit(first) - 1); }
constexpr u64 WRITES = bit(RTH_FILL) | bit(RTH_COPY) | bit(RTH_TRANSFER);
constexpr u64 KEPT = bit(RTH_FILL) | bit(RTH_SHAPE) | bit(RTH_PROJECTED_TRIANGLE) |
                     bits(RTH_WIDE_VIEW, RTH_WIDE_CLEAR_MARGINS) | bit(RTH_WIDE_RULES);

static void note_drawn(const VramRect& rect) {
    s_draws_kept_texture = false;
    for (const FgList* list : s_kept) s_draws_kept_texture |= list && list->textures.has(rect);
}

static void note_written(const VramRect& rect) {
    if (s_current->textures.has(rect)) s_replaced.add(rect);
    s_current->once |= rect.overlaps(s_drawn);
}

static void note_shape(const GpuShape& shape, const RecordedTriangle* triangle) {
    if (shape.textured) {
        const VramRect texels = texels_shown(shape.texture, sw_uv_limits(shape), shape.rules.texture_window);
        const VramRect palette = palette_shown(shape.texture);
        // Haze and trails use the current or the last picture as a texture. The content of that picture changes, so these
        // effects can't be drawn again later.
        const FgList* const before = g_fg_history.newer;
        s_current->once |= texels.overlaps(g_fg_history.capturing) || (before && texels.overlaps(before->display)) ||
                           s_replaced.has(texels) || s_replaced.has(palette);
        s_current->textures.add(texels);
        s_current->textures.add(palette);
    }
    VramRect rect = shape.box();
    if (triangle) {
        const auto [x0, x1] = std::minmax({triangle->x[0], triangle->x[1], triangle->x[2]});
        const auto [y0, y1] = std::minmax({triangle->y[0], triangle->y[1], triangle->y[2]});
        rect = {int(x0), int(y0), int(x1), int(y1)};
    }
    rect = rect.clipped(shape.rules.area);
    note_drawn(rect);
    s_drawn.add(rect.clipped(g_fg_history.capturing));
}

static void capture_triangle(const RecordedTriangle& triangle, const GpuShape& shape) {
    Capture capture = {{}, shape.rules.area};
    FgPrim& prim = capture.prim;
    prim.command = u32(s_current->commands.size() - 1);
    prim.match_key = fg_hash(FG_HASH_START, triangle.look, int(std::size(triangle.look)));
    std::copy_n(triangle.x, 3, prim.x);
    std::copy_n(triangle.y, 3, prim.y);
    std::copy_n(triangle.depth, 3, prim.depth);
    for (int i = 0; shape.seen && i < 3; i++) {
        const GpuCorner& c = shape.corner[i];
        prim.id[i] = c.id;
        prim.h[i] = float(c.plane);
        prim.seen[i][0] = float(c.seen_x), prim.seen[i][1] = float(c.seen_y), prim.seen[i][2] = float(c.seen_z);
    }
    g_fg_report.known_triangles += shape.seen;
    s_captures.push_back(capture);
}

static bool fills_margins(const GpuShape& shape) {
    const VramRect box = shape.box();
    return shape.kind == GpuShape::RECTANGLE && !shape.textured && wide_covered_by(box.x0, box.width());
}

void fg_capture(int op, const void* payload, u32 size) {
    if (op >= 64) return;
    const GpuShape* const shape = gl_recorded_shape(op, payload);
    RecordedTriangle triangle;
    const bool is_triangle = shape && gl_recorded_triangle(op, payload, &triangle);
    if (WRITES & bit(op)) {
        const VramRect rect = gl_recorded_write(op, payload);
        follow_buffer(rect);
        s_current->painted |= op != RTH_FILL && rect.overlaps(g_fg_history.capturing);
        if (op == RTH_FILL)
            note_drawn(rect);
        else
            note_written(rect);
    } else if (shape) {
        follow_buffer(shape->rules.area);
        note_shape(*shape, is_triangle ? &triangle : nullptr);
    }
    if (!(KEPT & bit(op))) return;
    // If the guest only ever shows one of its buffers, a frame never ends, so its list has to be limited.
    constexpr size_t ALIGNMENT = 16, MOST_COMMANDS = 1 << 17;
    if (s_current->commands.size() == MOST_COMMANDS) fg_history_break(true);
    FgList& list = *s_current;
    const size_t at = (list.bytes.size() + ALIGNMENT - 1) / ALIGNMENT * ALIGNMENT;
    list.bytes.resize(at + size);
    std::memcpy(list.bytes.data() + at, payload, size);
    const WideRules& rules = wide_rules();
    const bool is_widened = (rules.stretch && rules.backdrop == 1) || (shape && fills_margins(*shape));
    list.commands.push_back({op, at, -1, shape && shape->rules.blending >= 0, rules.shift, is_widened});
    if (is_triangle) capture_triangle(triangle, *shape);
}

// --- Drawing again ---

namespace {

// Replays the placed frame's commands, with its triangles at their positions at a given moment.
class Replay {
public:
    Replay(const FgPair& frames, float t, float (*gaps)[4])
        : list_(frames.placed), x_(list_.prims.size() * 3), y_(list_.prims.size() * 3) {
        // Longest distance that a text or a needle may have moved, in pixels.
        constexpr float SAME_THING = 24;
        fg_cam_place(list_.prims, &frames.fit, frames.places, t, x_.data(), y_.data(), gaps);
        fg_hud_lerp(list_.prims, frames.reference.prims, 1 - t, x_.data(), y_.data(), SAME_THING);
        g_recorded_rules = list_.rules;
    }

    const void* payload(const FgList::Command& command) const { return list_.bytes.data() + command.at; }

    void draw_triangle(const FgList::Command& command) const {
        const size_t corner = size_t(command.prim) * 3;
        const FgPrim& prim = list_.prims[size_t(command.prim)];
        if (std::equal(prim.x, prim.x + 3, &x_[corner]) && std::equal(prim.y, prim.y + 3, &y_[corner]))
            return gl_replay(command.op, payload(command));
        float x[3], y[3];
        for (size_t i = 0; i < 3; i++) {
            x[i] = x_[corner + i] + float(list_.display.x0);
            y[i] = y_[corner + i] + float(list_.display.y0);
        }
        gl_replay_moved(command.op, payload(command), x, y);
    }

    // Replays a command that changes settings or a wide picture. Commands for wide pictures that aren't shown have no effect.
    // If `clears` is false, the shown one isn't cleared either.
    void set(const FgList::Command& command, bool clears) const {
        const bool clear = command.op == RTH_WIDE_CLEAR || command.op == RTH_WIDE_CLEAR_MARGINS;
        if (command.op != RTH_WIDE_TARGET && !clear) return gl_replay(command.op, payload(command));
        const bool own = list_.wide && gl_recorded_base(command.op, payload(command)) == list_.display.x0;
        if (own && (clears || !clear))
            gl_replay(command.op, payload(command));
        else if (!clear)
            gl_replay(RTH_WIDE_NO_TARGET, payload(command));
    }

private:
    const FgList& list_;
    std::vector<float> x_, y_;
};

} // namespace

void fg_replay(const FgPair& frames, float t, float (*gaps)[4]) {
    const FgList& list = frames.placed;
    const Replay replay(frames, t, gaps);
    bool drawn = false;
    for (const FgList::Command& command : list.commands) {
        const void* payload = replay.payload(command);
        if (command.op == RTH_FILL) {
            // A fill before the first shape would erase images that were copied to the background.
            if ((drawn || !list.painted) && gl_recorded_write(command.op, payload).overlaps(list.display))
                gl_replay(command.op, payload);
        } else if (command.prim >= 0) {
            drawn = true;
            replay.draw_triangle(command);
        } else if (const GpuShape* const shape = gl_recorded_shape(command.op, payload)) {
            if (!shape->rules.area.overlaps(list.display) || shape->kind == GpuShape::TRIANGLE) continue;
            drawn = true;
            gl_replay(command.op, payload);
        } else {
            replay.set(command, true);
        }
    }
    flush_drawing(SITE_GENERATED);
}

void fg_replay_some(const FgPair& frames, float t, const std::vector<bool>& which) {
    const Replay replay(frames, t, nullptr);
    for (const FgList::Command& command : frames.placed.commands) {
        if (command.prim >= 0 && which[size_t(command.prim)])
            replay.draw_triangle(command);
        else if (command.op != RTH_FILL && !gl_recorded_shape(command.op, replay.payload(command)))
            replay.set(command, false);
    }
    flush_drawing(SITE_GENERATED);
}

// What the renderer table's users do to VRAM, for texture packs. A renderer that draws on another thread hands it on there.
#pragma once

#include "textures/textures.h"

#include <array>

// As the table's hd_texture_note gets them, with x, y, w, h; a copy's source comes last.
enum TextureNote { TEXTURES_CHANGED, TEXTURES_UPLOADED, TEXTURES_UPLOAD_BEGINS, TEXTURES_COPY_BEGINS, TEXTURES_COPY_ENDED };
void note_vram(TextureNote note, int x, int y, int w, int h, int sx = 0, int sy = 0);
void texture_note_arrived(int op, int x, int y, int w, int h, int sx, int sy); // on the thread that draws

// Settings of the draws to come, in a cache line that the render thread has no business with.
struct alignas(64) TextureNotes {
    u32 window;
    bool semi, perspective;
};
extern TextureNotes g_texture_notes;

void note_drawn(int left, int top, int right, int bottom); // inclusive; the draw area cuts it
void note_triangle(int x0, int y0, int x1, int y1, int x2, int y2);
void note_line(int x0, int y0, int x1, int y1);
using Corners = std::array<int, 3>;
void note_textured_triangle(const Corners& x, const Corners& y, const Corners& u, const Corners& v, u16 clut_x, u16 clut_y,
                            u16 texpage);
void note_textured_rect(int x, int y, int w, int h, int u0, int v0, int u1, int v1, u16 clut_x, u16 clut_y, u16 texpage);

// Tells texture packs what happens to VRAM. A renderer that draws on another thread passes the notes on to it.
#pragma once

#include "runtime/render/shape.h"
#include "textures/textures.h"

// Events for hd_texture_note in the renderer's table. They come with x, y, w and h, and copies also with the position of their
// source.
enum TextureNote { TEXTURES_CHANGED, TEXTURES_UPLOADED, TEXTURES_UPLOAD_BEGINS, TEXTURES_COPY_BEGINS, TEXTURES_COPY_ENDED };
void note_vram(TextureNote note, int x, int y, int w, int h, int sx = 0, int sy = 0);
void texture_note_arrived(int op, int x, int y, int w, int h, int sx, int sy); // called on the thread that draws

void note_drawn(const GpuShape& shape);

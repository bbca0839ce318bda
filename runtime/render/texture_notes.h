// Tells texture packs what happens to VRAM. A renderer that draws on another thread passes the notes on to it.
#pragma once

#include "runtime/render/shape.h"
#include "textures/textures.h"

// For hd_texture_note in the renderer's table, with x, y, w, h and, for a copy, its source.
enum TextureNote { TEXTURES_CHANGED, TEXTURES_UPLOADED, TEXTURES_UPLOAD_BEGINS, TEXTURES_COPY_BEGINS, TEXTURES_COPY_ENDED };
void note_vram(TextureNote note, int x, int y, int w, int h, int sx = 0, int sy = 0);
void texture_note_arrived(int op, int x, int y, int w, int h, int sx, int sy); // on the thread that draws

void note_drawn(const GpuShape& shape);

// What the renderer table's users do to VRAM, for texture packs. A renderer that draws on another thread hands it on there.
#pragma once

#include "runtime/render/shape.h"
#include "textures/textures.h"

// As the table's hd_texture_note gets them, with x, y, w, h; a copy's source comes last.
enum TextureNote { TEXTURES_CHANGED, TEXTURES_UPLOADED, TEXTURES_UPLOAD_BEGINS, TEXTURES_COPY_BEGINS, TEXTURES_COPY_ENDED };
void note_vram(TextureNote note, int x, int y, int w, int h, int sx = 0, int sy = 0);
void texture_note_arrived(int op, int x, int y, int w, int h, int sx, int sy); // on the thread that draws

void note_drawn(const GpuShape& shape);

// What only the OpenGL renderer's own files share.
#pragma once

#include "runtime/opengl/gl.h"
#include "runtime/render/card_uploads.h"

constexpr int GL_MOST_SCALE = 32; // of the internal resolution

// --- Programs (gl_programs.cpp) ---

GLuint compile_shader(GLenum type, const char* source); // 0: says why not

// --- Pending drawing (gl_batches.cpp) ---

void flush_batches(int site); // as flush_drawing, but what waits for wide pictures and window tiles may wait on
void drain_queue();           // the rest

// --- Video memory (gl_vram.cpp) ---

extern CardUploads g_gl_uploads;
void up_add(const VramRect& rect); // changed in memory: flush_cpu_upload sends it
void ensure_cpu();                 // what was drawn reaches memory
void mark_gpu_written(const VramRect& rect);

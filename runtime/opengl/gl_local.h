// Declarations that only the OpenGL renderer's own files share.
#pragma once

#include "runtime/opengl/gl.h"
#include "runtime/render/card_uploads.h"

constexpr int GL_MOST_SCALE = 32; // highest internal scale

// --- Programs (gl_programs.cpp) ---

// Compiles a shader. Returns 0 on failure; the log says why.
GLuint compile_shader(GLenum type, const char* source);

// --- Pending drawing (gl_batches.cpp) ---

// Draws the pending batches like flush_drawing, but leaves the queue for wide pictures and window tiles.
void flush_batches(int site);
void drain_queue(); // draws that queue

// --- Video memory (gl_vram.cpp) ---

extern CardUploads g_gl_uploads;
// Notes that an area of VRAM has changed in memory. flush_cpu_upload() sends the change to the card.
void up_add(const VramRect& rect);
void ensure_cpu(); // copies what was drawn back to memory
void mark_gpu_written(const VramRect& rect);

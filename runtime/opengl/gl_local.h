// What only the OpenGL renderer's own files share.
#pragma once

#include "runtime/opengl/gl.h"
#include "runtime/render/card_uploads.h"

constexpr int GL_MOST_SCALE = 32; // of the internal resolution

// --- Programs (gl_programs.cpp) ---

GLuint compile_shader(GLenum type, const char* source); // 0: failed, see the log

// --- Pending drawing (gl_batches.cpp) ---

void flush_batches(int site); // like flush_drawing, but leaves the queue for wide pictures and window tiles
void drain_queue();           // draws that queue

// --- Video memory (gl_vram.cpp) ---

extern CardUploads g_gl_uploads;
void up_add(const VramRect& rect); // VRAM has changed there in memory; flush_cpu_upload sends it
void ensure_cpu();                 // copies what was drawn back to memory
void mark_gpu_written(const VramRect& rect);

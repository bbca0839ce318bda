// Creates and frees shaders, textures and surfaces.
#include "common/log.h"
#include "runtime/opengl/gl_local.h"

GLuint compile_shader(GLenum type, const char* source) {
    const GLuint shader = p_glCreateShader(type);
    p_glShaderSource(shader, 1, &source, nullptr);
    p_glCompileShader(shader);
    GLint good = 0;
    p_glGetShaderiv(shader, GL_COMPILE_STATUS, &good);
    if (good) return shader;
    char text[1024] = "";
    p_glGetShaderInfoLog(shader, sizeof text, nullptr, text);
    log_error("GL shader compile failed: %s", text);
    p_glDeleteShader(shader);
    return 0;
}

GLuint build_program(const char* vertex, const char* fragment, bool dual_source) {
    const GLuint stages[] = {compile_shader(GL_VERTEX_SHADER, vertex), compile_shader(GL_FRAGMENT_SHADER, fragment)};
    GLuint program = stages[0] && stages[1] ? p_glCreateProgram() : 0;
    if (program) {
        for (GLuint stage : stages) p_glAttachShader(program, stage);
        if (dual_source) {
            p_glBindFragDataLocationIndexed(program, 0, 0, "frag");
            p_glBindFragDataLocationIndexed(program, 0, 1, "blend_factor");
        }
        p_glLinkProgram(program);
    }
    for (GLuint stage : stages)
        if (stage) p_glDeleteShader(stage);
    if (!program) return 0;

    GLint good = 0;
    p_glGetProgramiv(program, GL_LINK_STATUS, &good);
    if (good) return program;
    char text[1024] = "";
    p_glGetProgramInfoLog(program, sizeof text, nullptr, text);
    log_error("GL program link failed: %s", text);
    p_glDeleteProgram(program);
    return 0;
}

void drain_errors() {
    for (int i = 0; i < 16 && p_glGetError() != GL_NO_ERROR; i++) {
    }
}

GLuint make_texture(GLenum format, int w, int h) {
    GLuint texture = 0;
    p_glGenTextures(1, &texture);
    p_glActiveTexture(GL_TEXTURE0);
    p_glBindTexture(GL_TEXTURE_2D, texture);
    const bool words = format == GL_R16UI;
    p_glTexImage2D(GL_TEXTURE_2D, 0, GLint(format), w, h, 0, words ? GL_RED_INTEGER : GL_RGBA,
                   words ? GL_UNSIGNED_SHORT : GL_UNSIGNED_BYTE, nullptr);
    p_glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_NEAREST);
    p_glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MAG_FILTER, GL_NEAREST);
    p_glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_WRAP_S, GL_CLAMP_TO_EDGE);
    p_glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_WRAP_T, GL_CLAMP_TO_EDGE);
    return texture;
}

bool make_fbo(GLuint* fbo, GLuint texture, GLuint rb) {
    p_glGenFramebuffers(1, fbo);
    p_glBindFramebuffer(GL_FRAMEBUFFER, *fbo);
    p_glFramebufferTexture2D(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, GL_TEXTURE_2D, texture, 0);
    if (rb) p_glFramebufferRenderbuffer(GL_FRAMEBUFFER, GL_DEPTH_STENCIL_ATTACHMENT, GL_RENDERBUFFER, rb);
    const GLenum status = p_glCheckFramebufferStatus(GL_FRAMEBUFFER);
    p_glBindFramebuffer(GL_FRAMEBUFFER, 0);
    if (status == GL_FRAMEBUFFER_COMPLETE) return true;
    log_error("GL FBO incomplete (0x%X)", status);
    return false;
}

bool make_surface(GlSurface* out, int x0, int width, int scale) {
    drain_errors();
    GlSurface s = {0, 0, 0, x0, width, scale};
    const int w = width * scale, h = VRAM_H * scale;
    s.tex = make_texture(GL_RGBA8, w, h);
    p_glGenRenderbuffers(1, &s.rb);
    p_glBindRenderbuffer(GL_RENDERBUFFER, s.rb);
    p_glRenderbufferStorage(GL_RENDERBUFFER, GL_DEPTH24_STENCIL8, w, h);
    bool good = p_glGetError() == GL_NO_ERROR && make_fbo(&s.fbo, s.tex, s.rb);
    if (good) {
        p_glBindFramebuffer(GL_FRAMEBUFFER, s.fbo);
        p_glDisable(GL_SCISSOR_TEST);
        p_glClearColor(0, 0, 0, 0);
        p_glClearDepth(1);
        p_glStencilMask(0xFF);
        p_glClearStencil(0);
        p_glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT | GL_STENCIL_BUFFER_BIT);
        good = p_glGetError() == GL_NO_ERROR;
    }
    if (!good) free_surface(s);
    *out = s;
    return good;
}

void free_surface(GLuint* tex, GLuint* fbo, GLuint* rb) {
    if (*fbo) p_glDeleteFramebuffers(1, fbo);
    if (*tex) p_glDeleteTextures(1, tex);
    if (rb && *rb) p_glDeleteRenderbuffers(1, rb);
    *tex = *fbo = 0;
    if (rb) *rb = 0;
}

void gl_reset_state() {
    p_glDisable(GL_BLEND);
    p_glBlendEquation(GL_FUNC_ADD);
    p_glDisable(GL_STENCIL_TEST);
    p_glDisable(GL_SCISSOR_TEST);
    p_glDisable(GL_DEPTH_TEST);
    p_glDepthMask(GL_TRUE);
    p_glColorMask(GL_TRUE, GL_TRUE, GL_TRUE, GL_TRUE);
}

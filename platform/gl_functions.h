// OpenGL's functions, named with the prefix p_. All of them can be called after gl_load_functions has succeeded, except for
// OPTIONAL_GL_FUNCTIONS, which may be null.
#pragma once

#include <GL/glcorearb.h>

// clang-format off
#define GL_FUNCTIONS(X) \
    X(ACTIVETEXTURE, ActiveTexture) X(ATTACHSHADER, AttachShader) X(BINDBUFFER, BindBuffer) \
    X(BINDFRAGDATALOCATIONINDEXED, BindFragDataLocationIndexed) X(BINDFRAMEBUFFER, BindFramebuffer) \
    X(BINDRENDERBUFFER, BindRenderbuffer) X(BINDTEXTURE, BindTexture) X(BINDVERTEXARRAY, BindVertexArray) \
    X(BLENDCOLOR, BlendColor) X(BLENDEQUATION, BlendEquation) X(BLENDEQUATIONSEPARATE, BlendEquationSeparate) \
    X(BLENDFUNCSEPARATE, BlendFuncSeparate) X(BLITFRAMEBUFFER, BlitFramebuffer) X(BUFFERDATA, BufferData) \
    X(CHECKFRAMEBUFFERSTATUS, CheckFramebufferStatus) X(CLEAR, Clear) X(CLEARCOLOR, ClearColor) \
    X(CLEARDEPTH, ClearDepth) X(CLEARSTENCIL, ClearStencil) X(COLORMASK, ColorMask) X(COMPILESHADER, CompileShader) \
    X(CREATEPROGRAM, CreateProgram) X(CREATESHADER, CreateShader) X(DELETEBUFFERS, DeleteBuffers) \
    X(DELETEFRAMEBUFFERS, DeleteFramebuffers) X(DELETEPROGRAM, DeleteProgram) \
    X(DELETERENDERBUFFERS, DeleteRenderbuffers) X(DELETESHADER, DeleteShader) X(DELETETEXTURES, DeleteTextures) \
    X(DELETEVERTEXARRAYS, DeleteVertexArrays) X(DEPTHFUNC, DepthFunc) X(DEPTHMASK, DepthMask) X(DISABLE, Disable) \
    X(DRAWARRAYS, DrawArrays) X(ENABLE, Enable) X(ENABLEVERTEXATTRIBARRAY, EnableVertexAttribArray) \
    X(FINISH, Finish) X(FLUSH, Flush) X(FRAMEBUFFERRENDERBUFFER, FramebufferRenderbuffer) \
    X(FRAMEBUFFERTEXTURE2D, FramebufferTexture2D) X(GENBUFFERS, GenBuffers) X(GENFRAMEBUFFERS, GenFramebuffers) \
    X(GENRENDERBUFFERS, GenRenderbuffers) X(GENTEXTURES, GenTextures) X(GENVERTEXARRAYS, GenVertexArrays) \
    X(GENERATEMIPMAP, GenerateMipmap) X(GETERROR, GetError) X(GETINTEGERV, GetIntegerv) \
    X(GETPROGRAMINFOLOG, GetProgramInfoLog) X(GETPROGRAMIV, GetProgramiv) X(GETSHADERINFOLOG, GetShaderInfoLog) \
    X(GETSHADERIV, GetShaderiv) X(GETSTRING, GetString) X(GETUNIFORMLOCATION, GetUniformLocation) \
    X(LINKPROGRAM, LinkProgram) X(PIXELSTOREI, PixelStorei) X(READPIXELS, ReadPixels) \
    X(RENDERBUFFERSTORAGE, RenderbufferStorage) X(SCISSOR, Scissor) X(SHADERSOURCE, ShaderSource) \
    X(STENCILFUNC, StencilFunc) X(STENCILMASK, StencilMask) X(STENCILOP, StencilOp) X(TEXIMAGE2D, TexImage2D) \
    X(TEXPARAMETERF, TexParameterf) X(TEXPARAMETERI, TexParameteri) X(TEXSUBIMAGE2D, TexSubImage2D) \
    X(UNIFORM1F, Uniform1f) X(UNIFORM1I, Uniform1i) X(UNIFORM2F, Uniform2f) X(UNIFORM2I, Uniform2i) \
    X(UNIFORM3F, Uniform3f) X(UNIFORM4F, Uniform4f) X(UNIFORM4FV, Uniform4fv) X(UNIFORM4I, Uniform4i) \
    X(USEPROGRAM, UseProgram) X(VERTEXATTRIBIPOINTER, VertexAttribIPointer) \
    X(VERTEXATTRIBPOINTER, VertexAttribPointer) X(VIEWPORT, Viewport)

#define OPTIONAL_GL_FUNCTIONS(X) /* for measuring time, and for threads that wait for each other */ \
    X(BEGINQUERY, BeginQuery) X(DELETEQUERIES, DeleteQueries) X(DELETESYNC, DeleteSync) X(ENDQUERY, EndQuery) \
    X(FENCESYNC, FenceSync) X(GENQUERIES, GenQueries) X(GETQUERYOBJECTUI64V, GetQueryObjectui64v) \
    X(QUERYCOUNTER, QueryCounter) X(WAITSYNC, WaitSync)
// clang-format on

#define DECLARE_GL_FUNCTION(type, name) extern PFNGL##type##PROC p_gl##name;
GL_FUNCTIONS(DECLARE_GL_FUNCTION)
OPTIONAL_GL_FUNCTIONS(DECLARE_GL_FUNCTION)
#undef DECLARE_GL_FUNCTION

bool gl_load_functions(); // requires a current context; logs what is missing

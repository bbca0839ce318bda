// The GLSL sources of the renderer's programs, and what the C++ side needs to know about their variables.
//
// Vertices have VRAM positions. Every drawing program places them on the current surface by the same rules, and writes the mask
// bit into alpha.
#pragma once

#include <algorithm>
#include <array>

extern const char *const FLAT_VERTEX, *const FLAT_FRAGMENT;         // untextured triangles (gl_draw_shaders.cpp)
extern const char *const TEXTURED_VERTEX, *const TEXTURED_FRAGMENT; // textured triangles (gl_texture_shaders.cpp)
extern const char* const BILINEAR_FRAGMENT;                         // textured triangles with the bilinear filter
extern const char* const FILTERED_FRAGMENT;                         // textured triangles with any filter
extern const char* const REPLACED_FRAGMENT;                         // textured triangles with pictures from texture packs
extern const char BLIT_VERTEX[], *const BLIT_FRAGMENT;    // draws a rectangle of another texture (gl_copy_shaders.cpp)
extern const char* const REPEAT_FRAGMENT;                 // draws copies that repeat (copies.glsl)
extern const char PACK_FRAGMENT[];                        // converts colors back to 16-bit words
extern const char STENCIL_FRAGMENT[];                     // keeps only pixels with the mask bit
extern const char FEEDBACK_VERTEX[], FEEDBACK_FRAGMENT[]; // draws a wide picture into another one
extern const char RESCALE_FRAGMENT[];                     // copies a surface to one with another scale

// Flags of a vertex.
enum VertexFlags { VERTEX_RAW = 1, VERTEX_DITHERED = 2, VERTEX_PERSPECTIVE_COLOR = 4, VERTEX_DEPTH_CLEAR = 8 };

// Concatenates string literals.
template <size_t... N> constexpr auto joined(const char (&... parts)[N]) {
    std::array<char, (N + ...) - sizeof...(N) + 1> text{};
    char* at = text.data();
    ((at = std::copy_n(parts, N - 1, at)), ...);
    return text;
}

// clang-format off

// Computes a vertex's position on the surface.
inline constexpr char GLSL_PLACEMENT[] = R"(
uniform vec2 u_shift;    // makes the sample in a pixel's corner the console's pixel
uniform float u_xoff;    // surface column = VRAM column + this
uniform float u_xhalf;   // half of the surface's columns
uniform float u_xscale;  // backdrops are stretched around u_xcenter; negative: only what lies beyond the middle
uniform float u_xcenter;
uniform float u_pixels;  // surface pixels per console pixel
uniform float u_zbias;   // brings a triangle forward when it is compared

float stretched(float x) {
    if (u_xscale == 1.0) return x;
    // Rounded to whole pixels; otherwise the texels at a tile's edge get lost.
    if (u_xscale >= 0.0) return floor((x - u_xcenter) * u_xscale * u_pixels + 0.5) / u_pixels + u_xcenter;
    float s = -u_xscale, left = u_xcenter - u_xhalf / s, right = u_xcenter + u_xhalf / s;
    return x < left ? left + (x - left) * s : x > right ? right + (x - right) * s : x;
}

float depth_of(float sz) {
    if (sz <= 0.5) return 0.0;
    return 1.0 - 512.0 / (max(sz * (1.0 - u_zbias) - (u_zbias > 0.0 ? 48.0 : 0.0), 1.0) + 256.0);
}

vec4 placed(vec2 position, float z, float w) {
    vec2 clip = vec2((stretched(position.x) + u_shift.x + u_xoff) / u_xhalf, (position.y + u_shift.y) / 256.0) - 1.0;
    return vec4(clip * w, z * w, w);
}
)";

// The console's dithering, which reduces colors to 5 bits per channel. `native` is the console's pixel. Vertices pass it
// multiplied by w, because drivers may lose noperspective values where they clip a triangle in perspective.
inline constexpr char GLSL_DITHER[] = R"(
uniform int u_dither;   // 1 on the console's pixels, 2 on the surface's
uniform int u_accurate; // 5-bit steps are 8/255 wide, as the console blends; else 1/31

vec3 dithered(vec3 shade, vec2 native) {
    return dithered(shade, ivec2(u_dither == 2 ? gl_FragCoord.xy : floor(native)), u_accurate != 0);
}
)";

// The fragment shaders' outputs. Each pixel has its own blending factor, so that all blending modes except subtraction can
// share a batch.
inline constexpr char GLSL_OUTPUT[] = R"(
out vec4 frag;
out vec4 blend_factor; // alpha: how much of what lies beneath stays

void put_out(vec3 color, uint semi, bool masked) {
    vec4 over = blended(color, semi, u_accurate != 0);
    frag = vec4(over.rgb, masked ? 1.0 : 0.0);
    blend_factor = over.aaaa;
}
)";

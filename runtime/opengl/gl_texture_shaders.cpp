// Shaders for textured triangles. They look up texels in VRAM's own words as the console does, with pages, palettes and texture
// windows. The player's filters and replaced textures are applied on top.
#include "runtime/opengl/gl_shaders.h"

#include "opengl_shaders/colors.h"

// clang-format off
static constexpr auto s_textured_vertex = joined(R"(#version 330
layout(location = 0) in vec2 a_pos;
layout(location = 1) in vec2 a_uv;
layout(location = 2) in float a_q;        // 1 / w for perspective; 0: none
layout(location = 3) in float a_sz;       // the geometry engine's depth; 0: none
layout(location = 4) in vec3 a_color;
layout(location = 5) in uvec4 a_page;     // x and y of the page, of the palette
layout(location = 6) in ivec4 a_limits;   // texels that belong to the primitive: u0, v0, u1, v1
layout(location = 7) in uvec4 a_draw;     // colors of the page, blending + 1 (0: opaque), flags, filter
layout(location = 8) in uint a_window;    // texture window, as the console's command has it
layout(location = 9) in vec4 a_hd_source; // what a replaced texture stands for: x, y, w, h in texels

noperspective out vec2 v_uv;
noperspective out vec3 v_color;
out vec2 v_native; // times w, see GLSL_DITHER
out vec2 v_deep_uv;
out vec3 v_deep_color;
flat out uvec4 v_page, v_draw;
flat out ivec4 v_limits;
flat out uint v_window;
flat out vec4 v_hd_source;
flat out int v_deep, v_solid;
)", GLSL_PLACEMENT, R"(
void main() {
    bool deep_color = (a_draw.z & 4u) != 0u && a_sz > 0.5;
    gl_Position = placed(a_pos, depth_of(a_sz), a_q > 0.0 ? 1.0 / a_q : deep_color ? a_sz / 1024.0 : 1.0);
    v_uv = v_deep_uv = a_uv;
    v_color = a_color;
    // Drivers may lose noperspective values where they clip a triangle in perspective, so vertex_color() uses v_deep_color.
    v_deep_color = deep_color ? a_color : a_color * gl_Position.w;
    v_native = a_pos * gl_Position.w;
    v_page = a_page;
    v_limits = a_limits;
    v_draw = a_draw;
    v_window = a_window;
    v_hd_source = a_hd_source;
    v_deep = (a_q > 0.0 ? 1 : 0) | (deep_color ? 2 : 0);
    v_solid = a_sz > 0.5 ? 1 : 0;
}
)");
const char* const TEXTURED_VERTEX = s_textured_vertex.data();

static constexpr char TEXELS[] = R"(
uniform usampler2D u_vram, u_palette;

#define windowed ((v_window & 1023u) != 0u)

uint word_at(ivec2 p) {
    p.x &= 1023;
    return any(greaterThanEqual(p, textureSize(u_vram, 0))) ? 0u : texelFetch(u_vram, p, 0).r;
}
uint palette_at(int index) {
    ivec2 p = ivec2((int(v_page.z) + index) & 1023, v_page.w);
    return any(greaterThanEqual(p, textureSize(u_palette, 0))) ? 0u : texelFetch(u_palette, p, 0).r;
}

// Coordinates may go beyond 255: they are clamped to the limits first, and wrap afterwards, so that a filter doesn't sample the
// page's opposite edge.
ivec2 kept(ivec2 t) { return clamp(t, v_limits.xy, v_limits.zw); }
ivec2 in_page(ivec2 t) {
    t &= 255;
    ivec2 mask = ivec2(v_window & 31u, (v_window >> 5) & 31u) * 8;
    ivec2 offset = ivec2((v_window >> 10) & 31u, (v_window >> 15) & 31u) * 8;
    return (t & ~mask) | (offset & mask);
}

uint fetch_texel(ivec2 t) {
    t = in_page(kept(t));
    int bits = 2 - int(v_draw.x), most = (1 << bits) - 1, size = 16 >> bits; // a word holds most + 1 texels of size bits
    uint word = word_at(ivec2(v_page.xy) + ivec2(t.x >> bits, t.y));
    return bits == 0 ? word : palette_at(int(word >> ((t.x & most) * size)) & ((1 << size) - 1));
}

vec3 color_of(uint word) { return color_of(word, u_accurate != 0); }

struct Texel {
    vec3 color;
    bool masked; // bit 15: may be semi-transparent
};
Texel plain(uint word) { return Texel(color_of(word), (word & 0x8000u) != 0u); }

Texel nearest(vec2 uv) {
    uint word = fetch_texel(ivec2(floor(uv)));
    if (word == 0u) discard;
    return plain(word);
}
)";

static constexpr char BILINEAR_FILTER[] = R"(
uniform vec2 u_shift;

Texel bilinear(vec2 uv) {
    uv += u_shift;
    ivec2 p = ivec2(floor(uv));
    uint own = fetch_texel(p);
    if (own == 0u) discard;
    vec2 f = fract(uv) - 0.5;
    ivec2 to = ivec2(f.x < 0.0 ? -1 : 1, f.y < 0.0 ? -1 : 1);
    f = abs(f);
    uint words[4] = uint[](own, fetch_texel(p + ivec2(to.x, 0)), fetch_texel(p + ivec2(0, to.y)), fetch_texel(p + to));
    float weights[4] = float[]((1.0 - f.x) * (1.0 - f.y), f.x * (1.0 - f.y), (1.0 - f.x) * f.y, f.x * f.y);
    vec3 color = vec3(0.0);
    float sum = 0.0, masked = 0.0;
    for (int i = 0; i < 4; i++) {
        if (words[i] == 0u) continue;
        color += color_of(words[i]) * weights[i];
        masked += (words[i] & 0x8000u) != 0u ? weights[i] : 0.0;
        sum += weights[i];
    }
    return Texel(color / sum, masked >= 0.5 * sum);
}
)";

static constexpr char OTHER_FILTERS[] = R"(
uniform int u_aniso;

vec2 shortened(vec2 d) { return d * min(1.0, 8.0 / max(length(d), 0.0001)); }

// The mean of the texels under the pixel, without empty ones and those whose mask bit differs from the middle texel's.
Texel stable_bilinear(vec2 uv, vec2 dx, vec2 dy) {
    uv += u_shift;
    uint own = fetch_texel(ivec2(floor(uv)));
    if (own == 0u) discard;
    dx = shortened(dx);
    dy = shortened(dy);
    int nx = int(clamp(ceil(length(dx)), 1.0, 4.0)), ny = int(clamp(ceil(length(dy)), 1.0, 4.0));
    vec3 color = vec3(0.0);
    float sum = 0.0;
    for (int j = 0; j < ny; j++)
        for (int i = 0; i < nx; i++) {
            vec2 p = uv + dx * ((float(i) + 0.5) / float(nx) - 0.5) + dy * ((float(j) + 0.5) / float(ny) - 0.5) - 0.5;
            ivec2 corner = ivec2(floor(p));
            vec2 f = fract(p);
            for (int k = 0; k < 4; k++) {
                ivec2 step = ivec2(k & 1, k >> 1);
                uint word = fetch_texel(corner + step);
                if (word == 0u || ((word ^ own) & 0x8000u) != 0u) continue;
                float weight = (step.x != 0 ? f.x : 1.0 - f.x) * (step.y != 0 ? f.y : 1.0 - f.y);
                color += color_of(word) * weight;
                sum += weight;
            }
        }
    return Texel(sum > 0.00001 ? color / sum : color_of(own), (own & 0x8000u) != 0u);
}

float unlike(uint a, uint b) {
    vec3 d = color_of(a) - color_of(b);
    vec3 yuv = abs(vec3(dot(d, vec3(0.299, 0.587, 0.114)), dot(d, vec3(-0.169, -0.331, 0.5)), dot(d, vec3(0.5, -0.419, -0.081))));
    return dot(yuv, vec3(48.0, 7.0, 6.0)) + ((a == 0u) != (b == 0u) ? 64.0 : 0.0);
}

// The mean of the texels from this pixel's up to the next pixel's, without empty ones.
Texel squeezed(vec2 uv, vec2 dx) {
    ivec2 t = ivec2(floor(uv));
    int next = int(floor(uv.x + dx.x)), way = next < t.x ? -1 : 1;
    vec3 color = vec3(0.0);
    float found = 0.0;
    bool masked = false;
    do {
        uint word = fetch_texel(t);
        if (word != 0u) {
            if (found == 0.0) masked = (word & 0x8000u) != 0u;
            color += color_of(word);
            found += 1.0;
        }
        t.x += way;
    } while ((next - t.x) * way > 0);
    if (found == 0.0) discard;
    return Texel(color / found, masked);
}

// Enlarged pixels keep hard edges, but these run diagonally where the picture does.
Texel edge_directed(vec2 uv, vec2 dx, vec2 dy) {
    ivec2 p = ivec2(floor(uv));
    uint e = fetch_texel(p);
    if (e == 0u) discard;
    Texel own = plain(e);
    vec2 footprint = abs(dx) + abs(dy);
    if (max(footprint.x, footprint.y) >= 0.5) return own;
    vec2 from_middle = fract(uv) - 0.5;
    ivec2 s = ivec2(from_middle.x < 0.0 ? -1 : 1, from_middle.y < 0.0 ? -1 : 1);
#define NEAR(x, y) fetch_texel(p + s * ivec2(x, y))
    uint f = NEAR(1, 0), h = NEAR(0, 1);
    if (e == f || e == h) return own;
    uint i = NEAR(1, 1);
    float across = unlike(e, NEAR(1, -1)) + unlike(e, NEAR(-1, 1)) + unlike(i, NEAR(0, 2)) + unlike(i, NEAR(2, 0)) + 4.0 * unlike(h, f);
    float along = unlike(h, NEAR(-1, 0)) + unlike(h, NEAR(1, 2)) + unlike(f, NEAR(2, 1)) + unlike(f, NEAR(0, -1)) + 4.0 * unlike(e, i);
    uint nearer = unlike(e, f) <= unlike(e, h) ? f : h;
    if (across >= along || nearer == 0u) return own;
    vec2 l = abs(from_middle) + 0.5;
    float part = clamp((l.x + l.y - 1.5) / max(footprint.x + footprint.y, 0.001) + 0.5, 0.0, 1.0);
    own.color = mix(own.color, color_of(nearer), part);
    return own;
}

// A texture seen from far away: the mean of all texels that the pixel covers, up to 64 of them.
Texel distant(Texel near, vec2 uv, vec2 dx, vec2 dy) {
    vec2 axis = length(dx) >= length(dy) ? dx : dy;
    float major = length(axis), minor = max(min(length(dx), length(dy)), 1.0);
    if (major <= 1.0) return near;
    int n = int(clamp(ceil(major / minor), 1.0, float(u_aniso)));
    int k = int(clamp(ceil(max(minor, major / float(n))), 1.0, 8.0));
    while (n * k * k > 64) k--;
    vec3 color = vec3(0.0);
    float count = 0.0;
    for (int tap = 0; tap < n; tap++) {
        ivec2 corner = ivec2(floor(uv + axis * ((float(tap) + 0.5) / float(n) - 0.5) - 0.5 * float(k - 1)));
        for (int j = 0; j < k * k; j++) {
            uint word = fetch_texel(corner + ivec2(j % k, j / k));
            if (word == 0u || ((word & 0x8000u) != 0u) != near.masked) continue;
            color += color_of(word);
            count += 1.0;
        }
    }
    return count > 0.0 ? Texel(color / count, near.masked) : near;
}
)";

static constexpr char REPLACED_TEXTURES[] = R"(
uniform sampler2D u_hd_texture;
uniform int u_aniso;

vec4 replacement_at(vec2 uv, vec2 dx, vec2 dy) {
    vec2 size = vec2(textureSize(u_hd_texture, 0)), source = max(v_hd_source.zw, vec2(1.0));
    if ((v_draw.w & 15u) != 0u && !windowed && all(greaterThanEqual(uv, vec2(0.0))) && all(lessThan(uv, vec2(256.0)))) {
        // How far from uv the graphics card reads: half a texel of the mipmap that it samples, or half of what the pixel
        // covers.
        vec2 texel = source / size;
        float x = length(dx / texel), y = length(dy / texel), step = max(max(x, y) / float(u_aniso), min(x, y));
        vec2 reach = max(0.5 * exp2(ceil(log2(max(step, 1.0)))) * texel, 0.5 * (abs(dx) + abs(dy)));
        vec2 low = vec2(v_limits.xy), high = vec2(v_limits.zw) + 1.0;
        reach = min(reach, 0.5 * (high - low));
        vec2 p = clamp(uv, low + reach, high - reach);
        p = (p - v_hd_source.xy) / source;
        vec4 own = texelFetch(u_hd_texture, clamp(ivec2(floor(p * size)), ivec2(0), ivec2(size) - 1), 0);
        vec4 mixed = textureGrad(u_hd_texture, p, dx / source, dy / source);
        // Otherwise the black of transparent texels would make dark outlines.
        return own.a > 0.0 && abs(mixed.a - own.a) < 0.01 ? mixed : own;
    }
    ivec2 own = ivec2(floor(uv)), p = kept(own);
    vec2 fraction = mix(fract(uv), mix(vec2(0.0), vec2(0.999), greaterThan(own, p)), notEqual(own, p));
    vec2 t = (vec2(in_page(p)) + fraction - v_hd_source.xy) / source;
    return texelFetch(u_hd_texture, clamp(ivec2(floor(t * size)), ivec2(0), ivec2(size) - 1), 0);
}

// The replacement holds palette indices.
Texel indexed_replacement(vec2 uv, vec2 dx, vec2 dy) {
    vec2 texels = vec2(textureSize(u_hd_texture, 0)) / max(v_hd_source.zw, vec2(1.0));
    int n = int(clamp(ceil(max(length(dx * texels), length(dy * texels))), 1.0, 4.0));
    vec3 color = vec3(0.0);
    int found = 0;
    bool masked = false;
    for (int i = 0; i < n * n; i++) {
        vec2 at = (vec2(i % n, i / n) + 0.5) / float(n) - 0.5;
        vec2 p = uv + dx * at.x + dy * at.y;
        ivec2 inside = in_page(kept(ivec2(floor(p))));
        vec2 t = (vec2(inside) + fract(p) - v_hd_source.xy) / max(v_hd_source.zw, vec2(1.0));
        ivec2 size = textureSize(u_hd_texture, 0);
        vec4 texel = texelFetch(u_hd_texture, clamp(ivec2(floor(t * vec2(size))), ivec2(0), size - 1), 0);
        uint word = texel.a < 0.5 ? 0u : palette_at(int(texel.r * 255.0 + 0.5));
        if (word == 0u) continue;
        if (found++ == 0) masked = (word & 0x8000u) != 0u;
        color += color_of(word);
    }
    if (found == 0 || found * 2 < n * n) discard;
    return Texel(color / float(found), masked);
}

Texel replaced(uint mode, vec2 uv, vec2 dx, vec2 dy) {
    if (mode == 5u) return indexed_replacement(uv, dx, dy);
    vec4 texel = replacement_at(uv, dx, dy);
    if (mode == 1u) {
        uint native = fetch_texel(ivec2(floor(uv)));
        if (texel.a == 0.0 || native == 0u) discard;
        return Texel(texel.rgb, (native & 0x8000u) != 0u);
    }
    if (mode == 2u) {
        if (texel.a < 128.0 / 255.0) discard;
        return Texel(texel.rgb, false);
    }
    if (mode == 4u) {
        if (texel.a == 0.0) discard;
        return Texel(texel.rgb, texel.a < 1.0);
    }
    bool masked = texel.a <= 242.0 / 255.0;
    if (texel == vec4(0.0) || (!masked && texel.rgb == vec3(0.0))) discard;
    return Texel(texel.rgb, masked);
}
)";

static constexpr char FRAGMENT_HEAD[] = R"(#version 330
noperspective in vec2 v_uv;
noperspective in vec3 v_color;
in vec2 v_native;
in vec2 v_deep_uv;
in vec3 v_deep_color;
flat in uvec4 v_page, v_draw;
flat in ivec4 v_limits;
flat in uint v_window;
flat in vec4 v_hd_source;
flat in int v_deep, v_solid;
)";

static constexpr char FRAGMENT_MAIN[] = R"(
vec3 vertex_color() {
    if (v_deep == 0) return v_color;
    return (v_deep & 2) != 0 ? v_deep_color : v_deep_color * gl_FragCoord.w;
}

uniform int u_semipass; // 1 only texels that are never semi-transparent, 2 only the others
uniform int u_maskset;
uniform int u_bcls;     // stencil only: 1 marks what glows, 2 unmarks

void main() {
    vec2 uv = (v_deep & 1) != 0 ? v_deep_uv : v_uv;
    Texel texel = sampled(uv);
    uint semi = v_draw.y;

    if (u_bcls != 0) {
        bool adds = texel.masked && (semi == 2u || semi == 4u);
        if (u_bcls == 1 ? v_solid == 0 && !adds : semi != 0u && texel.masked) discard;
        frag = blend_factor = vec4(0.0);
        return;
    }
    if (u_semipass == (texel.masked ? 1 : 2)) discard;

    bool raw = (v_draw.z & 1u) != 0u;
    vec3 shade = raw ? texel.color * 255.0 : modulated(texel.color, shade_of(vertex_color()), u_accurate != 0);
    vec3 color = u_dither != 0 && (v_draw.z & 2u) != 0u ? dithered(shade, v_native * gl_FragCoord.w) : cut_off(shade);
    put_out(color, texel.masked ? semi : 0u, texel.masked || u_maskset != 0);
}
)";

static constexpr char SAMPLE_NEAREST[] = R"(
Texel sampled(vec2 uv) { return nearest(uv); }
)";

static constexpr char SAMPLE_BILINEAR[] = R"(
Texel sampled(vec2 uv) { return bilinear(uv); }
)";

static constexpr char SAMPLE_REPLACED[] = R"(
Texel sampled(vec2 uv) { return replaced(v_draw.w >> 5, uv, dFdx(uv), dFdy(uv)); }
)";

static constexpr char SAMPLE_FILTERED[] = R"(
Texel sampled(vec2 uv) {
    vec2 dx = dFdx(uv), dy = dFdy(uv);
    uint filtering = v_draw.w & 15u;
    Texel texel;
    if (filtering == 0u) texel = nearest(uv);
    else if (filtering == 1u) texel = bilinear(uv);
    else if (filtering == 2u) texel = stable_bilinear(uv, dx, dy);
    else if (filtering == 3u) texel = edge_directed(uv, dx, dy);
    else texel = squeezed(uv, dx);
    return (v_draw.w & 16u) != 0u ? distant(texel, uv, dx, dy) : texel;
}
)";

static constexpr auto s_textured_fragment = joined(FRAGMENT_HEAD, GLSL_COLORS, GLSL_DITHER, GLSL_OUTPUT, TEXELS, SAMPLE_NEAREST, FRAGMENT_MAIN);
const char* const TEXTURED_FRAGMENT = s_textured_fragment.data();
static constexpr auto s_bilinear_fragment = joined(FRAGMENT_HEAD, GLSL_COLORS, GLSL_DITHER, GLSL_OUTPUT, TEXELS, BILINEAR_FILTER, SAMPLE_BILINEAR, FRAGMENT_MAIN);
const char* const BILINEAR_FRAGMENT = s_bilinear_fragment.data();
static constexpr auto s_filtered_fragment =
    joined(FRAGMENT_HEAD, GLSL_COLORS, GLSL_DITHER, GLSL_OUTPUT, TEXELS, BILINEAR_FILTER, OTHER_FILTERS, SAMPLE_FILTERED, FRAGMENT_MAIN);
const char* const FILTERED_FRAGMENT = s_filtered_fragment.data();
static constexpr auto s_replaced_fragment = joined(FRAGMENT_HEAD, GLSL_COLORS, GLSL_DITHER, GLSL_OUTPUT, TEXELS, REPLACED_TEXTURES, SAMPLE_REPLACED, FRAGMENT_MAIN);
const char* const REPLACED_FRAGMENT = s_replaced_fragment.data();

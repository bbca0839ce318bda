// The built-in effects. A shader gets v_uv and the size of its target (u_size, and u_rcp = 1 / u_size), and writes its result
// to o.
#include "runtime/present/effect_chain.h"

#include <iterator>

// Smooths edges between light and dark. The shader follows an edge to both ends, and shifts the sample across the edge. The
// closer the sample is to an end, the larger the shift.
static const char FXAA_FS[] = R"(
uniform float u_quality;

float luma(vec2 at) { return dot(textureLod(u_tex, at, 0.0).rgb, vec3(0.299, 0.587, 0.114)); }

void main() {
    bool hq = u_quality > 0.5;
    vec3 center = textureLod(u_tex, v_uv, 0.0).rgb;
    float m = dot(center, vec3(0.299, 0.587, 0.114));
    vec2 dx = vec2(u_rcp.x, 0.0), dy = vec2(0.0, u_rcp.y);
    float n = luma(v_uv + dy), s = luma(v_uv - dy), e = luma(v_uv + dx), w = luma(v_uv - dx);
    float lightest = max(m, max(max(n, s), max(e, w)));
    float range = lightest - min(m, min(min(n, s), min(e, w)));
    if (range < max(hq ? 0.0417 : 0.0625, 0.125 * lightest)) {
        o = vec4(center, 1.0);
        return;
    }
    float ne = luma(v_uv + dx + dy), sw = luma(v_uv - dx - dy);
    float nw = luma(v_uv - dx + dy), se = luma(v_uv + dx - dy);
    float across_y = abs(nw + ne - 2.0 * n) + 2.0 * abs(w + e - 2.0 * m) + abs(sw + se - 2.0 * s);
    float across_x = abs(nw + sw - 2.0 * w) + 2.0 * abs(n + s - 2.0 * m) + abs(ne + se - 2.0 * e);
    bool horizontal = across_y >= across_x;

    float l1 = horizontal ? s : w, l2 = horizontal ? n : e;
    float g1 = abs(l1 - m), g2 = abs(l2 - m);
    bool negative = g1 >= g2;
    float gradient = 0.25 * max(g1, g2);
    vec2 across = (horizontal ? dy : dx) * (negative ? -1.0 : 1.0);
    vec2 along = horizontal ? dx : dy;
    float local = 0.5 * (m + (negative ? l1 : l2));

    vec2 start = v_uv + 0.5 * across;
    vec2 p1 = start - along, p2 = start + along;
    float end1 = luma(p1) - local, end2 = luma(p2) - local;
    bool done1 = abs(end1) >= gradient, done2 = abs(end2) >= gradient;
    for (int i = 1; i < (hq ? 12 : 8) && !(done1 && done2); i++) {
        float stride = i < 2 ? 1.0 : i < 5 ? 1.5 : i < 8 ? 2.0 : 4.0;
        if (!done1) {
            p1 -= along * stride;
            end1 = luma(p1) - local;
            done1 = abs(end1) >= gradient;
        }
        if (!done2) {
            p2 += along * stride;
            end2 = luma(p2) - local;
            done2 = abs(end2) >= gradient;
        }
    }
    float distance1 = horizontal ? v_uv.x - p1.x : v_uv.y - p1.y;
    float distance2 = horizontal ? p2.x - v_uv.x : p2.y - v_uv.y;
    float nearer = distance1 < distance2 ? end1 : end2;
    bool moves = (nearer < 0.0) != (m - local < 0.0);
    float edge = moves ? 0.5 - min(distance1, distance2) / (distance1 + distance2) : 0.0;

    float average = (2.0 * (n + s + e + w) + ne + nw + se + sw) / 12.0;
    float single = clamp(abs(average - m) / range, 0.0, 1.0);
    single = (3.0 - 2.0 * single) * single * single;
    o = vec4(textureLod(u_tex, v_uv + max(edge, 0.75 * single * single) * across, 0.0).rgb, 1.0);
}
)";

// Selects what is bright among the things that may glow, with a soft threshold.
static const char BLOOM_BRIGHT_FS[] = R"(
uniform float u_thr;

void main() {
    vec2 r = 0.25 / u_size;
    float mask = textureLod(u_mask, v_uv - r, 0.0).r + textureLod(u_mask, v_uv + vec2(r.x, -r.y), 0.0).r +
                 textureLod(u_mask, v_uv + vec2(-r.x, r.y), 0.0).r + textureLod(u_mask, v_uv + r, 0.0).r;
    vec3 c = textureLod(u_tex, v_uv, 0.0).rgb * mask * 0.25;
    float light = max(c.r, max(c.g, c.b));
    const float knee = 0.15;
    float soft = clamp(light - u_thr + knee, 0.0, 2.0 * knee);
    soft = soft * soft / (4.0 * knee + 1e-5);
    o = vec4(c * max(soft, light - u_thr) / max(light, 1e-4), 1.0);
}
)";

// A Gaussian blur with nine weights, read as five samples between texels.
static const char BLUR_FS[] = R"(
uniform vec2 u_dir;

void main() {
    vec2 d = u_dir * u_rcp;
    vec3 sum = textureLod(u_tex, v_uv, 0.0).rgb * 0.2270270;
    sum += textureLod(u_tex, v_uv + 1.3846154 * d, 0.0).rgb * 0.3162162;
    sum += textureLod(u_tex, v_uv - 1.3846154 * d, 0.0).rgb * 0.3162162;
    sum += textureLod(u_tex, v_uv + 3.2307692 * d, 0.0).rgb * 0.0702703;
    sum += textureLod(u_tex, v_uv - 3.2307692 * d, 0.0).rgb * 0.0702703;
    o = vec4(sum, 1.0);
}
)";

static const char BLOOM_COMPOSITE_FS[] = R"(
uniform float u_strength;

void main() {
    if (texelFetch(u_mask, ivec2(gl_FragCoord.xy) - u_org, 0).r < 0.5) discard;
    o = vec4(clamp(textureLod(u_bloom, v_uv, 0.0).rgb * u_strength, 0.0, 1.0), 0.0);
}
)";

static const char FXAA_PFX[] = R"(pfx 1
pass fxaa
    shader builtin:fxaa
    input u_tex source
    uniform u_quality 0
)";

static const char FXAA_HQ_PFX[] = R"(pfx 1
pass fxaa
    shader builtin:fxaa
    input u_tex source
    uniform u_quality 1
)";

// Adds a glow around bright things, but never around flat parts of the picture such as text. Only the last pass has the size of
// the window. The player sets strength and threshold.
static const char BLOOM_PFX[] = R"(pfx 1
pass bright
    shader builtin:bloom_bright
    input u_tex source_down
    input u_mask mask
    uniform u_thr 0.55
    scale 0.25
    format rgba16f
    generated reuse
pass h1
    shader builtin:blur
    input u_tex previous
    uniform u_dir 1 0
    scale 0.25
    format rgba16f
    generated reuse
pass v1
    shader builtin:blur
    input u_tex previous
    uniform u_dir 0 1
    scale 0.25
    format rgba16f
    generated reuse
pass h2
    shader builtin:blur
    input u_tex previous
    uniform u_dir 2 0
    scale 0.25
    format rgba16f
    generated reuse
pass v2
    shader builtin:blur
    input u_tex previous
    uniform u_dir 0 2
    scale 0.25
    format rgba16f
    generated reuse
pass h3
    shader builtin:blur
    input u_tex previous
    uniform u_dir 3 0
    scale 0.25
    format rgba16f
    generated reuse
pass v3
    shader builtin:blur
    input u_tex previous
    uniform u_dir 0 3
    scale 0.25
    format rgba16f
    generated reuse
pass composite
    shader builtin:bloom_composite
    input u_bloom previous
    input u_mask mask
    uniform u_strength 1.0
    blend screen
)";

struct NamedText {
    const char *name, *text;
};

static const char* find(const NamedText* begin, const NamedText* end, const std::string& name) {
    for (const NamedText* t = begin; t != end; t++)
        if (name == t->name) return t->text;
    return nullptr;
}

const char* pfx_builtin_shader(const std::string& name) {
    static constexpr NamedText SHADERS[] = {
        {"fxaa", FXAA_FS}, {"bloom_bright", BLOOM_BRIGHT_FS}, {"blur", BLUR_FS}, {"bloom_composite", BLOOM_COMPOSITE_FS}};
    return find(SHADERS, std::end(SHADERS), name);
}

const char* pfx_builtin_preset(const std::string& name) {
    static constexpr NamedText PRESETS[] = {{"bloom", BLOOM_PFX}, {"fxaa", FXAA_PFX}, {"fxaa_hq", FXAA_HQ_PFX}};
    return find(PRESETS, std::end(PRESETS), name);
}

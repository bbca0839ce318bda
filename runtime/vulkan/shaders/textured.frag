#version 450
#extension GL_GOOGLE_include_directive : require
#include "position.glsl"
#include "output.glsl"
// True for textures that are filtered or squeezed. This is a constant, because some drivers execute both sides of a branch.
layout(constant_id = 0) const bool filtered = false;
layout(set = 0, binding = 0) uniform usampler2D vram; // raw words
layout(location = 0) noperspective in vec2 flat_texel;
layout(location = 1) in vec2 deep_texel;
layout(location = 2) noperspective in vec4 color;
layout(location = 3) flat in ivec4 source;
// `x` is 0 for textures with 16 colors, 1 for 256 colors, and 2 for 15-bit textures. `y` is 1 if texels aren't shaded. `z` is
// the blending mode + 1, or 0 for opaque shapes. In `w`, bit 0 is set for dithering, and bit 1 for squeezed textures.
layout(location = 4) flat in uvec4 kind;
layout(location = 5) flat in ivec4 limits;
layout(location = 6) in vec4 deep_color; // the color, multiplied by w
layout(location = 7) flat in uint window;
layout(location = 8) flat in uint in_perspective;

uint word_at(int x, int y) { return texelFetch(vram, ivec2(x & 1023, y), 0).r; }

// Clamps a texel's position to the limits. Coordinates may exceed 255: they are clamped before they wrap, so that a filter
// doesn't sample the opposite edge of the page.
ivec2 kept(ivec2 t) { return clamp(t, limits.xy, limits.zw); }
ivec2 in_page(ivec2 t) {
    t &= 255;
    ivec2 mask = ivec2(window & 31u, window >> 5 & 31u) * 8, offset = ivec2(window >> 10 & 31u, window >> 15 & 31u) * 8;
    return (t & ~mask) | (offset & mask);
}

uint texel_at(ivec2 t) {
    t = in_page(kept(t));
    // `size` is the number of bits per texel. A word holds most + 1 texels.
    int bits = 2 - int(kind.x), most = (1 << bits) - 1, size = 16 >> bits;
    uint word = word_at(source.x + (t.x >> bits), source.y + t.y);
    if (bits == 0) return word;
    uint index = word >> ((t.x & most) * size) & ((1u << size) - 1u);
    return word_at(source.z + int(index), source.w);
}

void main() {
    vec2 at = in_perspective != 0u ? deep_texel : flat_texel;
    uint texel;
    vec3 rgb;
    bool masked;
    if (!filtered) {
        texel = texel_at(ivec2(floor(at)));
        if (texel == 0u) discard;
        rgb = color_of(texel, push.accurate != 0);
        masked = texel >> 15 != 0u;
    } else if ((kind.w & 2u) != 0u) { // the mean of all texels from this pixel's to the next pixel's
        ivec2 t = ivec2(floor(at));
        int next = int(floor(at.x + dFdx(at.x))), way = next < t.x ? -1 : 1;
        float found = 0;
        rgb = vec3(0);
        do {
            texel = texel_at(t);
            if (texel != 0u) {
                if (found == 0) masked = texel >> 15 != 0u;
                rgb += color_of(texel, push.accurate != 0);
                found += 1;
            }
            t.x += way;
        } while ((next - t.x) * way > 0);
        if (found == 0) discard;
        rgb /= found;
    } else {
        at += push.bias;
        ivec2 base = ivec2(floor(at));
        vec2 f = at - vec2(base) - 0.5, part = abs(f);
        ivec2 next = base + ivec2(f.x < 0 ? -1 : 1, f.y < 0 ? -1 : 1);
        uint taps[4] = uint[](texel_at(base), texel_at(ivec2(next.x, base.y)), texel_at(ivec2(base.x, next.y)), texel_at(next));
        if (taps[0] == 0u) discard;
        float weights[4] = float[]((1 - part.x) * (1 - part.y), part.x * (1 - part.y), (1 - part.x) * part.y, part.x * part.y);
        float sum = 0, bit = 0;
        rgb = vec3(0);
        for (int i = 0; i < 4; i++) {
            if (taps[i] == 0u) continue;
            rgb += color_of(taps[i], push.accurate != 0) * weights[i];
            bit += float(taps[i] >> 15) * weights[i];
            sum += weights[i];
        }
        rgb /= sum;
        masked = bit / sum >= 0.5;
    }
    if (push.pass == (masked ? 1 : 2)) discard;
    vec3 at_vertices = in_perspective != 0u ? deep_color.rgb * gl_FragCoord.w : color.rgb;
    vec3 shade = kind.y != 0u ? rgb * 255.0 : modulated(rgb, shade_of(at_vertices), push.accurate != 0);
    put_out(shade, masked ? kind.z : 0u, (kind.w & 1u) != 0u, masked || push.set_mask != 0);
}

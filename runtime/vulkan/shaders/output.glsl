// Every pixel outputs a color and a factor for the background, so that all blending modes except subtraction can share a draw.
#include "../../render/colors.glsl"
layout(location = 0, index = 0) out vec4 result;
layout(location = 0, index = 1) out vec4 beneath; // the alpha is the share of the background that stays

// Sets the outputs. Only blended colors are reduced to 5 bits and need dithering.
void put_out(vec3 shade, uint semi, bool dithers, bool masked) {
    vec3 color = shade / 255.0;
    if (push.accurate != 0) {
        ivec2 pixel = ivec2(gl_FragCoord.xy / push.scale) - ivec2(push.shift, 0);
        color = dithers && semi != 0u ? dithered(shade, pixel, true) : cut_off(shade);
    }
    vec4 over = blended(color, semi, push.accurate != 0);
    result = vec4(over.rgb, masked ? 1 : 0);
    beneath = over.aaaa;
}

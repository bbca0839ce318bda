// Takes screenshots of the window as the player sees it. With PSX_PRESENT_SHOT_BURST=N, a request saves the next N pictures, to
// compare generated pictures with the guest's. With PSX_PRESENT_SHOT_GENERATED=1, single screenshots are only taken of
// generated pictures.
#include "runtime/present/gl_present_local.h"

#include "common/png.h"
#include "platform/environment.h"
#include "runtime/present/screenshot_queue.h"

#include <cstring>
#include <string>
#include <vector>

struct Shot {
    WindowSize size;
    std::vector<u8> rgb; // top row first
    bool generated;
    u64 flip; // number of the guest's picture that it belongs to
};

static Shot read_window() {
    Shot shot = {window_size(), {}, g_present_kind.generated, g_present_kind.flip};
    const size_t row = size_t(shot.size.w) * 3, rows = size_t(shot.size.h);
    std::vector<u8> upside_down(row * rows);
    bind_window(GL_READ_FRAMEBUFFER);
    p_glPixelStorei(GL_PACK_ALIGNMENT, 1);
    p_glReadPixels(0, 0, shot.size.w, shot.size.h, GL_RGB, GL_UNSIGNED_BYTE, upside_down.data());
    p_glPixelStorei(GL_PACK_ALIGNMENT, 4);
    shot.rgb.resize(upside_down.size());
    for (size_t y = 0; y < rows; y++) memcpy(&shot.rgb[y * row], &upside_down[(rows - 1 - y) * row], row);
    return shot;
}

static bool write(const char* path, const Shot& shot) {
    return png_write(path, u32(shot.size.w), u32(shot.size.h), 3, shot.rgb.data());
}

static bool write_burst(const std::string& path, const std::vector<Shot>& shots) {
    bool good = true;
    for (size_t i = 0; i < shots.size(); i++) {
        char tail[64];
        snprintf(tail, sizeof tail, "_%02zu_%c_f%llu.png", i, shots[i].generated ? 'g' : 'r',
                 (unsigned long long)shots[i].flip);
        good &= write((path + tail).c_str(), shots[i]);
    }
    return good;
}

void take_screenshot() {
    constexpr int LONGEST = 240;
    static const size_t s_burst_length = size_t(env_number("PSX_PRESENT_SHOT_BURST", 0, 0, LONGEST));
    static std::vector<Shot> s_burst;
    static char s_path[SHOT_PATH_BYTES];

    if (!s_burst_length && !g_present_kind.generated && env_on("PSX_PRESENT_SHOT_GENERATED")) return;
    if (s_burst.empty() && !present_shot_take(s_path, sizeof s_path)) return;
    if (!s_burst_length) return present_shot_done(write(s_path, read_window()));
    s_burst.push_back(read_window());
    if (s_burst.size() < s_burst_length) return;
    present_shot_done(write_burst(s_path, s_burst));
    s_burst.clear();
}

// With PSX_PGXP_TRI_LOG=FILE, writes a line for each triangle and each clear of the depth buffer, as long as the file FILE.on
// exists.
#include "common/log.h"
#include "platform/environment.h"
#include "runtime/opengl/gl_draw.h"

#include <cstdio>
#include <string>
#include <unistd.h>

const bool g_logs_triangles = *env_text("PSX_PGXP_TRI_LOG") != 0;

static FILE* open_log() {
    static FILE* s_file;
    static bool s_failed;
    static const std::string s_path = env_text("PSX_PGXP_TRI_LOG"), s_switch = s_path + ".on";
    const bool is_on = access(s_switch.c_str(), F_OK) == 0;
    if (is_on && !s_file && !s_failed) {
        s_file = fopen(s_path.c_str(), "a");
        s_failed = !s_file;
        if (s_failed) log_error("PSX_PGXP_TRI_LOG: can't write %s", s_path.c_str());
    }
    if (!is_on && s_file) {
        fclose(s_file);
        s_file = nullptr;
    }
    return s_file;
}

template <typename Vertex> static void write(char kind, DepthMode depth, int semi, const Vertex v[3]) {
    FILE* log = open_log();
    if (!log) return;
    const bool has_depth = v[0].sz > 0;
    fprintf(log, "%c %d %d %d", kind, int(depth), semi, has_depth);
    for (int i = 0; i < 3; i++)
        fprintf(log, " %.3f %.3f %.1f", double(v[i].x), double(v[i].y), has_depth ? double(v[i].sz) : 0);
    const VramRect& area = g_draw.rules.area;
    fprintf(log, " area %d %d %d %d\n", area.x0, area.y0, area.x1, area.y1);
}
void write_triangle(const FlatVertex vertices[3], DepthMode depth, int semi) { write('G', depth, semi, vertices); }
void write_triangle(const TexturedVertex vertices[3], DepthMode depth, int semi) { write('T', depth, semi, vertices); }

void write_depth_clear() {
    if (FILE* log = open_log()) fputs("C\n", log);
}

// Plays recorded words for the GPU's ports and shows what they drew.
#include "common/crc32.h"
#include "common/png.h"
#include "platform/files.h"
#include "runtime/gpu/gpu.h"
#include "runtime/render/backend.h"

#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <sstream>
#include <string>
#include <vector>

namespace {

const char HELP[] = R"(gp0_player FILE [PICTURE.png [X Y W H]]
  Sends the file's words to the ports, prints the CRC-32 of the video memory and writes it, or part of it, as a PNG.
  The file is text: "gp0" or "gp1", then words for that port in hexadecimal. # starts a comment.
)";

[[noreturn]] void refuse(const std::string& problem) {
    std::fprintf(stderr, "gp0_player: %s\n", problem.c_str());
    std::exit(2);
}

void play(const std::string& text) {
    std::istringstream lines(text);
    std::string line, token;
    void (*port)(u32) = gpu_write_gp0;
    for (int number = 1; std::getline(lines, line); number++) {
        std::istringstream tokens(line.substr(0, line.find('#')));
        while (tokens >> token) {
            if (token == "gp0" || token == "gp1") {
                port = token == "gp0" ? gpu_write_gp0 : gpu_write_gp1;
                continue;
            }
            char* end;
            const unsigned long word = std::strtoul(token.c_str(), &end, 16);
            if (*end || word > 0xFFFFFFFF) refuse("line " + std::to_string(number) + ": not a word: " + token);
            port(u32(word));
        }
    }
}

bool write_picture(const char* path, int x, int y, int w, int h) {
    std::vector<u32> pixels(size_t(w) * size_t(h));
    gr_render_display(pixels.data(), u32(w) * sizeof(u32), x, y, w, h);
    std::vector<u8> rgb;
    for (const u32 pixel : pixels)
        for (const int shift : {16, 8, 0}) rgb.push_back(u8(pixel >> shift));
    return png_write(path, u32(w), u32(h), 3, rgb.data(), PngData::compressed);
}

} // namespace

int main(int argc, char** argv) {
    if (argc != 2 && argc != 3 && argc != 7) {
        std::fputs(HELP, stderr);
        return 2;
    }
    std::string text, error;
    if (read_text_file(argv[1], text, 1 << 30, &error) != FileRead::ok) refuse(error);
    gpu_init();
    play(text);
    std::printf("%08X\n", crc32_compute(gpu_get_vram(), gpu_get_vram_bytes()));
    if (argc == 2) return 0;

    int area[] = {0, 0, VRAM_W, VRAM_H};
    for (int i = 3; i < argc; i++) area[i - 3] = std::atoi(argv[i]);
    const auto [x, y, w, h] = area;
    if (w <= 0 || h <= 0 || w > VRAM_W || h > VRAM_H) refuse("no such part of the video memory");
    return write_picture(argv[2], x, y, w, h) ? 0 : 1;
}

// Writes the picture and the sound to files.
#include "common/bytes.h"
#include "common/png.h"
#include "runtime/core/traps.h"
#include "runtime/devices/spu/spu.h"
#include "runtime/gpu/gpu.h"
#include "runtime/render/backend.h"
#include "tools/run_exe/run_exe.h"

#include <utility>

static FILE* s_wav;

static bool has_written_vram(const char* path) {
    const u32 scale = u32(gr_scale()), w = VRAM_W * scale, h = VRAM_H * scale;
    std::vector<u32> picture(size_t(w) * h);
    gr_render_display_hires(picture.data(), w * sizeof(u32), 0, 0, VRAM_W, VRAM_H);
    std::vector<u8> pixels;
    pixels.reserve(picture.size() * 3);
    for (const u32 pixel : picture)
        for (const int shift : {16, 8, 0}) pixels.push_back(u8(pixel >> shift));
    return png_write(path, w, h, 3, pixels.data(), PngData::compressed);
}

void write_vram() {
    if (g_options.vram && !has_written_vram(g_options.vram)) refuse("cannot write", g_options.vram);
}

static void write_wav_header() {
    const u32 rate = SOUND_RATE, size = u32(ftell(s_wav)) - 44;
    u8 bytes[44];
    ByteWriter header(bytes, sizeof bytes);
    header.bytes("RIFF", 4);
    header.put_u32(36 + size);
    header.bytes("WAVEfmt ", 8);
    header.put_u32(16);
    header.put_u16(1); // PCM
    header.put_u16(2);
    header.put_u32(rate);
    header.put_u32(rate * 4);
    header.put_u16(4);
    header.put_u16(16);
    header.bytes("data", 4);
    header.put_u32(size);
    rewind(s_wav);
    fwrite(bytes, sizeof bytes, 1, s_wav);
}

static bool has_written_wav() {
    spu_catch_up();
    write_wav_header();
    const bool failed = ferror(s_wav);
    return !fclose(s_wav) && !failed;
}

void end_recording() {
    if (s_wav && !has_written_wav()) refuse("cannot write", g_options.wav);
}

static void (*s_report_halt)(const char* reason);

// Writes the picture and the sound right after a crash, when they matter most. At exit it would be too late for the picture,
// because graphics drivers have partly shut down by then.
static void save_what_a_fault_leaves(const char* reason) {
    if (s_report_halt) s_report_halt(reason);
    if (g_options.vram) has_written_vram(g_options.vram);
    if (s_wav) has_written_wav();
}

int start_recording(Start&) {
    s_report_halt = std::exchange(g_psx_report_halt, save_what_a_fault_leaves);
    if (!g_options.wav) return GO_ON;
    s_wav = fopen(g_options.wav, "wb");
    if (!s_wav) refuse("cannot write", g_options.wav);
    fseek(s_wav, 44, SEEK_SET);
    spu_set_pcm_overlay([](i16* frames, int count) { fwrite(frames, 4, size_t(count), s_wav); });
    return GO_ON;
}

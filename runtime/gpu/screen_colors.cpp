#include "runtime/gpu/screen_colors.h"

#include "runtime/gpu/display.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <cstring>

namespace {

struct Vector {
    double v[3];
};
struct Matrix {
    double m[3][3];
};

} // namespace

static Vector operator*(const Matrix& a, const Vector& b) {
    Vector out{};
    for (int i = 0; i < 3; i++)
        for (int j = 0; j < 3; j++) out.v[i] += a.m[i][j] * b.v[j];
    return out;
}

static Matrix operator*(const Matrix& a, const Matrix& b) {
    Matrix out{};
    for (int i = 0; i < 3; i++)
        for (int j = 0; j < 3; j++)
            for (int k = 0; k < 3; k++) out.m[i][j] += a.m[i][k] * b.m[k][j];
    return out;
}

static Matrix inverse(const Matrix& a) {
    // Cyclic indices give each cofactor the right sign.
    const auto cofactor = [&](int i, int j) {
        const int i1 = (i + 1) % 3, i2 = (i + 2) % 3, j1 = (j + 1) % 3, j2 = (j + 2) % 3;
        return a.m[i1][j1] * a.m[i2][j2] - a.m[i1][j2] * a.m[i2][j1];
    };
    const double determinant = a.m[0][0] * cofactor(0, 0) + a.m[0][1] * cofactor(0, 1) + a.m[0][2] * cofactor(0, 2);
    Matrix out;
    for (int i = 0; i < 3; i++)
        for (int j = 0; j < 3; j++) out.m[i][j] = cofactor(j, i) / determinant;
    return out;
}

// --- Primaries: CIE xy of red, green, blue and white ---

namespace {

struct Chromaticity {
    double x, y;
};
struct Primaries {
    Chromaticity color[3], white;
};

} // namespace
static constexpr Chromaticity D65 = {0.3127, 0.329};
static constexpr Primaries SRGB = {{{0.64, 0.33}, {0.3, 0.6}, {0.15, 0.06}}, D65};
static constexpr Primaries DISPLAY_P3 = {{{0.68, 0.32}, {0.265, 0.69}, {0.15, 0.06}}, D65};
static constexpr Primaries TUBE = {{{0.63, 0.34}, {0.31, 0.595}, {0.155, 0.07}}, D65};
static constexpr Primaries TRINITRON_TUBE = {{{0.625, 0.34}, {0.28, 0.595}, {0.155, 0.07}}, D65};

static Vector to_xyz(Chromaticity c) { return {{c.x / c.y, 1.0, (1.0 - c.x - c.y) / c.y}}; }

static Matrix rgb_to_xyz(const Primaries& primaries) {
    Matrix columns;
    for (int j = 0; j < 3; j++) {
        const Vector xyz = to_xyz(primaries.color[j]);
        for (int i = 0; i < 3; i++) columns.m[i][j] = xyz.v[i];
    }
    // Scales the three primaries so that together they make white.
    const Vector scale = inverse(columns) * to_xyz(primaries.white);
    for (auto& row : columns.m)
        for (int j = 0; j < 3; j++) row[j] *= scale.v[j];
    return columns;
}

// --- Models ---

namespace {

struct Model {
    const Primaries* primaries;
    double gamma, peak, floor; // `floor` is the light that black still emits
};

} // namespace

static Model model_for(const ColorLutParams& params) {
    const auto gamma = [&](double usual) { return 2.4 + 0.4 * std::min(params.strength < 0 ? usual : params.strength, 1.0); };
    switch (params.kind) {
    case GPU_SCREEN_CRT: return {&TUBE, gamma(0), 0.92, 0.004};
    case GPU_SCREEN_COMPOSITE: return {&TUBE, gamma(0.25), 0.9, 0.012};
    default: return {&TRINITRON_TUBE, 2.35, 0.95, 0.002};
    }
}

static u8 encode(double linear) {
    const double value = linear <= 0.0031308 ? 12.92 * linear : 1.055 * std::pow(linear, 1 / 2.4) - 0.055;
    return value < 0 ? 0 : u8(std::min(value, 1.0) * 255 + 0.5);
}

static void fill_model(ColorLut* lut, const ColorLutParams& params) {
    const Model model = model_for(params);
    const Matrix convert = inverse(rgb_to_xyz(params.primaries == 1 ? DISPLAY_P3 : SRGB)) * rgb_to_xyz(*model.primaries);
    double light[32];
    for (int i = 0; i < 32; i++) light[i] = std::min(1.0, std::pow(i / 31.0, model.gamma) * model.peak);
    for (u32 color = 0; color < 32768; color++) {
        const Vector out = convert * Vector{{light[color & 31], light[color >> 5 & 31], light[color >> 10 & 31]}};
        for (int i = 0; i < 3; i++)
            lut->rgb[color][i] = encode(std::clamp(out.v[i], 0.0, 1.0) * (1 - model.floor) + model.floor);
    }
}

// --- Interface ---

bool screen_kind_from_name(const char* name, int* kind) {
    static const char* const NAMES[] = {"raw", "crt", "composite", "trinitron"};
    for (int i = 0; name && i < 4; i++) {
        if (std::strcmp(name, NAMES[i]) != 0) continue;
        *kind = i;
        return true;
    }
    return false;
}

ColorLut* color_lut_create(const ColorLutParams* params) {
    auto* lut = static_cast<ColorLut*>(std::malloc(sizeof(ColorLut)));
    if (lut) fill_model(lut, *params);
    return lut;
}

void color_lut_destroy(ColorLut* lut) { std::free(lut); }
void color_lut_map555(const ColorLut* lut, u16 color, u8* r, u8* g, u8* b) {
    const u8* rgb = lut->rgb[color & 0x7FFF];
    *r = rgb[0];
    *g = rgb[1];
    *b = rgb[2];
}

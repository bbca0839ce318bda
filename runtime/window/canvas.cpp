#include "runtime/window/canvas.h"

#include "launcher/runtime_ui.h"
#include "platform/clock.h"
#include "platform/drives.h"
#include "runtime/window/menu_host.h"

#include <SDL3/SDL.h>
#include <algorithm>
#include <backends/imgui_impl_opengl3.h>
#include <cfloat>
#include <cmath>
#include <imgui.h>
#include <vector>

static struct {
    ImGuiContext* context;
    ImGuiContext* callers;  // context of the caller, which may use ImGui, too
    float scale;            // scale for which the font texture was made
    SDL_Renderer* renderer; // renderer that owns the font texture
    SDL_Texture* letters;
    bool opengl; // ImGui's OpenGL backend has been started
    u64 last_ns;
} s_canvas;

// --- Fonts ---

// Returns the menu's scale. The menu is designed for 1280 x 720 and grows with the window. If the desktop enlarges text, the
// menu is enlarged, too, as long as 640 x 480 of its units fit into the window.
static float scale_for(int width, int height, float desktop_scale) {
    const float fits = std::min(float(width) / 1280, float(height) / 720);
    const float at_most = std::min(float(width) / 640, float(height) / 480);
    return std::max(std::floor(std::max(fits, std::min(desktop_scale, at_most)) * 8) / 8, 1.f);
}

static std::string font_file(const std::string& folder) {
    const std::string candidates[] = {folder + "/LatoLatin-Regular.ttf", folder + "/DejaVuSans.ttf",
                                      "/usr/share/fonts/truetype/dejavu/DejaVuSans.ttf"};
    for (const std::string& path : candidates)
        if (can_be_reached(path)) return path; // the file may be on a drive that no longer answers
    return "";
}

static void add_font(const std::string& file, float size) {
    ImFontAtlas* atlas = ImGui::GetIO().Fonts;
    ImFontConfig config;
    config.SizePixels = size;
    if (file.empty())
        atlas->AddFontDefault(&config);
    else
        atlas->AddFontFromFileTTF(file.c_str(), size, &config);
}

static void make_letters(float scale, const std::string& folder) {
    constexpr float SIZES[UI_FONTS] = {18, 16, 26};
    ImGui::GetIO().Fonts->Clear();
    const std::string file = font_file(folder);
    for (const float size : SIZES) add_font(file, size * scale);
    s_canvas.scale = scale;
}

// --- Through the window's SDL renderer ---

static bool upload_letters(SDL_Renderer* renderer) {
    u8* pixels;
    int width, height;
    ImGui::GetIO().Fonts->GetTexDataAsRGBA32(&pixels, &width, &height);
    s_canvas.letters = SDL_CreateTexture(renderer, SDL_PIXELFORMAT_ABGR8888, SDL_TEXTUREACCESS_STATIC, width, height);
    if (!s_canvas.letters) return false;
    SDL_UpdateTexture(s_canvas.letters, nullptr, pixels, width * 4);
    SDL_SetTextureBlendMode(s_canvas.letters, SDL_BLENDMODE_BLEND);
    ImGui::GetIO().Fonts->SetTexID(s_canvas.letters);
    return true;
}

static void draw_list(SDL_Renderer* renderer, const ImDrawList& list) {
    static std::vector<SDL_FColor> s_colors;
    s_colors.clear();
    for (const ImDrawVert& vertex : list.VtxBuffer) {
        const ImVec4 c = ImGui::ColorConvertU32ToFloat4(vertex.col);
        s_colors.push_back({c.x, c.y, c.z, c.w});
    }
    for (const ImDrawCmd& command : list.CmdBuffer) {
        const ImVec4& limit = command.ClipRect;
        const SDL_Rect clip = {int(limit.x), int(limit.y), int(limit.z - limit.x), int(limit.w - limit.y)};
        if (clip.w <= 0 || clip.h <= 0) continue;
        const ImDrawVert* vertices = list.VtxBuffer.Data + command.VtxOffset;
        SDL_SetRenderClipRect(renderer, &clip);
        SDL_RenderGeometryRaw(renderer, static_cast<SDL_Texture*>(command.GetTexID()), &vertices->pos.x, sizeof *vertices,
                              s_colors.data() + command.VtxOffset, sizeof(SDL_FColor), &vertices->uv.x, sizeof *vertices,
                              list.VtxBuffer.Size - int(command.VtxOffset), list.IdxBuffer.Data + command.IdxOffset,
                              int(command.ElemCount), sizeof(ImDrawIdx));
    }
}

// Draws in the pixels of the window instead of those of the game's picture.
static void draw_with_sdl(SDL_Renderer* renderer, const ImDrawData& data) {
    int width, height;
    SDL_RendererLogicalPresentation mode;
    SDL_GetRenderLogicalPresentation(renderer, &width, &height, &mode);
    SDL_SetRenderLogicalPresentation(renderer, 0, 0, SDL_LOGICAL_PRESENTATION_DISABLED);
    for (int i = 0; i < data.CmdListsCount; i++) draw_list(renderer, *data.CmdLists[i]);
    SDL_SetRenderClipRect(renderer, nullptr);
    SDL_SetRenderLogicalPresentation(renderer, width, height, mode);
}

// --- Frames ---

static void forget_letters() {
    if (s_canvas.letters) SDL_DestroyTexture(s_canvas.letters);
    s_canvas.letters = nullptr;
    if (s_canvas.opengl) ImGui_ImplOpenGL3_DestroyFontsTexture();
}

static bool prepare_to_draw() {
    if (g_host_overlay_renderer) {
        s_canvas.renderer = g_host_overlay_renderer;
        return s_canvas.letters || upload_letters(s_canvas.renderer);
    }
    if (!s_canvas.opengl) s_canvas.opengl = ImGui_ImplOpenGL3_Init();
    if (!s_canvas.opengl) return false;
    ImGui_ImplOpenGL3_NewFrame(); // creates the font texture on the first call
    if (!ImGui::GetIO().Fonts->IsBuilt()) ImGui_ImplOpenGL3_CreateFontsTexture();
    return true;
}

static void pass_on(const MenuMouse& mouse) {
    ImGuiIO& io = ImGui::GetIO();
    const bool is_there = mouse.x >= 0 && mouse.y >= 0;
    io.MousePos = is_there ? ImVec2(mouse.x * io.DisplaySize.x, mouse.y * io.DisplaySize.y) : ImVec2(-FLT_MAX, -FLT_MAX);
    io.MouseDown[0] = mouse.held || mouse.clicked;
    io.MouseWheel = mouse.wheel;
}

bool menu_canvas_begin(int width, int height, float desktop_scale, const MenuMouse& mouse, const std::string& fonts) {
    s_canvas.callers = ImGui::GetCurrentContext();
    if (!s_canvas.context) {
        s_canvas.context = ImGui::CreateContext();
        ImGui::SetCurrentContext(s_canvas.context);
        ImGui::GetIO().IniFilename = nullptr;
    }
    ImGui::SetCurrentContext(s_canvas.context);
    const float scale = scale_for(width, height, desktop_scale);
    if (scale != s_canvas.scale) {
        forget_letters();
        make_letters(scale, fonts);
    }
    if (!prepare_to_draw()) {
        ImGui::SetCurrentContext(s_canvas.callers);
        return false;
    }
    const u64 now = monotonic_ns();
    ImGuiIO& io = ImGui::GetIO();
    io.DisplaySize = {float(width), float(height)};
    io.DeltaTime = s_canvas.last_ns && now > s_canvas.last_ns ? float(now - s_canvas.last_ns) / 1e9f : 1 / 60.f;
    s_canvas.last_ns = now;
    pass_on(mouse);
    ImGui::NewFrame();
    return true;
}

void menu_canvas_end() {
    ImGui::Render();
    if (g_host_overlay_renderer)
        draw_with_sdl(g_host_overlay_renderer, *ImGui::GetDrawData());
    else
        ImGui_ImplOpenGL3_RenderDrawData(ImGui::GetDrawData());
    ImGui::SetCurrentContext(s_canvas.callers);
}

void menu_canvas_release() {
    if (!s_canvas.context) return;
    ImGuiContext* callers = ImGui::GetCurrentContext();
    ImGui::SetCurrentContext(s_canvas.context);
    if (s_canvas.letters) SDL_DestroyTexture(s_canvas.letters);
    if (s_canvas.opengl) ImGui_ImplOpenGL3_Shutdown();
    ImGui::DestroyContext(s_canvas.context);
    ImGui::SetCurrentContext(callers == s_canvas.context ? nullptr : callers);
    s_canvas = {};
}

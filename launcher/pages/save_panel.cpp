#include "launcher/pages/save_panel.h"

#include "launcher/model/input.h"
#include "launcher/mods/mod_pages.h"
#include "launcher/pages/console_panels.h"
#include "launcher/pages/pages.h"
#include "launcher/pages/pick.h"
#include "launcher/pages/widgets.h"
#include "platform/files.h"

#include <algorithm>
#include <bit>
#include <filesystem>
#include <fmt/core.h>

namespace fs = std::filesystem;

static void draw_blocks(u32 used, const LauncherTheme& theme) {
    constexpr int BLOCKS = 15;
    constexpr float HEIGHT = 12;
    ImGui::Text("%d / %d", int(used), BLOCKS);
    ImGui::SameLine(0, 8);
    const ImVec2 at = ImGui::GetCursorScreenPos();
    const float room = ImGui::GetContentRegionAvail().x, step = room / BLOCKS;
    const float top = at.y + (ImGui::GetTextLineHeight() - HEIGHT) / 2;
    ImDrawList* draw = ImGui::GetWindowDrawList();
    for (u32 block = 0; block < BLOCKS; block++) {
        const ImVec2 from = {at.x + float(block) * step, top}, to = {from.x + step - 3, top + HEIGHT};
        if (block < used)
            draw->AddRectFilled(from, to, packed(theme.accent), 3);
        else
            draw->AddRect(from, to, packed(theme.border), 3);
    }
    ImGui::Dummy({room, ImGui::GetTextLineHeight()});
}

static PickRequest card_request(const LauncherModel* model, int slot, PickKind kind, const char* title) {
    PickRequest request;
    request.kind = kind;
    request.title = title;
    request.patterns = {"*.mcd", "*.mcr", "*.mc"};
    request.label = "PS1 memory card (.mcd .mcr .mc)";
    const fs::path card = model->settings.memcard_path[slot];
    request.start = card.has_parent_path() ? card.parent_path() : fs::path(program_folder());
    return request;
}

static void browse(LauncherModel* model, int slot) {
    PickRequest request = card_request(model, slot, PickKind::open_file, "Select memory card image");
    request.patterns = {"*.mcd", "*.mcr", "*.mc", "*.psx", "*.gme", "*.vmp"}; // the panel says what to do with the last two
    request.label = "PS1 memory card";
    request.chosen = [=](const char* path) {
        if (path) launcher_model_set_memcard_path(model, slot, path);
    };
    ui_pick(model, std::move(request));
}

// Returns the first unused name from card3.mcd on, because card1 and card2 are the slots' default cards.
static fs::path free_card_name(const fs::path& folder) {
    std::error_code error;
    for (int number = 3;; number++) {
        const fs::path card = folder / fmt::format("card{}.mcd", number);
        if (!fs::exists(card, error)) return card;
    }
}

static void make_new(LauncherModel* model, int slot) {
    PickRequest request = card_request(model, slot, PickKind::save_file, "Create new memory card");
    request.start = free_card_name(request.start);
    request.chosen = [=](const char* path) {
        if (path) launcher_model_new_memcard(model, slot, path);
    };
    ui_pick(model, std::move(request));
}

static void draw_memcard_slot(LauncherModel* model, const LauncherTheme& theme, int slot, float width) {
    constexpr float PICTURE = 92;
    begin_panel(fmt::format("mcp{}", slot).c_str(), width);
    if (g_pictures.memory_card.id) {
        image_fit(g_pictures.memory_card, PICTURE, PICTURE);
        ImGui::SameLine();
    }
    ImGui::BeginGroup();
    const std::string path = model->settings.memcard_path[slot], name = path.substr(path.find_last_of("/\\") + 1);
    const std::string title = name.empty() ? fmt::format("{} {}", tr("Memory Card"), slot + 1) : name;
    ImGui::TextUnformatted(elide_left(title, ImGui::GetContentRegionAvail().x).c_str());
    if (!path.empty()) tooltip(path.c_str());
    bool enabled = model->settings.memcard_enabled[slot] > 0;
    if (ImGui::Checkbox(tr("Enabled"), &enabled)) launcher_model_toggle_memcard(model, slot);
    if (const std::string& problem = model->cards[slot].problem; !problem.empty()) {
        // Shows only the first part of the message, because there is little room.
        wrapped_text(problem.substr(0, problem.find(" (")), theme.warning);
        tooltip(problem.c_str());
    } else {
        draw_blocks(u32(std::popcount(launcher_model_memcard_blocks_used(model, slot))), theme);
    }
    const float half = (ImGui::GetContentRegionAvail().x - ImGui::GetStyle().ItemSpacing.x) / 2;
    if (ImGui::Button(tr("Browse"), {half, 30})) browse(model, slot);
    ImGui::SameLine();
    if (ImGui::Button(tr("New"), {half, 30})) make_new(model, slot);
    ImGui::EndGroup();
    if (!model->cards[slot].error.empty()) wrapped_text(model->cards[slot].error, theme.warning);
    end_panel();
}

bool avail_save(const LauncherModel* model) {
    return model->profile->save_kind == SaveKind::memory_cards ||
           (model->profile->save_kind == SaveKind::battery && model->info.save_media_offered);
}

void panel_save_draw(LauncherModel* model, const LauncherTheme* theme) {
    constexpr float LEAST_WIDTH = 240;
    if (model->profile->save_kind != SaveKind::memory_cards) {
        begin_panel("save");
        eyebrow_tracked("SAVES");
        draw_save_row(model, *theme);
        return end_panel();
    }
    const float spacing = ImGui::GetStyle().ItemSpacing.x, room = ImGui::GetContentRegionAvail().x;
    const int columns = room >= 2 * LEAST_WIDTH + spacing ? model->profile->card_slots : 1;
    const float width = (room - float(columns - 1) * spacing) / float(columns);
    for (int slot = 0; slot < model->profile->card_slots; slot++) {
        if (slot % columns) ImGui::SameLine();
        draw_memcard_slot(model, *theme, slot, width);
    }
    if (!has_quick_mods(model)) return;
    begin_panel("quick_mods");
    draw_quick_mods(model);
    end_panel();
}

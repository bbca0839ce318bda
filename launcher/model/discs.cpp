// Handles titles with several discs. Each disc has a slot. Once the path of one disc is known, the others are searched for.
#include "launcher/model/model_local.h"
#include "platform/clock.h"
#include "runtime/disc/disc_path.h"

#include <fmt/core.h>

int launcher_model_disc_count(const LauncherModel* model) { return model->info.disc_roster_count; }

static bool is_slot(const LauncherModel* model, int slot) { return slot >= 0 && slot < launcher_model_disc_count(model); }

int launcher_model_disc_selected(const LauncherModel* model) {
    const int count = launcher_model_disc_count(model);
    return count ? std::min(std::max(model->disc_slot, 0), count - 1) : -1;
}

int launcher_model_disc_number(const LauncherModel* model, int slot) {
    if (!is_slot(model, slot)) return 0;
    const int number = model->info.disc_roster[slot].number;
    return number > 0 ? number : slot + 1;
}

std::string launcher_model_disc_label(const LauncherModel* model, int slot) {
    if (!is_slot(model, slot)) return "";
    const char* label = model->info.disc_roster[slot].label;
    return has_text(label) ? label : fmt::format("Disc {}", launcher_model_disc_number(model, slot));
}

const char* launcher_model_disc_path(const LauncherModel* model, int slot) {
    if (!is_slot(model, slot)) return "";
    const std::string& chosen = model->disc_paths[slot];
    return chosen.empty() ? model->info.disc_roster[slot].default_path : chosen.c_str();
}

std::string launcher_model_disc_suggested_name(const LauncherModel* model, int slot) {
    return is_slot(model, slot) ? file_name_part(model->info.disc_roster[slot].default_path) : "";
}

// The pages call this in every frame, so it tries to open the file only once a second.
bool launcher_model_disc_ready(const LauncherModel* model, int slot) {
    constexpr u64 SECOND_NS = 1'000'000'000;
    static struct {
        std::string path;
        bool opens;
        u64 try_again_ns;
    } s_tried[LAUNCHER_DISCS];
    if (!is_slot(model, slot)) return false;
    auto& tried = s_tried[slot];
    const std::string path = launcher_model_disc_path(model, slot);
    const u64 now = monotonic_ns();
    if (now >= tried.try_again_ns || tried.path != path) tried = {path, file_opens(path), now + SECOND_NS};
    return tried.opens;
}

int launcher_model_discs_ready_count(const LauncherModel* model) {
    int ready = 0;
    for (int slot = 0; slot < launcher_model_disc_count(model); slot++) ready += launcher_model_disc_ready(model, slot);
    return ready;
}

void store_disc_number(LauncherModel* model) {
    model->settings.disc_selected = launcher_model_disc_number(model, launcher_model_disc_selected(model));
}

void launcher_model_select_disc(LauncherModel* model, int slot) {
    if (!is_slot(model, slot) || slot == model->disc_slot) return;
    if (!launcher_model_disc_ready(model, slot)) launcher_model_autofill_sibling_discs(model);
    model->disc_slot = slot;
    launcher_model_set_rom(model, std::string(launcher_model_disc_path(model, slot)).c_str());
}

void launcher_model_set_disc_path(LauncherModel* model, int slot, const char* path) {
    if (!is_slot(model, slot)) return;
    model->disc_paths[slot] = text_or(path, "");
    if (slot == launcher_model_disc_selected(model))
        launcher_model_set_rom(model, std::string(launcher_model_disc_path(model, slot)).c_str());
}

// --- Which slot a file belongs to: "GAME (Disc 2).cue" is the same disc as "game (disc 2).bin" ---

static std::string path_stem(const std::string& path) {
    std::string stem = file_name_part(path);
    const size_t dot = stem.rfind('.');
    if (dot != std::string::npos && dot > 0) stem.resize(dot);
    return lowered(stem);
}

static bool names_same_disc(const std::string& a, const std::string& b) {
    const std::string stem = path_stem(a);
    return a == b || (!stem.empty() && stem == path_stem(b));
}

// Returns whether the game's file is the disc of this slot. Only if the host doesn't know, the file's name decides.
static bool is_disc_of_slot(const LauncherModel* model, int slot) {
    if (model->disc.disc_number) return model->disc.disc_number == launcher_model_disc_number(model, slot);
    return names_same_disc(model->game.path, launcher_model_disc_path(model, slot)) ||
           names_same_disc(model->game.path, model->info.disc_roster[slot].default_path);
}

void match_disc_slot(LauncherModel* model) {
    const int count = launcher_model_disc_count(model);
    if (!count || model->game.path.empty()) return;
    for (int slot = 0; slot < count; slot++) {
        if (!is_disc_of_slot(model, slot)) continue;
        model->disc_slot = slot;
        // The player may have the same disc in another folder, or as another kind of file, so the slot gets that path.
        if (model->game.path != launcher_model_disc_path(model, slot)) model->disc_paths[slot] = model->game.path;
        return;
    }
    model->disc_paths[launcher_model_disc_selected(model)] = model->game.path;
}

// --- Finding the others ---

int launcher_model_autofill_sibling_discs(LauncherModel* model) {
    const int count = launcher_model_disc_count(model);
    int anchor = 0, filled = 0;
    while (anchor < count && !launcher_model_disc_ready(model, anchor)) anchor++;
    if (count < 2 || anchor == count) return 0;
    const std::string known = launcher_model_disc_path(model, anchor);
    const int known_number = launcher_model_disc_number(model, anchor);
    for (int slot = 0; slot < count; slot++) {
        const int number = launcher_model_disc_number(model, slot);
        if (launcher_model_disc_ready(model, slot) || number == known_number) continue;
        const std::string path = PSXTovelV4::find_other_disc(known, known_number, number);
        if (!file_opens(path)) continue;
        model->disc_paths[slot] = path;
        filled++;
    }
    return filled;
}

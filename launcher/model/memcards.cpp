#include "launcher/model/input.h"
#include "launcher/model/model_local.h"
#include "platform/drives.h"
#include "runtime/devices/memcard/memcard.h"

#include <filesystem>
#include <fmt/core.h>

static bool is_slot(int slot) { return slot == 0 || slot == 1; }

// Returns whether a card is already in the other slot. That isn't allowed, because a game would offer to copy saves onto
// themselves.
static bool is_in_other_slot(LauncherModel* model, int slot, const char* path) {
    namespace fs = std::filesystem;
    const char* other = model->settings.memcard_path[1 - slot];
    bool is_same = has_text(path) && !strcmp(path, text_or(other, ""));
    if (has_text(path) && has_text(other) && drive_answers(path) && drive_answers(other)) {
        std::error_code error;
        is_same |=
            fs::equivalent(path, other, error) || fs::weakly_canonical(path, error) == fs::weakly_canonical(other, error);
    }
    model->cards[slot].error = is_same ? fmt::format("That memory card is already in slot {}.", 2 - slot) : "";
    return is_same;
}

void launcher_model_set_memcard_path(LauncherModel* model, int slot, const char* path) {
    if (!is_slot(slot)) return;
    const bool is_new = strcmp(text_or(path, ""), model->settings.memcard_path[slot]) != 0;
    if (is_new && (!path_fits(path, model->cards[slot].error) || is_in_other_slot(model, slot, path))) return;
    copy_text(model->settings.memcard_path[slot], path);
    LauncherMemcard& card = model->cards[slot];
    card = {};
    TovelLauncherCMemcard found = {};
    if (!has_text(path) || !model->info.memcard_inspect || !model->info.memcard_inspect(path, &found)) return;
    card.inspected = true;
    card.drive_is_silent = !drive_answers(path);
    card.formatted = found.formatted;
    card.problem = found.problem;
    for (u32 block = 0; block < std::size(found.block_used); block++)
        card.used_blocks |= u32(!!found.block_used[block]) << block;
}

void launcher_model_poll_memcards(LauncherModel* model) {
    for (int slot : {0, 1}) {
        const std::string path = model->settings.memcard_path[slot];
        if (model->cards[slot].drive_is_silent && drive_answers(path))
            launcher_model_set_memcard_path(model, slot, path.c_str());
    }
}

void launcher_model_new_memcard(LauncherModel* model, int slot, const char* path) {
    if (!is_slot(slot) || !has_text(path)) return;
    if (!path_fits(path, model->cards[slot].error) || is_in_other_slot(model, slot, path)) return;
    bool is_written = false;
    ask_drive(path, is_written, [file = std::string(path)](bool& done) { done = memcard_format_file(file.c_str()) == 0; });
    model->cards[slot].error = is_written ? "" : "The new memory card could not be created there.";
    if (is_written) launcher_model_set_memcard_path(model, slot, path);
}

void launcher_model_toggle_memcard(LauncherModel* model, int slot) {
    if (is_slot(slot)) model->settings.memcard_enabled[slot] = model->settings.memcard_enabled[slot] > 0 ? -1 : 1;
}

u32 launcher_model_memcard_blocks_used(const LauncherModel* model, int slot) {
    return is_slot(slot) ? model->cards[slot].used_blocks : 0;
}

#include "launcher/model/input.h"
#include "launcher/model/model_local.h"
#include "runtime/devices/memcard/memcard.h"

static bool is_slot(int slot) { return slot == 0 || slot == 1; }

void launcher_model_set_memcard_path(LauncherModel* model, int slot, const char* path) {
    if (!is_slot(slot)) return;
    copy_text(model->settings.memcard_path[slot], path);
    LauncherMemcard& card = model->cards[slot];
    card = {};
    TovelLauncherCMemcard found = {};
    if (!has_text(path) || !model->info.memcard_inspect || !model->info.memcard_inspect(path, &found)) return;
    card.inspected = true;
    card.formatted = found.formatted;
    for (u32 block = 0; block < std::size(found.block_used); block++)
        card.used_blocks |= u32(!!found.block_used[block]) << block;
}

void launcher_model_new_memcard(LauncherModel* model, int slot, const char* path) {
    if (!is_slot(slot) || !has_text(path)) return;
    const bool is_written = memcard_format_file(path) == 0;
    model->error = is_written ? "" : "The new memory card could not be written there.";
    if (is_written) launcher_model_set_memcard_path(model, slot, path);
}

void launcher_model_toggle_memcard(LauncherModel* model, int slot) {
    if (is_slot(slot)) model->settings.memcard_enabled[slot] = model->settings.memcard_enabled[slot] > 0 ? -1 : 1;
}

u32 launcher_model_memcard_blocks_used(const LauncherModel* model, int slot) {
    return is_slot(slot) ? model->cards[slot].used_blocks : 0;
}

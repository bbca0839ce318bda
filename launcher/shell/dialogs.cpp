#include "platform/dialogs.h"
#include "launcher/shell/shell_local.h"
#include "launcher/text.h"
#include "platform/environment.h"

#include <cstdio>
#include <string_view>

int launcher_native_file_picker_available() { return dialogs_available(); }

// "*.cue" fits GAME.CUE: only the last extension counts.
bool file_fits_patterns(const char* path, const char* const* patterns, int count) {
    if (!patterns || count < 1) return true;
    const std::string file = path;
    const size_t name = file.find_last_of("/\\") + 1, dot = file.rfind('.');
    const std::string extension = dot == std::string::npos || dot < name ? "" : file.substr(dot);
    for (int i = 0; i < count; i++) {
        const char* pattern = text_or(patterns[i], "");
        if (!strcmp(pattern, "*") || !strcmp(pattern, "*.*")) return true;
        if (!strncmp(pattern, "*.", 2) && pattern[2] && same_text_any_case(pattern + 1, extension.c_str()))
            return true;
    }
    return false;
}

static int choose(FileChoice what, const char* title, const char* const* patterns, int count,
                  const char* label, const char* start, char* out, size_t size) {
    if (!out || !size) return -1;
    *out = 0;
    if (!dialogs_available()) return -1;
    std::vector<FileFilter> filters;
    if (patterns && count > 0) {
        filters.push_back({text_or(label, "Files"), {}});
        for (int i = 0; i < count; i++)
            if (has_text(patterns[i])) filters[0].patterns.push_back(patterns[i]);
    }
    const std::string path = dialog_choose(what, title, filters, text_or(start, ""));
    if (path.size() >= size) {
        dialog_message(MessageKind::warning, title, "That path is too long: " + path);
        return 0;
    }
    copy_text(out, size, path.c_str());
    return *out ? 1 : 0;
}

int launcher_try_pick_file(const char* title, const char* const* patterns, int count, const char* label,
                           char* out, size_t size) {
    title = text_or(title, "Select file");
    const int picked = choose(FileChoice::open_file, title, patterns, count, label, nullptr, out, size);
    if (picked != 1 || file_fits_patterns(out, patterns, count)) return picked;
    dialog_message(
        MessageKind::warning, title,
        "That file type is not allowed for this picker.\nPlease choose a file matching the filter (for "
        "PlayStation discs, select the .cue sheet).");
    *out = 0;
    return 0;
}

int launcher_try_pick_save_file(const char* title, const char* const* patterns, int count, const char* label,
                                char* out, size_t size) {
    return choose(FileChoice::save_file, text_or(title, "Save file"), patterns, count, label, nullptr, out,
                  size);
}

int launcher_try_pick_folder_in(const char* title, const char* start, char* out, size_t size) {
    return choose(FileChoice::open_folder, text_or(title, "Select folder"), nullptr, 0, nullptr, start, out,
                  size);
}

int launcher_try_pick_folder(const char* title, char* out, size_t size) {
    return launcher_try_pick_folder_in(title, nullptr, out, size);
}

bool launcher_pick_rom(char* out, size_t size) {
    return launcher_try_pick_file("Select game file", nullptr, 0, nullptr, out, size) == 1;
}
bool launcher_pick_file(const char* title, const char* const* patterns, int count, const char* label,
                        char* out, size_t size) {
    return launcher_try_pick_file(title, patterns, count, label, out, size) == 1;
}
bool launcher_pick_save_file(const char* title, const char* const* patterns, int count, const char* label,
                             char* out, size_t size) {
    return launcher_try_pick_save_file(title, patterns, count, label, out, size) == 1;
}
bool launcher_pick_folder(const char* title, char* out, size_t size) {
    return launcher_try_pick_folder(title, out, size) == 1;
}

bool launcher_file_picker_selftest() {
    const std::string_view wanted = env_text("TOVEL_UI_PICKER_SELFTEST");
    if (wanted.empty() || wanted == "0" || wanted == "false") return false;
    char path[4096] = "";
    const int available = launcher_native_file_picker_available();
    printf("[picker-selftest] native_available=%d\n", available);
    const bool picked = launcher_pick_rom(path, sizeof path);
    printf("[picker-selftest] result=%d path=[%s]\n", picked, path);
    printf("[picker-selftest] builtin_fallback=%s\n", available ? "no" : "yes");
    fflush(stdout);
    return true;
}

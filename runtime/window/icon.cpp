// Loads the window's icon from psxtovel.png beside the program. If the file is missing, the desktop shows its default icon.
#include "launcher/shell/shell.h"
#include "platform/files.h"
#include "runtime/window/window.h"

#include <string>

static std::string find_icon() {
    const std::string folder = program_folder();
    for (const char* place : {"/assets/psxtovel.png", "/psxtovel.png", "/../assets/psxtovel.png"})
        if (file_exists(folder + place)) return folder + place;
    return "";
}

const char* psx_window_icon_path() {
    static const std::string s_path = find_icon();
    return s_path.c_str();
}

void psx_apply_window_icon(SDL_Window* window) {
    LauncherPlatform shell;
    shell.window = window;
    launcher_platform_set_icon(&shell, psx_window_icon_path());
}

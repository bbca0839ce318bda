#include "platform/dialogs.h"
#include "launcher/shell/shell.h"
#include "platform/environment.h"

#include <cstdio>

int launcher_native_file_picker_available() { return dialogs_available(); }

FileDialog& launcher_file_dialog() {
    static FileDialog s_dialog;
    return s_dialog;
}

bool launcher_file_picker_selftest() {
    if (!env_on("TOVEL_UI_PICKER_SELFTEST")) return false;
    const bool available = dialogs_available();
    printf("[picker-selftest] native_available=%d\n", available);
    const std::string path = dialog_choose(FileChoice::open_file, "Select game file");
    printf("[picker-selftest] result=%d path=[%s]\n", !path.empty(), path.c_str());
    printf("[picker-selftest] builtin_fallback=%s\n", available ? "no" : "yes");
    fflush(stdout);
    return true;
}

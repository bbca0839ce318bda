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
    printf("[picker-selftest] native_available=%d\n", dialogs_available());
    FileDialog dialog;
    dialog.open(FileChoice::open_file, "Select game file");
    const DialogState state = dialog.state(-1);
    printf("[picker-selftest] result=%d path=[%s]\n", state == DialogState::chosen, dialog.path().c_str());
    printf("[picker-selftest] builtin_fallback=%s\n", state == DialogState::failed ? "yes" : "no");
    fflush(stdout);
    return true;
}

// The desktop's file dialogs, shown by a separate program: zenity, or kdialog if that is missing.
#pragma once

#include "platform/process.h"

struct FileFilter {
    std::string description;           // "Disc images"
    std::vector<std::string> patterns; // "*.cue", "*.chd"
};

bool dialogs_available(); // if false, every dialog fails

enum class FileChoice { open_file, open_folder, save_file };
enum class DialogState { open, chosen, canceled, failed }; // `failed` means that the player never saw the dialog

// A dialog that doesn't block the program's own window.
class FileDialog {
public:
    // Shows the dialog. `start` is the folder or file at which it begins; it may be empty.
    void open(FileChoice what, const std::string& title, const std::vector<FileFilter>& filters = {},
              const std::string& start = "");
    // Waits at most `timeout_ms` for the player's decision, or forever if that is -1.
    DialogState state(int timeout_ms = 0);
    const std::string& path() const { return path_; } // only valid after DialogState::chosen
    void close();

private:
    Process process_;
    DialogState state_ = DialogState::failed;
    std::string path_;
};

// Shows a dialog, and blocks until the player has decided. Returns the chosen path, or "" if there is none.
std::string dialog_choose(FileChoice what, const std::string& title, const std::vector<FileFilter>& filters = {},
                          const std::string& start = "");

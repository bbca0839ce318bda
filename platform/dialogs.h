// The desktop's file dialogs, shown by a separate program: zenity, or kdialog if that is missing.
#pragma once

#include "platform/process.h"

struct FileFilter {
    std::string description;           // "Disc images"
    std::vector<std::string> patterns; // "*.cue", "*.chd"
};

bool dialogs_available(); // false: every dialog fails

enum class FileChoice { open_file, open_folder, save_file };
enum class DialogState { open, chosen, canceled, failed }; // failed: the player never saw it

// A dialog that doesn't block the program's own window.
class FileDialog {
public:
    // `start` is a folder or file to begin at, or "".
    void open(FileChoice what, const std::string& title, const std::vector<FileFilter>& filters = {},
              const std::string& start = "");
    DialogState state(int timeout_ms = 0);            // -1 waits for the player
    const std::string& path() const { return path_; } // once it is chosen
    void close();

private:
    Process process_;
    DialogState state_ = DialogState::failed;
    std::string path_;
};

// Blocks until the player has decided. Returns the chosen path, or "".
std::string dialog_choose(FileChoice what, const std::string& title, const std::vector<FileFilter>& filters = {},
                          const std::string& start = "");

// Dialogs of the desktop, shown before or beside the program's own window. Without a desktop, or without a
// program to show them, choosing counts as cancelled and messages become log lines. Each waits for the
// player.
#pragma once

#include <string>
#include <vector>

struct FileFilter {
    std::string description;           // "Disc images"
    std::vector<std::string> patterns; // "*.cue", "*.chd"
};

bool dialogs_available(); // false: choosing is always cancelled

enum class FileChoice { open_file, open_folder, save_file };

// The chosen path, or "" when cancelled. `start` is a folder or file to begin at, or "".
std::string dialog_choose(FileChoice what, const std::string& title,
                          const std::vector<FileFilter>& filters = {}, const std::string& start = "");

enum class MessageKind { info, warning, error };

void dialog_message(MessageKind kind, const std::string& title, const std::string& text);

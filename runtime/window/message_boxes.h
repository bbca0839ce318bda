// Messages and questions to the player outside the program's own window. Messages are also written to standard error.
#pragma once

#include "platform/dialogs.h"

#include <filesystem>

extern const char* g_title_name; // the game's name, for questions about its files

// Disables message boxes and file pickers, for runs without anybody at the screen.
void host_messages_set_unattended(bool on);
// Sets whether messages fill the screen.
void host_messages_set_on_television(bool on);

void launcher_warning(const char* title, const std::string& text);
void launcher_information(const char* title, const std::string& text);

// Asks the player for a file. `option` is the command-line option that can name the file instead. Returns
// false if the player cancels, or if file pickers are disabled.
bool pick_runtime_file(const std::string& title, const std::vector<FileFilter>& filters, std::filesystem::path& chosen,
                       const char* option);

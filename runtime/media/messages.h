// What the program tells and asks the player outside its own window. Everything is written to standard error too.
#pragma once

#include "platform/dialogs.h"

#include <filesystem>

extern const char* g_title_name; // of the game, in questions about its files

// Disables message boxes and file pickers, for runs that nobody watches.
void host_messages_set_unattended(bool on);
void host_messages_set_on_television(bool on); // messages fill the screen, and a gamepad closes them

void launcher_warning(const char* title, const std::string& text);
void launcher_information(const char* title, const std::string& text);

// Asks for a file; `option` is the command-line option that names it instead. False: canceled.
bool pick_runtime_file(const std::string& title, const std::vector<FileFilter>& filters, std::filesystem::path& chosen,
                       const char* option);

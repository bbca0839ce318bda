#include "platform/dialogs.h"
#include "common/text.h"
#include "platform/environment.h"
#include "platform/process.h"
#include <cstdio>

static bool desktop_is_there() { return *env_text("DISPLAY") || *env_text("WAYLAND_DISPLAY"); }

static ProcessResult ask(std::vector<std::string> arguments) {
    arguments.insert(arguments.begin(), "zenity");
    ProcessStart start;
    start.arguments = std::move(arguments);
    start.errors = ProcessOutput::discarded; // the toolkit's own remarks
    return process_run(start, -1);
}

bool dialogs_available() {
    static const bool s_has_program = !find_program("zenity").empty();
    return desktop_is_there() && s_has_program;
}

// The desktop tells "*.cue" from GAME.CUE; people don't.
static std::string in_any_case(const std::string& pattern) {
    std::string any;
    for (const char c : pattern)
        if (lowered(c) != uppered(c))
            any += {'[', lowered(c), uppered(c), ']'};
        else
            any += c;
    return any;
}

std::string dialog_choose(FileChoice what, const std::string& title, const std::vector<FileFilter>& filters,
                          const std::string& start) {
    if (!desktop_is_there()) return "";
    std::vector<std::string> arguments = {"--file-selection", "--title=" + title};
    if (what == FileChoice::open_folder) arguments.push_back("--directory");
    if (what == FileChoice::save_file) arguments.insert(arguments.end(), {"--save", "--confirm-overwrite"});
    if (!start.empty()) arguments.push_back("--filename=" + start);
    for (const FileFilter& filter : filters) {
        std::string text = "--file-filter=" + filter.description + " |";
        for (const std::string& pattern : filter.patterns) text += " " + in_any_case(pattern);
        arguments.push_back(text);
    }
    ProcessResult result = ask(std::move(arguments));
    if (!result.started || result.exit_code != 0) return "";
    if (!result.output.empty() && result.output.back() == '\n') result.output.pop_back();
    return result.output;
}

void dialog_message(MessageKind kind, const std::string& title, const std::string& text) {
    static const char* const options[] = {"--info", "--warning", "--error"};
    const std::vector<std::string> arguments = {options[static_cast<int>(kind)], "--no-markup",
                                                "--title=" + title, "--text=" + text};
    if (desktop_is_there() && ask(arguments).exit_code == 0) return; // anything else: perhaps never seen
    fprintf(stderr, "psxtovel: %s: %s\n", title.c_str(), text.c_str());
}

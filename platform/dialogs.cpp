#include "platform/dialogs.h"
#include "common/text.h"
#include "platform/environment.h"
#include <filesystem>

using Arguments = std::vector<std::string>;

// Returns a pattern that matches upper and lower case. The dialogs are case-sensitive, but "*.cue" should also match GAME.CUE.
static std::string in_any_case(const std::string& pattern) {
    std::string any;
    for (const char c : pattern)
        if (lowered(c) != uppered(c))
            any += {'[', lowered(c), uppered(c), ']'};
        else
            any += c;
    return any;
}

static std::string joined(const std::vector<std::string>& patterns) {
    std::string text;
    for (const std::string& pattern : patterns) text += (text.empty() ? "" : " ") + in_any_case(pattern);
    return text;
}

static Arguments ask_zenity(FileChoice what, const std::string& title, const std::vector<FileFilter>& filters,
                            const std::string& start) {
    Arguments arguments = {"zenity", "--file-selection", "--title=" + title};
    if (what == FileChoice::open_folder) arguments.push_back("--directory");
    if (what == FileChoice::save_file) arguments.insert(arguments.end(), {"--save", "--confirm-overwrite"});
    if (!start.empty()) arguments.push_back("--filename=" + start);
    for (const FileFilter& filter : filters)
        arguments.push_back("--file-filter=" + filter.description + " | " + joined(filter.patterns));
    return arguments;
}

static Arguments ask_kdialog(FileChoice what, const std::string& title, const std::vector<FileFilter>& filters,
                             const std::string& start) {
    static constexpr const char* questions[] = {"--getopenfilename", "--getexistingdirectory", "--getsavefilename"};
    Arguments arguments = {"kdialog", "--title", title, questions[static_cast<int>(what)], start.empty() ? "." : start};
    std::string shown;
    for (const FileFilter& filter : filters)
        shown += (shown.empty() ? "" : "\n") + filter.description + " (" + joined(filter.patterns) + ")";
    if (!shown.empty()) arguments.push_back(shown);
    return arguments;
}

// --- The program ---

static constexpr struct {
    const char* name;
    Arguments (*ask)(FileChoice what, const std::string& title, const std::vector<FileFilter>& filters,
                     const std::string& start);
} PROGRAMS[] = {{"zenity", ask_zenity}, {"kdialog", ask_kdialog}};

static auto find_dialogs() {
    const auto* program = std::begin(PROGRAMS);
    while (program != std::end(PROGRAMS) && find_program(program->name).empty()) program++;
    return program;
}

static bool desktop_is_there() { return *env_text("DISPLAY") || *env_text("WAYLAND_DISPLAY"); }

bool dialogs_available() {
    static const bool s_has_program = find_dialogs() != std::end(PROGRAMS);
    return desktop_is_there() && s_has_program;
}

// --- One dialog ---

void FileDialog::open(FileChoice what, const std::string& title, const std::vector<FileFilter>& filters,
                      const std::string& start) {
    close();
    const auto* program = find_dialogs();
    if (!desktop_is_there() || program == std::end(PROGRAMS)) return;
    std::error_code error;
    const bool inside = !start.ends_with('/') && std::filesystem::is_directory(start, error);
    ProcessStart with;
    with.arguments = program->ask(what, title, filters, inside ? start + '/' : start);
    with.errors = ProcessOutput::discarded; // discards the warnings that the dialog's toolkit prints
    if (process_.start(with)) state_ = DialogState::open;
}

DialogState FileDialog::state(int timeout_ms) {
    if (state_ != DialogState::open || !process_.wait(timeout_ms)) return state_;
    char block[4096];
    for (int count; (count = process_.read(block, sizeof block, 0)) > 0;) path_.append(block, size_t(count));
    if (path_.ends_with('\n')) path_.pop_back();
    const int code = process_.exit_code();
    const bool is_canceled = code == 1 || (code == 0 && path_.empty());
    return state_ = is_canceled ? DialogState::canceled : code == 0 ? DialogState::chosen : DialogState::failed;
}

void FileDialog::close() {
    process_.close();
    state_ = DialogState::failed;
    path_.clear();
}

std::string dialog_choose(FileChoice what, const std::string& title, const std::vector<FileFilter>& filters,
                          const std::string& start) {
    FileDialog dialog;
    dialog.open(what, title, filters, start);
    return dialog.state(-1) == DialogState::chosen ? dialog.path() : "";
}

#include "launcher/pages/pick.h"

#include "launcher/pages/focus.h"
#include "launcher/pages/imgui_input.h"
#include "launcher/pages/widgets.h"
#include "launcher/text.h"
#include "platform/dialogs.h"
#include "platform/drives.h"
#include "platform/environment.h"
#include "platform/files.h"

#include <SDL3/SDL.h>
#include <algorithm>
#include <filesystem>
#include <fmt/core.h>
#include <map>
#include <utility>

namespace fs = std::filesystem;

bool g_native_picker_failed;

// These two functions ask the drive first. If it doesn't answer, looking at the file itself would freeze the window.
static bool is_folder(const fs::path& path) {
    std::error_code error;
    return drive_answers(path / "") && fs::is_directory(path, error);
}
static bool is_file(const fs::path& path) { return drive_answers(path) && file_exists(path); }

// --- The request under way ---

namespace {

enum class Shown { nothing, desktop_dialog, browser };

struct PickerEntry {
    std::string name;
    std::string sorted_by;
    bool is_folder;
};

struct Picker {
    Shown shown = Shown::nothing;
    PickRequest request;
    std::string error;
    // State of the built-in browser:
    enum { FOCUS_STAYS, FOCUS_UP, FOCUS_LIST, FOCUS_NAME, FOCUS_ANSWER } focus = FOCUS_STAYS; // the item to focus next
    bool confirms = false; // set if the selected file was pressed again, which opens it
    // Set once the player was warned that the file exists. Saving again then overwrites the file.
    bool overwrite_armed = false;
    char folder[4096] = "", name[4096] = "";
    std::vector<PickerEntry> entries;
    std::string listed_folder;
    double listed_at = 0;
} g_picker;

} // namespace

bool picker_is_open(bool in_wizard) { return g_picker.shown != Shown::nothing && g_picker.request.in_wizard == in_wizard; }

void close_picker() {
    launcher_file_dialog().close();
    g_picker = {};
}

// The last folder for each dialog title, because the next file is usually in the same one.
static std::map<std::string, std::string> s_last_folders;

static void builtin_picker_finish(const char* path) {
    if (path && g_picker.shown == Shown::browser) s_last_folders[g_picker.request.title] = g_picker.folder;
    const auto chosen = std::move(g_picker.request.chosen); // moved out first, because calling it may open the next picker
    const std::string kept = text_or(path, "");
    close_picker();
    chosen(path ? kept.c_str() : nullptr);
}

// Returns whether the player can use the desktop's dialog. It needs a keyboard or a mouse, and would get lost behind a window
// that fills the screen.
static bool can_use_desktop_dialog(const LauncherModel* model) {
    const bool is_fullscreen = SDL_GetWindowFlags(SDL_GL_GetCurrentWindow()) & SDL_WINDOW_FULLSCREEN;
    const bool fills_screen = is_fullscreen || model->info.on_television; // without a window manager, it has no such flag
    return !fills_screen && !imgui_input_gamepad_activates() && launcher_native_file_picker_available();
}

void ui_pick(LauncherModel* model, PickRequest request) {
    static constexpr const char* titles[] = {"Select file", "Save file", "Select folder"};
    static constexpr FileChoice choices[] = {FileChoice::open_file, FileChoice::save_file, FileChoice::open_folder};
    if (request.title.empty()) request.title = titles[int(request.kind)];
    if (!can_use_desktop_dialog(model)) return open_builtin_picker(model, std::move(request));
    std::vector<FileFilter> filters;
    if (!request.patterns.empty()) filters.push_back({text_or(request.label.c_str(), "Files"), request.patterns});
    launcher_file_dialog().open(choices[int(request.kind)], request.title, filters, request.start);
    g_picker = {};
    g_picker.request = std::move(request);
    g_picker.shown = Shown::desktop_dialog;
}

void ui_pick_file(LauncherModel* model, const char* title, std::vector<std::string> patterns, const char* label,
                  std::function<void(const char* path)> chosen) {
    ui_pick(model, {PickKind::open_file, title, std::move(patterns), text_or(label, ""), "", false, std::move(chosen)});
}

void ui_pick_folder(LauncherModel* model, const char* title, std::function<void(const char* path)> chosen) {
    ui_pick(model, {PickKind::folder, title, {}, "", "", false, std::move(chosen)});
}

// --- What the launcher needs ---

static void set_patterns(PickRequest& request, TovelLauncherCPatterns patterns) {
    for (int i = 0; patterns.patterns && i < patterns.count; i++)
        if (patterns.patterns[i]) request.patterns.push_back(patterns.patterns[i]);
    request.label = text_or(patterns.label, "");
}

PickRequest rom_pick_request(LauncherModel* model, const char* title, TovelLauncherCPatterns patterns, bool in_wizard) {
    PickRequest request;
    request.title = text_or(title, "Select game file");
    request.in_wizard = in_wizard;
    set_patterns(request, patterns);
    for (const std::string& start : {model->game.path, std::string(env_text("TOVEL_DISC_HINT"))})
        if (request.start.empty() && is_file(start)) request.start = start;
    return request;
}

void request_rom_picker(LauncherModel* model, const char* title, TovelLauncherCPatterns patterns, bool in_wizard) {
    PickRequest request = rom_pick_request(model, title, patterns, in_wizard);
    request.chosen = [model](const char* path) {
        if (path) launcher_model_set_rom(model, path);
    };
    ui_pick(model, std::move(request));
}

void request_disc_slot_picker(LauncherModel* model, int slot, const char* title, TovelLauncherCPatterns patterns,
                              bool in_wizard) {
    PickRequest request = rom_pick_request(model, title, patterns, in_wizard);
    request.chosen = [model, slot](const char* path) {
        if (path) launcher_model_set_disc_path(model, slot, path);
    };
    ui_pick(model, std::move(request));
}

void request_dump_picker(LauncherModel* model, bool in_wizard, void (*chosen)(LauncherModel*, const char* path)) {
    static constexpr const char* patterns[] = {"*.cue", "*.bin", "*.car"};
    PickRequest request = rom_pick_request(model, "Select raw disc dump to convert", {patterns, 3, "Disc dump"}, in_wizard);
    request.chosen = [model, chosen](const char* path) {
        if (path) chosen(model, path);
    };
    ui_pick(model, std::move(request));
}

void request_bios_picker(LauncherModel* model, const char* title, bool in_wizard) {
    static constexpr const char* usual[] = {"*.bin", "*.rom"};
    PickRequest request;
    request.title = text_or(title, "Select BIOS file");
    request.in_wizard = in_wizard;
    request.start = model->settings.bios_path;
    const TovelLauncherCPatterns& own = model->info.bios_patterns;
    if (own.patterns && own.count > 0)
        set_patterns(request, {own.patterns, own.count, text_or(own.label, "BIOS image")});
    else
        set_patterns(request, {usual, 2, "BIOS image (.bin .rom)"});
    request.chosen = [model](const char* path) {
        if (path) launcher_model_request_bios_path(model, path);
    };
    ui_pick(model, std::move(request));
}

// --- The browser ---

static void show_folder(const fs::path& folder) {
    copy_text(g_picker.folder, folder.c_str());
    // A name for saving is kept, because there may be no keyboard to type one.
    if (g_picker.request.kind != PickKind::save_file) g_picker.name[0] = 0;
    g_picker.error.clear();
    g_picker.overwrite_armed = false;
}

// Opens the browser in the first of several folders that exists. Only the request's own path can also preset a file name.
void open_builtin_picker(LauncherModel* model, PickRequest request) {
    std::error_code error;
    const fs::path start = request.start;
    const bool is_named = request.kind == PickKind::save_file ? !is_folder(start) : is_file(start);
    const fs::path candidates[] = {is_named ? start.parent_path() : start, s_last_folders[request.title],
                                   fs::path(model->game.path).parent_path(),
                                   fs::path(env_text("TOVEL_APPIMAGE_PATH")).parent_path(), env_text("HOME")};
    const fs::path* folder = std::find_if(std::begin(candidates), std::end(candidates), is_folder);
    g_picker = {};
    g_picker.request = std::move(request);
    show_folder(folder == std::end(candidates) ? fs::current_path(error) : *folder);
    if (is_named && g_picker.request.kind != PickKind::folder) copy_text(g_picker.name, start.filename().c_str());
    g_picker.shown = Shown::browser;
    g_picker.focus = imgui_input_gamepad_activates() ? Picker::FOCUS_LIST : Picker::FOCUS_NAME;
}

bool builtin_picker_matches(const std::string& file, const std::vector<std::string>& patterns) {
    const std::string name = lowered(fs::path(file).filename().string());
    return patterns.empty() || std::any_of(patterns.begin(), patterns.end(), [&](const std::string& given) {
               const std::string pattern = lowered(given);
               if (pattern == "*" || pattern == "*.*") return true;
               return pattern.starts_with('*') ? name.ends_with(pattern.substr(1)) : !pattern.empty() && name == pattern;
           });
}

static bool goes_to(int place) {
    if (g_picker.focus != place) return false;
    g_picker.focus = Picker::FOCUS_STAYS;
    return true;
}

// --- The browser's list ---

static std::vector<PickerEntry> list_folder() {
    std::vector<PickerEntry> entries;
    if (!is_folder(g_picker.folder)) {
        g_picker.error = "This folder can't be opened.";
        return entries;
    }
    std::error_code error;
    const bool files_too = g_picker.request.kind != PickKind::folder;
    fs::directory_iterator folder(g_picker.folder, fs::directory_options::skip_permission_denied, error);
    if (error && g_picker.error.empty()) g_picker.error = "Unable to open this folder.";
    for (; !error && folder != fs::directory_iterator(); folder.increment(error)) {
        std::error_code status;
        const bool is_folder = folder->is_directory(status);
        const std::string name = folder->path().filename().string();
        if (is_folder || (files_too && builtin_picker_matches(name, g_picker.request.patterns)))
            entries.push_back({name, (is_folder ? "0" : "1") + lowered(name), is_folder});
    }
    std::sort(entries.begin(), entries.end(),
              [](const PickerEntry& a, const PickerEntry& b) { return a.sorted_by < b.sorted_by; });
    return entries;
}

static void refresh_list() {
    constexpr double SECONDS = 1; // folders may be large, so they aren't read in every frame
    const double now = ImGui::GetTime();
    if (g_picker.listed_folder == g_picker.folder && now < g_picker.listed_at + SECONDS) return;
    g_picker.entries = list_folder();
    g_picker.listed_folder = g_picker.folder;
    g_picker.listed_at = now;
}

static void choose_entry(const PickerEntry& entry) {
    if (entry.is_folder) {
        g_picker.focus = Picker::FOCUS_LIST;
        return show_folder(fs::path(g_picker.folder) / entry.name);
    }
    g_picker.confirms = g_picker.request.kind == PickKind::open_file && entry.name == g_picker.name;
    copy_text(g_picker.name, entry.name.c_str());
    g_picker.error.clear();
    g_picker.overwrite_armed = false;
}

static void draw_list() {
    // BESIDES leaves room for the rest of the window, with the buttons below.
    constexpr float LEAST = 100, MOST = 300, BESIDES = 300;
    refresh_list();
    begin_box("##builtin_picker_entries", {0, std::clamp(ImGui::GetMainViewport()->Size.y - BESIDES, LEAST, MOST)});
    const auto named = std::ranges::find(g_picker.entries, std::string(g_picker.name), &PickerEntry::name);
    const int first = named == g_picker.entries.end() ? 0 : int(named - g_picker.entries.begin()); // the entry to focus
    const bool is_new = g_picker.focus == Picker::FOCUS_LIST;
    constexpr int ABOVE = 4;
    if (is_new) ImGui::SetScrollY(float(std::max(first - ABOVE, 0)) * ImGui::GetTextLineHeightWithSpacing());
    if (is_new && g_picker.entries.empty()) // the folder has no entry to focus
        g_picker.focus = g_picker.request.kind == PickKind::open_file ? Picker::FOCUS_UP : Picker::FOCUS_ANSWER;
    const PickerEntry* chosen = nullptr;
    ImGuiListClipper clipper;
    clipper.Begin(int(g_picker.entries.size()));
    while (clipper.Step())
        for (int i = clipper.DisplayStart; i < clipper.DisplayEnd; i++) {
            const PickerEntry& entry = g_picker.entries[size_t(i)];
            const std::string whole = (entry.is_folder ? "[Folder] " : "") + entry.name;
            const std::string label = elide_middle(whole, ImGui::GetContentRegionAvail().x) + "###" + whole;
            if (ImGui::Selectable(label.c_str(), entry.name == g_picker.name, ImGuiSelectableFlags_DontClosePopups))
                chosen = &entry;
            if (i == first && goes_to(Picker::FOCUS_LIST)) focus_last_item(); // drawn only once the list has scrolled to it
            if (focus_goes_right()) { // "Use selected file" then applies to the entry that the focus came from
                g_picker.focus = Picker::FOCUS_ANSWER;
                if (g_picker.request.kind == PickKind::open_file && !entry.is_folder && entry.name != g_picker.name)
                    chosen = &entry;
            }
        }
    if (chosen) choose_entry(*chosen);
    ImGui::EndChild();
}

static void draw_folder_row() {
    ImGui::AlignTextToFramePadding();
    muted_text("Folder");
    ImGui::SameLine();
    constexpr float BUTTONS = 82;
    ImGui::SetNextItemWidth(-2 * (BUTTONS + ImGui::GetStyle().ItemSpacing.x));
    if (ImGui::InputText("##builtin_picker_directory", g_picker.folder, sizeof g_picker.folder,
                         ImGuiInputTextFlags_EnterReturnsTrue))
        g_picker.error = is_folder(g_picker.folder) ? "" : "That folder does not exist or cannot be opened.";
    ImGui::SameLine();
    const fs::path folder = g_picker.folder; // "/a/b/" stands for "/a/b"
    const fs::path above = (folder.has_filename() ? folder : folder.parent_path()).parent_path();
    if (ImGui::Button(tr("Up"), {BUTTONS, 30}) && !above.empty()) show_folder(above);
    if (goes_to(Picker::FOCUS_UP)) focus_last_item();
    ImGui::SameLine();
    const char* home = env_text("HOME");
    if (ImGui::Button(tr("Home"), {BUTTONS, 30}) && *home) show_folder(home);
}

// --- The browser's result ---

static constexpr char ALREADY_THERE[] = "That file already exists. Press Overwrite to replace it.";

// Adds the first pattern's extension to a name that fits no pattern, so that the file can be found again.
static fs::path saved_as(fs::path target) {
    const std::vector<std::string>& patterns = g_picker.request.patterns;
    if (!builtin_picker_matches(target, patterns)) target += patterns[0].substr(patterns[0].find('.'));
    return target;
}

static void confirm() {
    const PickKind kind = g_picker.request.kind;
    if (kind == PickKind::folder) {
        if (is_folder(g_picker.folder)) return builtin_picker_finish(std::string(g_picker.folder).c_str());
        g_picker.error = "Open an existing folder first.";
        return;
    }
    const fs::path named = fs::path(g_picker.folder) / g_picker.name; // an absolute name replaces the folder
    const bool has_name = g_picker.name[0] && named.has_filename();
    std::error_code error;
    if (kind == PickKind::open_file) {
        if (has_name && is_file(named) && builtin_picker_matches(named, g_picker.request.patterns))
            return builtin_picker_finish(named.c_str());
        g_picker.error = g_picker.request.label.empty()
                             ? "Select an existing file of the right type."
                             : fmt::format("Select an existing file matching: {}", g_picker.request.label);
    } else if (!has_name) {
        g_picker.error = "Type a file name to save as.";
    } else if (!is_folder(named.parent_path())) {
        g_picker.error = "That folder does not exist.";
    } else if (const fs::path target = saved_as(named); !fs::exists(target, error) || g_picker.overwrite_armed) {
        builtin_picker_finish(target.c_str());
    } else {
        g_picker.overwrite_armed = true;
        g_picker.error = ALREADY_THERE;
    }
}

static const char* confirm_label() {
    switch (g_picker.request.kind) {
    case PickKind::folder: return "Use this folder";
    case PickKind::save_file: return g_picker.overwrite_armed ? "Overwrite" : "Save here";
    case PickKind::open_file: break;
    }
    return "Use selected file";
}

static void draw_browser(const LauncherTheme& theme) {
    const bool escapes = escape_pressed();
    ImGui::TextUnformatted(g_picker.request.title.c_str());
    muted_text("Built-in browser (no desktop file-picker service required)");
    if (!g_picker.request.label.empty()) muted_text(fmt::format("Showing: {}", g_picker.request.label).c_str());
    gap(6);
    draw_folder_row();
    draw_list();
    if (g_picker.request.kind != PickKind::folder) {
        muted_text(g_picker.request.kind == PickKind::save_file ? "Save as" : "File");
        ImGui::SetNextItemWidth(-1);
        if (goes_to(Picker::FOCUS_NAME)) ImGui::SetKeyboardFocusHere();
        if (ImGui::InputText("##builtin_picker_selected", g_picker.name, sizeof g_picker.name))
            g_picker.overwrite_armed = false;
    }
    if (!g_picker.error.empty()) wrapped_text(g_picker.error, theme.warning);
    gap(6);
    const bool confirmed = ImGui::Button(tr(confirm_label()), {180, 34}) || std::exchange(g_picker.confirms, false);
    if (goes_to(Picker::FOCUS_ANSWER)) focus_last_item();
    ImGui::SameLine();
    const bool canceled = ImGui::Button(tr("Cancel"), {100, 34}) || escapes;
    if (focus_leads() && !ImGui::IsAnyItemActive()) { // in a text field, Right moves the cursor
        ImGui::SameLine();
        ImGui::SetCursorPosY(ImGui::GetCursorPosY() + (34 - ImGui::GetFrameHeight()) / 2);
        muted_text("Press Right to reach these buttons.");
    }
    if (confirmed) confirm();
    if (canceled) builtin_picker_finish(nullptr);
}

// --- Beside the desktop's dialog ---

static void take_choice(LauncherModel* model, const std::string& path) {
    const PickRequest& request = g_picker.request;
    if (request.kind == PickKind::open_file && !builtin_picker_matches(path, request.patterns)) {
        const bool wants_disc = std::ranges::count(request.patterns, "*.cue");
        g_picker.error =
            fmt::format("That file type is not allowed for this picker.\nPlease choose a file matching the filter{}.",
                        wants_disc ? " (for PlayStation discs, select the .cue sheet)" : "");
        return;
    }
    const fs::path target = request.kind == PickKind::save_file ? saved_as(path) : fs::path(path);
    std::error_code error;
    if (target == path || !fs::exists(target, error)) return builtin_picker_finish(target.c_str());
    // The desktop's dialog only asked about overwriting the name without an extension, so the player is asked again.
    g_picker.request.start = target;
    open_builtin_picker(model, std::move(g_picker.request));
    g_picker.overwrite_armed = true;
    g_picker.error = ALREADY_THERE;
}

static void draw_waiting(LauncherModel* model, const LauncherTheme& theme) {
    const bool refused = !g_picker.error.empty(), escapes = escape_pressed();
    if (refused)
        wrapped_text(g_picker.error, theme.warning);
    else
        ImGui::TextUnformatted(tr("Waiting for the file dialog…"));
    gap(6);
    if (ImGui::Button(tr(refused ? "OK" : "Cancel"), {100, 34}) || escapes) return builtin_picker_finish(nullptr);
    // One press of Enter or a gamepad's button closes the message, even after using the mouse.
    if (refused) {
        focus_last_item();
        return show_focus_ring();
    }
    switch (launcher_file_dialog().state()) {
    case DialogState::open: return;
    case DialogState::chosen: return take_choice(model, launcher_file_dialog().path());
    case DialogState::canceled: return builtin_picker_finish(nullptr);
    case DialogState::failed: g_native_picker_failed = true; return open_builtin_picker(model, std::move(g_picker.request));
    }
}

// --- Where it is drawn ---

void draw_builtin_rom_picker_contents(LauncherModel* model, const LauncherTheme& theme, bool in_popup) {
    if (g_picker.shown == Shown::browser)
        draw_browser(theme);
    else
        draw_waiting(model, theme);
    if (in_popup && g_picker.shown == Shown::nothing) ImGui::CloseCurrentPopup();
}

void draw_builtin_picker_modal(LauncherModel* model, const LauncherTheme& theme) {
    static constexpr char ID[] = "##builtin_picker_modal";
    if (picker_is_open(false) && !ImGui::IsPopupOpen(ID)) ImGui::OpenPopup(ID);
    ImGui::SetNextWindowPos(ImGui::GetMainViewport()->GetCenter(), ImGuiCond_Always, {0.5f, 0.5f});
    const float room = ImGui::GetMainViewport()->Size.x - 32;
    ImGui::SetNextWindowSize({std::min(g_picker.shown == Shown::browser ? 720.f : 420.f, room), 0});
    if (!ImGui::BeginPopupModal(ID, nullptr, ImGuiWindowFlags_NoTitleBar | ImGuiWindowFlags_NoMove)) return;
    draw_builtin_rom_picker_contents(model, theme, true);
    ImGui::EndPopup();
}

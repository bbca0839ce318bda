#include "launcher/pages/pick.h"

#include "launcher/pages/widgets.h"
#include "launcher/text.h"
#include "platform/environment.h"

#include <algorithm>
#include <filesystem>
#include <fmt/core.h>

namespace fs = std::filesystem;

bool g_native_picker_failed;

// --- The desktop's dialog ---------------------------------------------------------------------------------------------

static int ask_desktop(const PickRequest& request, char* path,
                       size_t size) { // 1 chosen, 0 cancelled, else it can't be shown
    std::vector<const char*> patterns;
    for (const std::string& pattern : request.patterns) patterns.push_back(pattern.c_str());
    const char* title = request.title.empty() ? nullptr : request.title.c_str();
    const char* label = request.label.empty() ? nullptr : request.label.c_str();
    switch (request.kind) {
    case PickKind::open_file:
        return launcher_try_pick_file(title, patterns.data(), int(patterns.size()), label, path, size);
    case PickKind::save_file:
        return launcher_try_pick_save_file(title, patterns.data(), int(patterns.size()), label, path, size);
    case PickKind::folder: return launcher_try_pick_folder_in(title, request.start.c_str(), path, size);
    }
    return -1;
}

void ui_pick(LauncherModel* model, PickRequest request) {
    char path[4096];
    if (launcher_native_file_picker_available()) {
        const int picked = ask_desktop(request, path, sizeof path);
        if (picked == 0 || picked == 1) return request.chosen(picked ? path : nullptr);
        g_native_picker_failed = true;
    }
    open_builtin_picker(model, std::move(request));
}

void ui_pick_file(LauncherModel* model, const char* title, std::vector<std::string> patterns,
                  const char* label, std::function<void(const char* path)> chosen) {
    ui_pick(model, {PickKind::open_file, title, std::move(patterns), text_or(label, ""), "", false,
                    std::move(chosen)});
}

void ui_pick_folder(LauncherModel* model, const char* title, std::function<void(const char* path)> chosen) {
    ui_pick(model, {PickKind::folder, title, {}, "", "", false, std::move(chosen)});
}

// --- What the launcher needs ------------------------------------------------------------------------------------------

static bool is_file(const std::string& path) {
    std::error_code error;
    return fs::is_regular_file(path, error);
}
static bool is_folder(const std::string& path) {
    std::error_code error;
    return fs::is_directory(path, error);
}

static void set_patterns(PickRequest& request, TovelLauncherCPatterns patterns) {
    for (int i = 0; patterns.patterns && i < patterns.count; i++)
        if (patterns.patterns[i]) request.patterns.push_back(patterns.patterns[i]);
    request.label = text_or(patterns.label, "");
}

PickRequest rom_pick_request(LauncherModel* model, const char* title, TovelLauncherCPatterns patterns,
                             bool in_wizard) {
    PickRequest request;
    request.title = text_or(title, "Select game file");
    request.in_wizard = in_wizard;
    set_patterns(request, patterns);
    for (const std::string& start : {model->game.path, std::string(env_text("TOVEL_DISC_HINT"))})
        if (request.start.empty() && is_file(start)) request.start = start;
    return request;
}

void request_rom_picker(LauncherModel* model, const char* title, TovelLauncherCPatterns patterns,
                        bool in_wizard) {
    PickRequest request = rom_pick_request(model, title, patterns, in_wizard);
    request.chosen = [model](const char* path) {
        if (path) launcher_model_set_rom(model, path);
    };
    ui_pick(model, std::move(request));
}

void request_disc_slot_picker(LauncherModel* model, int slot, const char* title,
                              TovelLauncherCPatterns patterns, bool in_wizard) {
    PickRequest request = rom_pick_request(model, title, patterns, in_wizard);
    request.chosen = [model, slot](const char* path) {
        if (path) launcher_model_set_disc_path(model, slot, path);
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

// --- The browser ------------------------------------------------------------------------------------------------------

static struct {
    bool open = false;
    bool focus_name = false;
    bool overwrite_armed = false; // the file exists, and was asked about
    PickRequest request;
    char folder[4096] = "", name[4096] = "";
    std::string error;
} g_picker;

bool builtin_picker_is_open(bool in_wizard) {
    return g_picker.open && g_picker.request.in_wizard == in_wizard;
}

static void show_folder(const fs::path& folder) {
    copy_text(g_picker.folder, folder.string().c_str());
    g_picker.name[0] = 0;
    g_picker.error.clear();
    g_picker.overwrite_armed = false;
}

void open_builtin_picker(LauncherModel* model, PickRequest&& request) {
    std::error_code error;
    const std::string image = env_text("TOVEL_APPIMAGE_PATH");
    const std::string candidates[] = {request.start, is_file(model->game.path) ? model->game.path : "",
                                      fs::path(image).parent_path().string(), env_text("HOME")};
    std::string start = fs::current_path(error).string();
    for (const std::string& candidate : candidates)
        if (is_file(candidate) || is_folder(candidate)) {
            start = candidate;
            break;
        }
    static constexpr const char* titles[] = {"Select file", "Save file", "Select folder"};
    if (request.title.empty()) request.title = titles[int(request.kind)];
    g_picker.request = std::move(request);
    show_folder(is_file(start) ? fs::path(start).parent_path() : fs::path(start));
    if (is_file(start) && g_picker.request.kind != PickKind::folder)
        copy_text(g_picker.name, fs::path(start).filename().string().c_str());
    g_picker.open = g_picker.focus_name = true;
}

static void builtin_picker_finish(const char* path) {
    const auto chosen = std::move(g_picker.request.chosen); // which may open the next one
    const std::string kept = text_or(path, "");
    g_picker = {};
    chosen(path ? kept.c_str() : nullptr);
}

bool builtin_picker_matches(const std::string& file, const std::vector<std::string>& patterns) {
    const std::string name = lowered(fs::path(file).filename().string());
    return patterns.empty() || std::any_of(patterns.begin(), patterns.end(), [&](const std::string& given) {
               const std::string pattern = lowered(given);
               if (pattern == "*" || pattern == "*.*") return true;
               return pattern.starts_with('*') ? name.ends_with(pattern.substr(1))
                                               : !pattern.empty() && name == pattern;
           });
}

// --- Its list ---

struct PickerEntry {
    std::string name;
    bool is_folder;
};

static std::vector<PickerEntry> list_folder() {
    std::vector<PickerEntry> entries;
    std::error_code error;
    const bool files_too = g_picker.request.kind != PickKind::folder;
    fs::directory_iterator folder(g_picker.folder, fs::directory_options::skip_permission_denied, error);
    if (error && g_picker.error.empty()) g_picker.error = "Unable to open this folder.";
    for (; !error && folder != fs::directory_iterator(); folder.increment(error)) {
        std::error_code status;
        const bool is_folder = folder->is_directory(status);
        const std::string name = folder->path().filename().string();
        if (is_folder || (files_too && builtin_picker_matches(name, g_picker.request.patterns)))
            entries.push_back({name, is_folder});
    }
    std::sort(entries.begin(), entries.end(), [](const PickerEntry& a, const PickerEntry& b) {
        return std::pair(!a.is_folder, lowered(a.name)) < std::pair(!b.is_folder, lowered(b.name));
    });
    return entries;
}

static void draw_list() {
    ImGui::BeginChild("##builtin_picker_entries", {0, 300}, true);
    for (const PickerEntry& entry : list_folder()) {
        const std::string label = (entry.is_folder ? "[Folder] " : "") + entry.name + "##entry";
        if (!ImGui::Selectable(label.c_str(), entry.name == g_picker.name,
                               ImGuiSelectableFlags_DontClosePopups))
            continue;
        if (entry.is_folder) {
            show_folder(fs::path(g_picker.folder) / entry.name);
            break;
        }
        copy_text(g_picker.name, entry.name.c_str());
        g_picker.error.clear();
        g_picker.overwrite_armed = false;
    }
    ImGui::EndChild();
}

static void draw_folder_row() {
    ImGui::AlignTextToFramePadding();
    muted_text("Folder");
    ImGui::SameLine();
    ImGui::SetNextItemWidth(440);
    if (ImGui::InputText("##builtin_picker_directory", g_picker.folder, sizeof g_picker.folder,
                         ImGuiInputTextFlags_EnterReturnsTrue))
        g_picker.error = is_folder(g_picker.folder) ? "" : "That folder does not exist or cannot be opened.";
    ImGui::SameLine();
    const fs::path above = fs::path(g_picker.folder).parent_path();
    if (ImGui::Button(tr("Up"), {82, 30}) && !above.empty()) show_folder(above);
    ImGui::SameLine();
    const char* home = env_text("HOME");
    if (ImGui::Button(tr("Home"), {82, 30}) && *home) show_folder(home);
}

// --- Its answer ---

static void confirm() {
    const PickKind kind = g_picker.request.kind;
    if (kind == PickKind::folder) {
        if (is_folder(g_picker.folder)) return builtin_picker_finish(std::string(g_picker.folder).c_str());
        g_picker.error = "Open an existing folder first.";
        return;
    }
    const fs::path target = fs::path(g_picker.folder) / g_picker.name; // a full path stays what it is
    const bool has_name = g_picker.name[0] && target.has_filename();
    std::error_code error;
    if (kind == PickKind::open_file) {
        if (has_name && is_file(target) && builtin_picker_matches(target, g_picker.request.patterns))
            return builtin_picker_finish(target.c_str());
        g_picker.error = g_picker.request.label.empty()
                             ? "Select an existing file of the right type."
                             : fmt::format("Select an existing file matching: {}", g_picker.request.label);
    } else if (!has_name) {
        g_picker.error = "Type a file name to save as.";
    } else if (!is_folder(target.parent_path())) {
        g_picker.error = "That folder does not exist.";
    } else if (!fs::exists(target, error) || g_picker.overwrite_armed) {
        builtin_picker_finish(target.c_str());
    } else {
        g_picker.overwrite_armed = true;
        g_picker.error = "That file already exists. Press Overwrite to replace it.";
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

void draw_builtin_rom_picker_contents(const LauncherTheme& theme, bool in_popup) {
    const bool escapes = escape_pressed();
    ImGui::TextUnformatted(g_picker.request.title.c_str());
    muted_text("Built-in browser (no desktop file-picker service required)");
    if (!g_picker.request.label.empty())
        muted_text(fmt::format("Showing: {}", g_picker.request.label).c_str());
    gap(6);
    draw_folder_row();
    draw_list();
    if (g_picker.request.kind != PickKind::folder) {
        muted_text(g_picker.request.kind == PickKind::save_file ? "Save as" : "File");
        ImGui::SetNextItemWidth(-1);
        if (g_picker.focus_name) ImGui::SetKeyboardFocusHere();
        g_picker.focus_name = false;
        if (ImGui::InputText("##builtin_picker_selected", g_picker.name, sizeof g_picker.name))
            g_picker.overwrite_armed = false;
    }
    if (!g_picker.error.empty()) wrapped_text(g_picker.error, theme.warning);
    gap(6);
    const bool confirmed = ImGui::Button(tr(confirm_label()), {180, 34});
    ImGui::SameLine();
    const bool cancelled = ImGui::Button(tr("Cancel"), {100, 34}) || escapes;
    if (confirmed) confirm();
    if (cancelled) builtin_picker_finish(nullptr);
    if (in_popup && !g_picker.open) ImGui::CloseCurrentPopup();
}

void draw_builtin_picker_modal(const LauncherTheme& theme) {
    static constexpr char ID[] = "##builtin_picker_modal";
    if (builtin_picker_is_open(false) && !ImGui::IsPopupOpen(ID)) ImGui::OpenPopup(ID);
    ImGui::SetNextWindowPos(ImGui::GetMainViewport()->GetCenter(), ImGuiCond_Always, {0.5f, 0.5f});
    ImGui::SetNextWindowSize({720, 0});
    if (!ImGui::BeginPopupModal(ID, nullptr, ImGuiWindowFlags_NoTitleBar | ImGuiWindowFlags_NoMove)) return;
    draw_builtin_rom_picker_contents(theme, true);
    ImGui::EndPopup();
}

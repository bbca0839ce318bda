#include "common/log.h"
#include "launcher/bindings/bindings.h"
#include "launcher/consoles/settings_file.h"
#include "launcher/launcher.h"
#include "launcher/netplay_handoff.h"
#include "launcher/pages/pages.h"
#include "launcher/text.h"
#include "platform/clock.h"
#include "platform/environment.h"
#include "platform/files.h"

#include <cstdio>
#include <cstdlib>
#include <fmt/core.h>
#include <memory>

static std::string s_relaunch_path;

void tovel_launcher_set_preserve_sdl(int preserve) { launcher_platform_set_quit_sdl(!preserve); }

int tovel_launcher_relaunch_exe(char* out, size_t size) {
    if (!out || !size || s_relaunch_path.empty()) return 0;
    copy_text(out, size, s_relaunch_path.c_str());
    return 1;
}

const char* launcher_i18n_language() { return "en"; }
const char* launcher_i18n_text(const char* text) { return text ? text : ""; }

// --- The window's size, from run to run ---

static bool is_dimension(int size) { return size >= 200 && size <= 16384; }

static std::string size_file(const TovelLauncherCGameInfo* info) {
    if (!info || !has_text(info->config_ini_path)) return "";
    const std::string config = info->config_ini_path;
    return config.substr(0, config.find_last_of("/\\") + 1) + "launcher-window.ini";
}

// Returns 0 if the dimension is missing or invalid.
static int read_dimension(const std::string& text, const char* name) {
    const size_t at = ("\n" + text).find(std::string("\n") + name + "=");
    if (at == std::string::npos) return 0;
    const char* number = text.c_str() + at + strlen(name) + 1;
    char* end;
    const long size = *number >= '0' && *number <= '9' ? strtol(number, &end, 10) : 0;
    if (!size || !is_dimension(int(size)) || size != int(size)) return 0;
    end += strspn(end, " \t\r");
    return *end && *end != '\n' ? 0 : int(size);
}

static void read_window_size(const std::string& file, int& width, int& height) {
    constexpr u64 LONGEST = 1 << 16;
    std::string text;
    if (!file.empty()) read_text_file(file, text, LONGEST);
    width = read_dimension(text, "logical_width");
    height = read_dimension(text, "logical_height");
    if (!width || !height) width = 1100, height = 880;
}

static void write_window_size(const std::string& file, const LauncherPlatform& shell) {
    if (file.empty() || !is_dimension(shell.width) || !is_dimension(shell.height)) return;
    const std::string text = fmt::format("# Launcher dimensions in logical UI units.\nlogical_width={}\nlogical_height={}\n",
                                         shell.width, shell.height);
    write_file_atomic(file, text.data(), text.size());
}

// --- One run ---

// The launcher writes to the host's record, and the host may have been built with an older header. So the record keeps its size:
// new members take their space from `unused`.
static_assert(sizeof(TovelLauncherCSettings) == 11184);

static int finish(const LauncherModel& model, LauncherAction action, TovelLauncherCSettings* settings, const char* rom_path,
                  char* out_path, size_t out_size) {
    if (action != ACTION_PLAY && action != ACTION_RELAUNCH) {
        if (settings) settings->netplay_launch = {};
        return LAUNCHER_CLOSED;
    }
    if (out_path && out_size) copy_text(out_path, out_size, text_or(launcher_model_effective_rom_path(&model), rom_path));
    if (action == ACTION_PLAY) return LAUNCHER_PLAY;
    s_relaunch_path = model.relaunch_path;
    return LAUNCHER_RELAUNCH;
}

int tovel_launcher_run_window(const char* title, TovelLauncherCSettings* settings, const TovelLauncherCGameInfo* info,
                              const void*, const char* rom_path, char* out_path, size_t out_size) {
    s_relaunch_path.clear();
    if (launcher_file_picker_selftest()) return LAUNCHER_CLOSED;
    if (*env_text("TOVEL_NETPLAY_LAUNCH")) return netplay_handoff(settings, info, rom_path, out_path, out_size);
    launcher_boot_timing_mark("tui:run_window:enter");

    const std::string file = size_file(info);
    int width, height;
    read_window_size(file, width, height);
    LauncherPlatform shell;
    if (!launcher_platform_open(&shell, title, width, height)) return LAUNCHER_CANNOT_START;
    if ((info && info->on_television) || (settings && settings->fullscreen)) launcher_platform_fill_screen(&shell);
    launcher_platform_set_icon(&shell, info ? info->window_icon_path : nullptr);

    const auto model = std::make_unique<LauncherModel>(); // too large for the stack
    if (settings && info && !info->resume_mode) launcher_settings_load(settings, info);
    launcher_model_init(model.get(), settings, info, rom_path);
    launcher_binds_load(model.get(), model->info.config_ini_path, model->info.binds_path);
    const auto before = std::make_unique<TovelLauncherCSettings>(model->settings);
    launcher_boot_timing_mark("tui:model+binds_ready");

    const LauncherTheme theme = launcher_theme_by_name(model->info.system_id);
    const LauncherAction action = launcher_backend_run(&shell, model.get(), &theme);
    launcher_jobs_finish();
    if (model->info.disc_examined) model->info.disc_examined(nullptr);
    launcher_platform_close(&shell); // closes the window before saving, because the drive may not answer
    launcher_boot_timing_mark("tui:platform_closed");
    if (!shell.fills_screen) write_window_size(file, shell);
    if (model->regional_handoff) return LAUNCHER_REGIONAL_HANDOFF;
    launcher_model_bios_confirm_cancel(model.get()); // closes a question that is still open
    launcher_model_commit(model.get(), settings);
    if (info) launcher_settings_save(&model->settings, before.get(), info);
    return finish(*model, action, settings, text_or(rom_path, ""), out_path, out_size);
}

// --- Start-up timing ---

void launcher_boot_timing_mark(const char* label) {
    static const bool s_wanted = env_on("PSX_LAUNCHER_BOOT_TIMING", env_on("RAZ_BOOT_TIMING"));
    if (!s_wanted) return;
    static const u64 s_start = monotonic_ns();
    static u64 s_last = s_start;
    const u64 now = monotonic_ns();
    const auto ms = [](u64 ns) { return double(ns) / 1e6; };
    fprintf(stderr, "[boot-timing] +%7.1f ms  total %7.1f ms  %s\n", ms(now - s_last), ms(now - s_start), text_or(label, "?"));
    fflush(stderr);
    s_last = now;
}

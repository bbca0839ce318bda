#include "launcher/pages/console_panels.h"

#include "launcher/consoles/consoles.h"
#include "launcher/pages/pages.h"
#include "launcher/pages/pick.h"
#include "launcher/pages/widgets.h"
#include "launcher/text.h"
#include "platform/files.h"

#include <algorithm>
#include <fmt/core.h>

static std::string name_of(const char* path) {
    const std::string text = path;
    return text.substr(text.find_last_of("/\\") + 1);
}

// --- Controller paks ---

static void pak_body_transfer(LauncherModel* model, const LauncherTheme& theme, int port) {
    const TovelLauncherCSettings& s = model->settings;
    const TovelLauncherCTpakInfo& info = model->tpak_info[port];
    const bool has_cartridge = has_text(s.tpak_rom[port]), known = model->tpak_known[port];
    image_fit(g_pictures.transfer_pak, 88, 112);
    ImGui::SameLine();
    ImGui::BeginGroup();
    const int color_of_cartridge = known && info.kind >= 1 && info.kind <= 4 ? info.kind : 0;
    image_fit(g_pictures.cartridges[color_of_cartridge], 28, 28);
    ImGui::SameLine();
    const float width = ImGui::GetContentRegionAvail().x;
    ImGui::BeginGroup();
    const std::string title = !has_cartridge ? "Empty" : known ? text_or(info.title, "") : "";
    const std::string shown = title.empty() ? name_of(s.tpak_rom[port]) : title;
    ImGui::TextColored(color(has_cartridge ? theme.text : theme.faint), "%s", elide_left(shown, width).c_str());
    std::string owner = !has_cartridge ? "No cartridge" : known && has_text(info.owner) ? info.owner : "No save data";
    if (known && has_text(info.owner) && has_text(info.owner_id)) owner += std::string("  ·  ID ") + info.owner_id;
    muted_text(elide_left(owner, width).c_str());
    ImGui::EndGroup();

    if (ImGui::Button(tr(has_cartridge ? "Change cartridge..." : "Insert cartridge...")))
        ui_pick_file(model, "Select Game Boy cartridge", {"*.gb", "*.gbc"}, "Game Boy cartridge (.gb .gbc)",
                     [=](const char* path) {
                         if (path) launcher_model_set_tpak_rom(model, port, path);
                     });
    if (has_cartridge) {
        ImGui::SameLine();
        if (ImGui::Button(tr("Remove"))) {
            launcher_model_clear_tpak(model, port);
            // Clearing the cartridge also unplugs the pak, so this plugs it in again.
            launcher_model_toggle_tpak(model, port);
        }
    }
    ImGui::EndGroup();

    muted_text("Battery save");
    ImGui::TextUnformatted(has_text(s.tpak_save[port]) ? name_of(s.tpak_save[port]).c_str() : tr("Default (runtime chooses)"));
    const float half = (ImGui::GetContentRegionAvail().x - ImGui::GetStyle().ItemSpacing.x) / 2;
    if (ImGui::Button(tr("Browse save..."), {half, 0}))
        ui_pick_file(model, "Select battery save", {"*.srm"}, "Game Boy battery save (.srm)", [=](const char* path) {
            if (path) launcher_model_set_tpak_save(model, port, path);
        });
    ImGui::SameLine();
    if (ImGui::Button(tr("Use default"), {half, 0})) launcher_model_set_tpak_save(model, port, "");
}

bool avail_tpak(const LauncherModel* model) {
    for (int port = 0; model->info.tpak_offered && port < launcher_model_pak_ports(model); port++)
        if (launcher_model_tpak_enabled(model, port)) return true;
    return false;
}

void panel_tpak_draw(LauncherModel* model, const LauncherTheme* theme) {
    constexpr float LEAST_WIDTH = 300;
    std::vector<int> ports;
    for (int port = 0; port < launcher_model_pak_ports(model); port++)
        if (launcher_model_tpak_enabled(model, port)) ports.push_back(port);
    if (ports.empty()) return;
    const float spacing = ImGui::GetStyle().ItemSpacing.x, room = ImGui::GetContentRegionAvail().x;
    const int columns = std::clamp(int((room + spacing) / (LEAST_WIDTH + spacing)), 1, int(ports.size()));
    const float width = std::max((room - float(columns - 1) * spacing) / float(columns), 1.f);
    for (size_t i = 0; i < ports.size(); i++) {
        if (i % size_t(columns)) ImGui::SameLine();
        begin_panel(fmt::format("pak{}", ports[i]).c_str(), width);
        eyebrow_tracked(fmt::format("PLAYER {} - TRANSFER PAK", ports[i] + 1).c_str());
        pak_body_transfer(model, *theme, ports[i]);
        end_panel();
    }
}

// --- Texts that are edited in their row ---

struct EditedText {
    bool editing = false;
    char text[128] = "";
};

// Shows a value with an "Edit" button. While the value is being edited, shows a text field with "Save" and "Cancel" instead.
static void text_row(const char* label, EditedText& edited, const std::string& value, const char* when_empty, size_t size,
                     const LauncherTheme& theme, const std::function<void(const char*)>& store) {
    ImGui::PushID(label);
    row_label(label, theme);
    if (!edited.editing) {
        ImGui::TextColored(color(value.empty() ? theme.faint : theme.text), "%s",
                           value.empty() ? tr(when_empty) : value.c_str());
        align_right(84);
        if (ImGui::Button(tr("Edit"), {84, 30})) {
            edited.editing = true;
            copy_text(edited.text, value.c_str());
        }
    } else {
        ImGui::SetNextItemWidth(200);
        const bool entered = ImGui::InputText("##edit", edited.text, size, ImGuiInputTextFlags_EnterReturnsTrue);
        ImGui::SameLine();
        const bool saved = ImGui::Button(tr("Save"));
        ImGui::SameLine();
        const bool canceled = ImGui::Button(tr("Cancel"));
        if (entered || saved) store(edited.text);
        edited.editing = !entered && !saved && !canceled;
    }
    ImGui::PopID();
}

// --- Solar sensor ---

bool avail_solar(const LauncherModel* model) { return model->info.solar_offered; }

static void source_button(LauncherModel* model, int source, const char* label, const char* help) {
    const bool chosen = model->settings.solar_source == source;
    if (ImGui::Button((std::string(tr(label)) + (chosen ? " ✓" : "")).c_str(), {96, 28}))
        launcher_model_set_solar_source(model, source);
    tooltip(help);
}

void panel_solar_draw(LauncherModel* model, const LauncherTheme* theme) {
    static EditedText s_zip, s_country;
    const TovelLauncherCSettings& s = model->settings;
    begin_panel("solar");
    eyebrow_tracked("SOLAR SENSOR");
    row_label("Light source", *theme);
    source_button(model, 0, "Live", "Read the current sunlight where you are.");
    ImGui::SameLine();
    source_button(model, 1, "Fixed", "Hold a chosen level. Makes no network request.");
    ImGui::PushItemWidth(200);
    if (s.solar_source) {
        int level = s.solar_manual_step;
        row_label("Level", *theme);
        if (ImGui::SliderInt("##solarlevel", &level, 0, 8, "%d / 8")) launcher_model_set_solar_manual_step(model, level);
    } else {
        text_row("Postal code", s_zip, s.solar_zip, "(not set — sensor stays dark)", sizeof s.solar_zip, *theme,
                 [model](const char* text) { launcher_model_set_solar_zip(model, text); });
        text_row("Country", s_country, text_or(s.solar_country, "us"), "us", sizeof s.solar_country, *theme,
                 [model](const char* text) { launcher_model_set_solar_country(model, text); });
        int watts = s.solar_full_sun > 0 ? s.solar_full_sun : 900;
        row_label("Full sun", *theme);
        if (ImGui::SliderInt("##solarfullsun", &watts, 300, 1200, "%d W/m²")) launcher_model_set_solar_full_sun(model, watts);
        tooltip("Irradiance that reads as a full gauge. Lower it in winter or at high latitude.");
    }
    ImGui::PopItemWidth();
    end_panel();
}

// --- Saves ---

void draw_save_row(LauncherModel* model, const LauncherTheme& theme) {
    static EditedText s_password;
    const TovelLauncherCGameInfo& info = model->info;
    if (has_text(info.password_text_path) || has_text(info.password_save_path))
        text_row(text_or(info.password_label, text_or(info.password_record_label, "Password")), s_password, model->password,
                 "(Not set)", sizeof s_password.text, theme,
                 [model](const char* text) { launcher_model_password_commit(model, text); });
    if (!has_text(info.battery_save_path)) return;
    const bool exists = file_exists(info.battery_save_path);
    row_label("Save", theme);
    if (exists)
        ImGui::TextUnformatted(name_of(info.battery_save_path).c_str());
    else
        muted_text("no save yet");
    ImGui::SameLine();
    if (ImGui::Button(tr("Import")))
        ui_pick_file(model, "Import SRAM save", {"*.srm", "*.sav"}, "Battery save (.srm .sav)", [model](const char* path) {
            if (path) launcher_model_import_sram(model, path);
        });
    ImGui::SameLine();
    if (button_if(exists, tr("Clear"))) launcher_model_clear_sram(model);
}

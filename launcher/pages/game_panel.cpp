#include "launcher/pages/game_panel.h"

#include "launcher/consoles/consoles.h"
#include "launcher/pages/console_panels.h"
#include "launcher/pages/pages.h"
#include "launcher/pages/pick.h"
#include "launcher/pages/widgets.h"
#include "launcher/text.h"
#include "platform/drives.h"

#include <algorithm>
#include <fmt/core.h>
#include <utility>

// --- Covers ---

static struct {
    std::string folder; // folder with the game's covers
    std::vector<LauncherTexture> textures;
    bool has_files = false; // set if the folder has pictures, readable or not
    size_t index = 0;
    bool enlarged = false;
} g_artwork;

void free_covers() {
    for (LauncherTexture& texture : g_artwork.textures) launcher_texture_free(&texture);
    g_artwork = {};
}

static void load_covers(const LauncherModel* model) {
    constexpr i64 MOST_PIXELS = 1 << 25; // limit for all covers together
    const char* const folder = *model->disc.artwork ? model->disc.artwork : model->disc.serial;
    if (g_artwork.folder == folder) return;
    free_covers();
    g_artwork.folder = folder;
    const char* regional = model->info.regional_artwork;
    i64 pixels = 0;
    const auto paths = launcher_artwork::scan(has_text(regional) ? regional : asset("artwork"), g_artwork.folder);
    g_artwork.has_files = !paths.empty();
    for (const std::string& path : paths) {
        LauncherTexture texture;
        launcher_texture_load(&texture, path.c_str());
        const i64 size = i64(texture.width) * texture.height;
        if (texture.id && pixels + size <= MOST_PIXELS) {
            g_artwork.textures.push_back(texture);
            pixels += size;
        } else {
            launcher_texture_free(&texture);
        }
    }
}

static void draw_enlarged_cover(const LauncherTexture& cover) {
    const ImVec2 display = ImGui::GetIO().DisplaySize;
    ImGui::SetNextWindowPos(ImGui::GetMainViewport()->GetCenter(), ImGuiCond_Appearing, {0.5f, 0.5f});
    ImGui::SetNextWindowSize({0.8f * display.x, 0.85f * display.y}, ImGuiCond_Appearing);
    if (!ImGui::BeginPopupModal("Cover gallery", &g_artwork.enlarged, ImGuiWindowFlags_NoSavedSettings)) return;
    const ImVec2 room = ImGui::GetContentRegionAvail();
    hero_boxart_centered(cover, room.x, std::max(room.y - 2 * ImGui::GetFrameHeightWithSpacing(), 1.f));
    if (leave_button("Close", {0, 0})) {
        g_artwork.enlarged = false;
        ImGui::CloseCurrentPopup();
    }
    ImGui::EndPopup();
}

static void draw_gallery(const LauncherModel* model, float width, float height) {
    load_covers(model);
    const size_t count = g_artwork.textures.size();
    const LauncherTexture cover = count ? g_artwork.textures[g_artwork.index] : g_pictures.box_art;
    const ImVec2 at = ImGui::GetCursorPos();
    const float arrow = ImGui::GetFrameHeight(), side = count > 1 ? arrow + 4 : 0;
    hero_boxart_centered(cover, std::max(width - 2 * side, 1.f), height);
    if (!cover.id) {
        if (g_artwork.has_files) muted_text("No readable cover images in this folder.");
        return gap(10);
    }
    // Keys and gamepads only reach buttons, so an invisible one covers the picture.
    const ImVec2 size = ImGui::GetItemRectSize();
    ImGui::SetCursorScreenPos(ImGui::GetItemRectMin());
    for (const ImGuiCol part : {ImGuiCol_Button, ImGuiCol_ButtonHovered, ImGuiCol_ButtonActive}) ImGui::PushStyleColor(part, 0);
    if (ImGui::Button("##enlarge_cover", size)) {
        g_artwork.enlarged = true;
        ImGui::OpenPopup("Cover gallery");
    }
    ImGui::PopStyleColor(3);
    tooltip("Click to enlarge");
    draw_enlarged_cover(cover);
    const ImVec2 below = ImGui::GetCursorPos();
    if (count > 1) {
        ImGui::SetCursorPos({at.x, at.y + height / 2});
        if (ImGui::ArrowButton("##cover_previous", ImGuiDir_Left)) g_artwork.index = (g_artwork.index + count - 1) % count;
        ImGui::SetCursorPos({at.x + width - arrow, at.y + height / 2});
        if (ImGui::ArrowButton("##cover_next", ImGuiDir_Right)) g_artwork.index = (g_artwork.index + 1) % count;
        ImGui::SetCursorPos(below);
        muted_text(fmt::format("{} / {}", g_artwork.index + 1, count).c_str());
    }
    gap(10);
}

// --- The state of the disc ---

static void draw_verdict(const LauncherModel* model, const LauncherTheme& theme, float width) {
    const struct {
        const char* text;
        const LauncherTexture& icon;
        const ThemeColor& color;
    } verdicts[] = {{"Disc not recognized", g_pictures.verdict_none, theme.warning},
                    {"Disc verified", g_pictures.verdict_ok, theme.good},
                    {"Disc verified (warnings)", g_pictures.verdict_warning, theme.warning},
                    {"Disc verification failed", g_pictures.verdict_bad, BAD_COLOR},
                    {"Disc incomplete", g_pictures.verdict_warning, theme.warning},
                    {"No disc selected", g_pictures.verdict_none, theme.faint}};
    const int code = model->disc.verdict;
    const auto& verdict = verdicts[!model->disc_checked ? 5 : code >= 1 && code <= 4 ? code : 0];
    const float size = 1.35f * ImGui::GetTextLineHeight();
    const float wide = size + 6 + ImGui::CalcTextSize(tr(verdict.text)).x;
    ImGui::SetCursorPosX(ImGui::GetCursorPosX() + std::max((width - wide) / 2, 0.f));
    if (verdict.icon.id)
        image_fit(verdict.icon, size, size);
    else if (model->disc_checked)
        state_mark(code == DISC_VERDICT_VERIFIED                                      ? Mark::good
                   : code == DISC_VERDICT_WARNINGS || code == DISC_VERDICT_INCOMPLETE ? Mark::warning
                                                                                      : Mark::bad,
                   theme);
    else
        ImGui::Dummy({size, size});
    ImGui::SameLine(0, 6);
    ImGui::TextColored(color(verdict.color), "%s", tr(verdict.text));
}

static void draw_disc_choice(LauncherModel* model) {
    muted_text("Disc Selection");
    gap(4);
    const int selected = launcher_model_disc_selected(model);
    ImGui::SetNextItemWidth(-1);
    if (!ImGui::BeginCombo("##disc_selection", launcher_model_disc_label(model, selected).c_str())) return;
    for (int i = 0; i < launcher_model_disc_count(model); i++)
        if (combo_choice(launcher_model_disc_label(model, i).c_str(), i == selected)) launcher_model_select_disc(model, i);
    ImGui::EndCombo();
}

void draw_verdict_block(LauncherModel* model, const LauncherTheme& theme, float width) {
    const TovelLauncherCDiscVerify& disc = model->disc;
    const bool checked = model->disc_checked, tells_tracks = launcher_model_netplay_available(model);
    draw_verdict(model, theme, width);
    gap(8);
    if (!model->info.disc_selection_locked && launcher_model_disc_count(model) > 1) {
        draw_disc_choice(model);
        gap(10);
    }
    if (ImGui::BeginTable("verdict_checklist", 3, ImGuiTableFlags_SizingFixedFit, {width, 0})) {
        ImGui::TableSetupColumn("k", ImGuiTableColumnFlags_WidthFixed,
                                std::max(96.f, ImGui::CalcTextSize(tr("ISO header")).x + 18));
        ImGui::TableSetupColumn("v", ImGuiTableColumnFlags_WidthStretch);
        ImGui::TableSetupColumn("m", ImGuiTableColumnFlags_WidthFixed, 28);
        kv_row("File", model->game.name, theme);
        // A missing serial or region is only a problem if the disc is rejected. Otherwise it gets no mark.
        const bool rejected = disc.verdict == DISC_VERDICT_REJECTED;
        const bool marked = checked && disc.verdict != DISC_VERDICT_INCOMPLETE; // marks don't help if files are missing
        kv_row("Serial", text_or(disc.serial, "—"), theme, marked && (rejected || has_text(disc.serial)),
               has_text(disc.serial) && !(disc.identified && rejected));
        kv_row("Region", text_or(disc.region, "—"), theme, marked && (rejected || has_text(disc.region)),
               has_text(disc.region));
        kv_row("ISO header", !checked ? "—" : disc.identified ? "OK" : "Mismatch", theme, marked, disc.identified);
        if (tells_tracks && checked && (disc.track_count > 0 || has_text(disc.message)))
            kv_row("Tracks", disc.track_count > 0 ? std::to_string(disc.track_count) : "—", theme, true, disc.fingerprint_ok);
        ImGui::EndTable();
    }
    if (model->game.missing && !disc.identified) {
        gap(6);
        const char* why = drive_answers(model->game.path) ? "File not found:" : "Drive not responding:";
        return wrapped_text(fmt::format("{}\n{}", tr(why), model->game.path), theme.warning, width);
    }
    const bool concerns = disc.verdict != DISC_VERDICT_VERIFIED || disc.fingerprint_ok || tells_tracks;
    if (!checked || !has_text(disc.message) || !concerns) return;
    gap(6);
    wrapped_text(disc.message, theme.warning, width);
}

// Draws the result for a cartridge in one line, and what to do about it.
static void draw_headline(const LauncherModel* model, const LauncherTheme& theme) {
    const bool verified = launcher_model_rom_verified(model);
    state_mark(verified, theme);
    ImGui::SameLine(0, 6);
    ImGui::TextColored(color(verified ? theme.good : theme.warning), "%s", launcher_model_rom_headline(model).c_str());
    if (model->game.message.empty()) return;
    wrapped_text(model->game.message, theme.faint);
    if (ImGui::SmallButton(tr("Copy details"))) ImGui::SetClipboardText(launcher_model_rom_report(model).c_str());
    tooltip("Copy this file's checksums and the required ROM");
}

static void draw_cartridge(const LauncherModel* model, const LauncherTheme& theme) {
    draw_headline(model, theme);
    gap(10);
    if (!ImGui::BeginTable("meta", 2)) return;
    ImGui::TableSetupColumn("k", ImGuiTableColumnFlags_WidthFixed, 76);
    ImGui::TableSetupColumn("v", ImGuiTableColumnFlags_WidthStretch);
    if (has_text(model->info.region_label)) kv_row("Region", model->info.region_label, theme);
    kv_row("File", model->game.name, theme);
    ImGui::EndTable();
}

// --- Choosing another ---

static void draw_browse_buttons(LauncherModel* model, const LauncherTheme& theme, float width) {
    const char* noun = tr(model->info.media_noun);
    const int number = launcher_model_disc_number(model, launcher_model_disc_selected(model));
    const bool numbered = launcher_model_disc_count(model) > 1 && number > 0;
    const std::string which = numbered ? fmt::format("{} {}", noun, number) : noun;
    const TovelLauncherCPatterns& own = model->info.rom_patterns;
    const TovelLauncherCPatterns patterns = own.patterns && own.count > 0 ? own : model->profile->rom_patterns;
    const std::string title = fmt::format("Select {}", which);
    if (ImGui::Button(fmt::format("{} {}", tr("Browse For"), which).c_str(), {width, 34}))
        request_rom_picker(model, title.c_str(), patterns, false);
    const bool available = launcher_native_file_picker_available();
    if (available && !g_native_picker_failed) return;
    wrapped_text(available ? "The desktop file picker could not run." : "No desktop file picker (zenity/kdialog) found.",
                 theme.faint);
    if (!available) return; // without a desktop picker, the button above opens the built-in browser
    if (!ImGui::Button(fmt::format("{} {} (built-in)", tr("Browse For"), noun).c_str(), {width, 28})) return;
    PickRequest request = rom_pick_request(model, title.c_str(), patterns, false);
    request.chosen = [model](const char* path) {
        if (path) launcher_model_set_rom(model, path);
    };
    open_builtin_picker(model, std::move(request));
}

// Draws the button that converts a raw dump, which can't be played as it is.
static void draw_conversion(LauncherModel* model, float width) {
    if (!model->info.prepare_disc || (model->disc_checked && !model->disc.is_raw_dump)) return;
    if (ImGui::Button(tr("Convert 2448-byte dump…"), {width, 28})) {
        if (model->disc_checked)
            launcher_model_start_convert_dump(model, std::string(model->game.path).c_str());
        else
            request_dump_picker(model, false, launcher_model_start_convert_dump);
    }
    tooltip("Creates a disc image from a raw dump with 2448 bytes per sector. The dump isn't changed.");
}

static void draw_missing_bios(const LauncherModel* model, const LauncherTheme& theme) {
    gap(10);
    wrapped_text(fmt::format("{} {}", model->info.bios_name, tr("required")), theme.warning);
    if (!model->bios.message.empty()) wrapped_text(model->bios.message, theme.faint);
    muted_text("Select it in Settings > System.");
}

static void draw_msu1_offer(LauncherModel* model, const LauncherTheme& theme) {
    gap(10);
    begin_panel("msu1_patch_block");
    ImGui::TextColored(color(theme.warning), "%s", tr("MSU-1 patch available"));
    wrapped_text(text_or(model->info.msu1_patch_prompt, "An MSU-1 patch exists for this game. Patch a copy beside your ROM "
                                                        "(the original is never modified)?"),
                 theme.faint);
    gap(8);
    if (ImGui::Button(tr("Patch ROM"), {-1, 32})) launcher_model_apply_msu1_patch(model);
    if (ImGui::Button(tr("Skip (Play Unpatched)"), {-1, 32})) launcher_model_skip_msu1_patch(model);
    end_panel();
}

// --- The card ---

static bool has_saves(const LauncherModel* model) {
    const TovelLauncherCGameInfo& info = model->info;
    return has_text(info.password_text_path) || has_text(info.password_save_path) || has_text(info.battery_save_path);
}

// Heights of the card's other content in the last two frames. The cover leaves room for the larger one. With only the last
// frame's height, a scroll bar could come and go forever, because it makes texts wrap and so changes the height.
static float s_other_height = 300, s_height_before = 300;
// Space below the cover. It is reserved even without a cover, because the cover could come and go forever otherwise.
static float s_cover_margin;
static float cover_height() {
    constexpr float LARGEST = 480, SPACING = 12;
    const float room = g_game_visible_h - ImGui::GetStyle().WindowPadding.y - SPACING;
    return std::min(float(int(room - std::max(s_other_height, s_height_before))), LARGEST);
}

void panel_game_draw(LauncherModel* model, const LauncherTheme* theme) {
    constexpr float LEAST_COVER = 96;
    begin_panel("game");
    const float width = ImGui::GetContentRegionAvail().x, height = cover_height();
    const float top = ImGui::GetCursorPosY();
    const bool has_cover = height >= LEAST_COVER;
    if (model->profile->gallery) {
        if (has_cover) draw_gallery(model, width, height);
    } else if (has_cover) {
        hero_boxart_centered(g_pictures.box_art, width, height);
    }
    if (has_cover) s_cover_margin = ImGui::GetCursorPosY() - top - height;
    if (model->profile->gallery)
        draw_verdict_block(model, *theme, width);
    else
        draw_cartridge(model, *theme);
    gap(12);
    if (model->info.disc_selection_locked) {
        wrapped_text(tr("This disc was chosen before the game started. To change it, quit and start again."), theme->faint);
    } else {
        draw_browse_buttons(model, *theme, width);
        draw_conversion(model, width);
    }
    if (has_text(model->info.bios_name) && launcher_model_bios_missing(model)) draw_missing_bios(model, *theme);
    if (!model->error.empty()) wrapped_text(model->error, theme->warning);
    if (model->msu1_patch_offered) draw_msu1_offer(model, *theme);
    if (has_saves(model)) {
        gap(8);
        ImGui::Separator();
        gap(6);
        draw_save_row(model, *theme);
    }
    s_height_before = std::exchange(s_other_height, ImGui::GetCursorPosY() - (has_cover ? height : -s_cover_margin));
    end_panel();
}

// Internal declarations that the files of the online pages share.
#pragma once

#include "launcher/netplay/netplay_pages.h"
#include "launcher/netplay_layer.h"
#include "launcher/pages/emoji_text.h"
#include "launcher/pages/pages.h"
#include "launcher/pages/widgets.h"
#include "launcher/text.h"

#include <type_traits>

using NetLayer = TovelLauncherCNetplayCallbacks;

// Strings in the layer's records come from the network, so these functions make sure that they are terminated.
template <size_t N> void end_text(char (&field)[N]) { field[N - 1] = 0; }
inline void end_texts(TovelLauncherCNetplayLobby& r) { end_text(r.id), end_text(r.name), end_text(r.country); }
inline void end_texts(TovelLauncherCNetplayOnlinePlayer& r) {
    end_text(r.name), end_text(r.account), end_text(r.country), end_text(r.lobby);
}
inline void end_texts(TovelLauncherCNetplayQueue& r) {
    end_text(r.id), end_text(r.label), end_text(r.description), end_text(r.release);
}
inline void end_texts(TovelLauncherCNetplaySeat& r) {
    end_text(r.name), end_text(r.account), end_text(r.country), end_text(r.files);
}
inline void end_texts(TovelLauncherCNetplayChatLine& r) {
    end_text(r.sender), end_text(r.message), end_text(r.account), end_text(r.text);
}
inline void end_texts(TovelLauncherCNetplayPlanEntry& r) {
    end_text(r.package), end_text(r.version), end_text(r.name), end_text(r.features), end_text(r.note);
}

// Calls functions of the session layer. If a function is missing, the result is 0.
struct Net {
    const NetLayer* layer;

    explicit Net(const LauncherModel* model) : layer(launcher_model_netplay_available(model) ? model->info.netplay : nullptr) {}
    template <typename F> bool has(F NetLayer::*slot) const { return layer && layer->*slot; }
    template <typename... F> bool has_all(F NetLayer::*... slots) const { return (has(slots) && ...); }
    template <typename R, typename... P>
    R operator()(R (*NetLayer::*slot)(void*, P...), std::type_identity_t<P>... arguments) const {
        return has(slot) ? (layer->*slot)(layer->user_data, arguments...) : R();
    }
    // Calls a function that returns 0 on success. Returns whether it succeeded.
    template <typename... P> bool succeeds(int (*NetLayer::*slot)(void*, P...), std::type_identity_t<P>... arguments) const {
        return has(slot) && (layer->*slot)(layer->user_data, arguments...) == 0;
    }
    template <typename Record> bool get(int (*NetLayer::*slot)(void*, int, Record*), int index, Record& out) const {
        out = {};
        const bool found = has(slot) && (layer->*slot)(layer->user_data, index, &out);
        end_texts(out);
        return found;
    }
    // Returns the length of a list. It is limited, because such lists are drawn completely.
    int count(int (*NetLayer::*slot)(void*)) const {
        constexpr int MOST = 1000;
        return std::min((*this)(slot), MOST);
    }
    std::string text(const char* (*NetLayer::*slot)(void*)) const { return text_or((*this)(slot), ""); }
};

// --- Names and launching ---
enum { SIGN_IN_CHECKING = 1, SIGNED_IN, NOT_SIGNED_IN }; // values of auth_state
bool offers_sign_in(const Net& net);
std::string np_effective_name(const LauncherModel* model); // returns "" if the player has no name yet
void np_open_name_modal(LauncherModel* model);
void np_ingest_last_error(LauncherModel* model);
void np_try_launch(LauncherModel* model);
// Returns a text made of everything that decides whether the match's mods can be applied. As long as it is the same, another
// attempt would have the same result.
std::string mods_of_match(const LauncherModel* model, const Net& net);
bool is_lan(const LauncherModel* model);
void draw_display_choice(LauncherModel* model);
void np_copyable_readonly_input(const char* id, const std::string& text, float width, const LauncherTheme& theme);

// --- Lobbies ---
void np_connect_and_list(LauncherModel* model);
void np_refresh_list(LauncherModel* model);
void np_refresh_host_ip(LauncherModel* model);
void np_read_network_settings(LauncherModel* model);
void np_save_network_settings(LauncherModel* model);
bool is_port_text(const char* text);
// Returns why this disc can't be used for online play. `usual` is the default reason.
std::string disc_refusal(const LauncherModel* model, const char* usual);
void open_host_dialog(LauncherModel* model);
void draw_browser_footer(LauncherModel* model, const LauncherTheme& theme);

// --- The room ---
void draw_room_footer(LauncherModel* model, const LauncherTheme& theme);

// --- People ---
void np_draw_country_flag(const LauncherTheme& theme, const char* code);
// Draws the context menu of the last item, for one player.
void np_player_menu(LauncherModel* model, const char* account, const char* name, const char* message);

struct ChatPanelIo {
    int (*NetLayer::*count)(void*);
    int (*NetLayer::*send)(void*, const char*);
    int (*NetLayer::*get)(void*, int, TovelLauncherCNetplayChatLine*);
    const char *id, *title, *empty, *hint, *failure;
};
void draw_chat_panel(LauncherModel* model, const LauncherTheme& theme, const ChatPanelIo& io, LauncherNetplayPages::Chat& chat);

// --- Dialogs: drawn while their flag is set, one at a time ---
bool np_match_offered(const LauncherModel* model);
bool np_swap_asked(const LauncherModel* model);
using DrawDialog = void(LauncherModel* model, const LauncherTheme& theme);
DrawDialog draw_name_dialog, draw_report_dialog, draw_moderation_dialog, draw_host_dialog, draw_join_dialog,
    draw_join_direct_dialog, draw_server_dialog, draw_automatch_dialog, draw_match_found_dialog, draw_room_settings_dialog,
    draw_room_mods_dialog, draw_swap_dialog, draw_rom_needed_dialog, draw_files_dialog;

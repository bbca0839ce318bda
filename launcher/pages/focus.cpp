#include "launcher/pages/focus.h"

#include <imgui_internal.h>
#include <utility>

// While items are drawn, Dear ImGui searches for the nearest one in the arrow's direction. The direction and the starting point
// can be changed during the frame.

static ImGuiContext& context() { return *ImGui::GetCurrentContext(); }
static bool moves(ImGuiDir direction) { return context().NavMoveScoringItems && context().NavMoveDir == direction; }

void focus_last_item() {
    ImGui::SetItemDefaultFocus(); // otherwise, a window that is just opening would choose an item itself
    ImGui::SetFocusID(ImGui::GetItemID(), ImGui::GetCurrentWindow());
}
void show_focus_ring() { context().NavDisableHighlight = false; }
void ring_in_dialog() {
    const ImGuiWindow* dialog = ImGui::GetTopMostPopupModal();
    if (dialog && dialog->Appearing) show_focus_ring();
}
bool focus_leads() { return context().NavDisableMouseHover && !context().NavDisableHighlight; }
bool focus_is_here() { return ImGui::IsItemFocused() && focus_leads(); }

bool focus_goes_right() { return ImGui::IsItemFocused() && moves(ImGuiDir_Right); }
bool focus_goes_down() { return moves(ImGuiDir_Down); }
bool focus_found_below() { return moves(ImGuiDir_Down) && !ImGui::NavMoveRequestButNoResultYet(); }
bool focus_goes_up() { return moves(ImGuiDir_Up); }

bool focus_is_in_popup() {
    const ImGuiWindow* window = context().NavWindow;
    return window && (window->Flags & ImGuiWindowFlags_Popup) && !(window->Flags & ImGuiWindowFlags_Modal);
}

void begin_out_of_reach(bool unreachable) {
    const bool already = context().CurrentItemFlags & ImGuiItemFlags_NoNav;
    ImGui::PushItemFlag(ImGuiItemFlags_NoNav, unreachable || already);
}
void end_out_of_reach() { ImGui::PopItemFlag(); }

// --- Entering an area from a side: its first item counts as the nearest ---

static struct {
    bool changed;
    ImGuiDir direction, clip;
    ImRect from;
} s_arrow; // ImGui's search as it was before begin_entry changed it

static void begin_entry(bool enters, ImGuiDir direction, ImVec2 at) {
    ImGuiContext& g = context();
    s_arrow = {enters, g.NavMoveDir, g.NavMoveClipDir, g.NavScoringRect};
    if (!enters) return;
    g.NavMoveDir = g.NavMoveClipDir = direction;
    g.NavScoringRect = {at, at};
}

static void end_entry() {
    ImGuiContext& g = context();
    if (!s_arrow.changed) return;
    g.NavMoveDir = s_arrow.direction;
    g.NavMoveClipDir = s_arrow.clip;
    g.NavScoringRect = s_arrow.from;
}

// --- Columns ---

void focus_begins_page() {
    ImRect& from = context().NavScoringRect;
    const ImVec2 at = ImGui::GetCursorScreenPos();
    if (moves(ImGuiDir_Down) && from.Max.y <= at.y) from.Min.x = from.Max.x = at.x;
}

// Set while Left or Right is tried again because there was nothing next to the focused item. The other column is then searched
// for the nearest item, first upwards from the focused item's height, and then downwards.
static ImGuiDir s_crosses = ImGuiDir_None;
static bool s_is_in_column;

void begin_focus_column(bool in_turn) {
    const ImRect focus = context().NavScoringRect;
    const ImVec2 at = ImGui::GetCursorScreenPos();
    const bool is_above = focus.Min.y < at.y;
    const bool is_here = focus.Min.x >= at.x && focus.Min.x < at.x + ImGui::GetContentRegionAvail().x;
    const bool enters = in_turn && moves(ImGuiDir_Down) && focus.Min.x < at.x && ImGui::NavMoveRequestButNoResultYet();
    const bool stays = (in_turn || !is_above) && (moves(ImGuiDir_Down) || moves(ImGuiDir_Up));
    const bool crosses = s_crosses != ImGuiDir_None;
    s_is_in_column |= is_here && !is_above && !(context().CurrentItemFlags & ImGuiItemFlags_NoNav);
    begin_out_of_reach(crosses ? is_here : stays && !is_here && !enters);
    if (crosses)
        begin_entry(!is_here, s_crosses, {at.x, focus.Max.y});
    else
        begin_entry(enters, ImGuiDir_Down, at);
}

void end_focus_column() {
    end_entry();
    end_out_of_reach();
}

void end_focus_columns() {
    const ImGuiContext& g = context();
    const bool is_in_column = std::exchange(s_is_in_column, false);
    const bool found_nothing = (moves(ImGuiDir_Left) || moves(ImGuiDir_Right)) && ImGui::NavMoveRequestButNoResultYet();
    const bool crosses = found_nothing && is_in_column && s_crosses != ImGuiDir_Down;
    s_crosses = !crosses ? ImGuiDir_None : s_crosses == ImGuiDir_Up ? ImGuiDir_Down : ImGuiDir_Up;
    if (crosses) ImGui::NavMoveRequestForward(g.NavMoveDir, g.NavMoveClipDir, g.NavMoveFlags, g.NavMoveScrollFlags);
}

// --- A list and what belongs to its entries ---

static bool s_enters, s_returns, s_is_in_detail;

void begin_focus_list() {
    s_enters = false;
    // While the focus is in the details, the arrows can't reach the list. Left returns to the chosen entry through s_returns
    // instead.
    begin_out_of_reach(std::exchange(s_is_in_detail, false) && context().NavMoveScoringItems);
}

bool focus_list_entry(bool chosen, bool pressed, bool leads_on) {
    if (chosen && s_returns) {
        focus_last_item();
        show_focus_ring();
        s_returns = false;
    }
    if (chosen && pressed && leads_on && focus_leads()) ImGui::NavMoveRequestSubmit(ImGuiDir_Right, ImGuiDir_Right, 0, 0);
    const bool enters = focus_goes_right();
    s_enters |= enters;
    return pressed || enters || focus_is_here();
}

void end_focus_list() {
    end_out_of_reach();
    s_returns = false;
}

void begin_focus_detail() { begin_entry(s_enters, ImGuiDir_Down, ImGui::GetCursorScreenPos()); }

void end_focus_detail() {
    end_entry();
    s_is_in_detail = ImGui::IsWindowFocused();
    s_returns = s_is_in_detail && moves(ImGuiDir_Left) && ImGui::NavMoveRequestButNoResultYet();
}

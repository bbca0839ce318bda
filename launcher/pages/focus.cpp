#include "launcher/pages/focus.h"

#include <imgui_internal.h>
#include <utility>

// Dear ImGui looks for the nearest thing in the arrow's direction, as things are drawn: the direction, and the place where it
// starts from, can be changed on the way.

static ImGuiContext& context() { return *ImGui::GetCurrentContext(); }
static bool moves(ImGuiDir direction) { return context().NavMoveScoringItems && context().NavMoveDir == direction; }

void focus_last_item() { ImGui::SetFocusID(ImGui::GetItemID(), ImGui::GetCurrentWindow()); }
void show_focus_ring() { context().NavDisableHighlight = false; }

bool focus_is_in_list() {
    const ImGuiWindow* window = context().NavWindow;
    return window && (window->Flags & ImGuiWindowFlags_Popup) && !(window->Flags & ImGuiWindowFlags_Modal);
}

void begin_out_of_reach(bool is_so) { ImGui::PushItemFlag(ImGuiItemFlags_NoNav, is_so); }
void end_out_of_reach() { ImGui::PopItemFlag(); }

// --- Entering from above: what comes first is the nearest -------------------------------------------------------------

static struct {
    bool changed;
    ImGuiDir direction, clip;
    ImRect from;
} s_arrow; // as it was

static void begin_entry(bool enters) {
    ImGuiContext& g = context();
    s_arrow = {enters, g.NavMoveDir, g.NavMoveClipDir, g.NavScoringRect};
    if (!enters) return;
    const ImVec2 at = ImGui::GetCursorScreenPos();
    g.NavMoveDir = g.NavMoveClipDir = ImGuiDir_Down;
    g.NavScoringRect = {at.x, at.y, at.x, at.y};
}

static void end_entry() {
    ImGuiContext& g = context();
    if (!s_arrow.changed) return;
    g.NavMoveDir = s_arrow.direction;
    g.NavMoveClipDir = s_arrow.clip;
    g.NavScoringRect = s_arrow.from;
}

// --- Columns ----------------------------------------------------------------------------------------------------------

void focus_begins_page() {
    ImRect& from = context().NavScoringRect;
    const ImVec2 at = ImGui::GetCursorScreenPos();
    if (moves(ImGuiDir_Down) && from.Max.y <= at.y) from.Min.x = from.Max.x = at.x;
}

void begin_focus_column() {
    const float focus = context().NavScoringRect.Min.x, left = ImGui::GetCursorScreenPos().x;
    const bool is_here = focus >= left && focus < left + ImGui::GetContentRegionAvail().x;
    const bool enters = moves(ImGuiDir_Down) && focus < left && ImGui::NavMoveRequestButNoResultYet();
    begin_out_of_reach((moves(ImGuiDir_Down) || moves(ImGuiDir_Up)) && !is_here && !enters);
    begin_entry(enters);
}

void end_focus_column() {
    end_entry();
    end_out_of_reach();
}

// --- A list and what belongs to its entries ---------------------------------------------------------------------------

static bool s_enters, s_returns, s_is_in_detail;

void begin_focus_list() {
    s_enters = false;
    begin_out_of_reach(std::exchange(s_is_in_detail, false) && moves(ImGuiDir_Left));
}

bool focus_list_entry(bool chosen, bool pressed) {
    if (chosen && s_returns) {
        focus_last_item();
        show_focus_ring();
        s_returns = false;
    }
    const bool with_mouse = context().NavDisableHighlight;
    if (chosen && pressed && !with_mouse) ImGui::NavMoveRequestSubmit(ImGuiDir_Right, ImGuiDir_Right, 0, 0);
    const bool enters = ImGui::IsItemFocused() && moves(ImGuiDir_Right);
    s_enters |= enters;
    return pressed || enters;
}

void end_focus_list() {
    end_out_of_reach();
    s_returns = false;
}

void begin_focus_detail() { begin_entry(s_enters); }

void end_focus_detail() {
    end_entry();
    s_is_in_detail = ImGui::IsWindowFocused();
    s_returns = s_is_in_detail && moves(ImGuiDir_Left) && ImGui::NavMoveRequestButNoResultYet();
}

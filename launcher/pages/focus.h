// Keyboard and gamepad focus. These functions decide which item a button press goes to, and where the arrows and the d-pad
// lead.
#pragma once

void focus_last_item();
void show_focus_ring(); // draws a ring around the focused item, until the mouse is used
// Shows the ring in a dialog that is just opening, even if the mouse opened it. One press then answers the dialog.
void ring_in_dialog();
bool focus_leads();       // returns whether keys or a gamepad were used last, not the mouse
bool focus_is_here();     // returns whether focus_leads(), and the last item has the focus
bool focus_goes_right();  // returns whether Right was pressed, and the last item has the focus
bool focus_goes_down();   // returns whether Down was pressed
bool focus_found_below(); // returns whether Down has found an item among those drawn so far
bool focus_goes_up();
bool focus_is_in_popup(); // returns whether a combo or menu is open, which Escape closes first

// If `unreachable` is set, keys and gamepads can't reach the items between these two calls.
void begin_out_of_reach(bool unreachable);
void end_out_of_reach();

// Call this before drawing the page. If Down is pressed above the page, the focus then moves to the page's leftmost item.
void focus_begins_page();

// Items between these two calls form a column. Up and Down stay in the focused column. Left and Right move to the other one,
// even if nothing is next to the focused item. With `in_turn`, Down also leads from the end of one column to the top of the
// next.
void begin_focus_column(bool in_turn = true);
void end_focus_column();
void end_focus_columns(); // call this after the last column

// A list, with the details of its chosen entry next to it. Right moves from an entry to the first item of the details, wherever
// that is. So does pressing the chosen entry again, unless `leads_on` is false. Left moves back to the entry.
void begin_focus_list();
// Call this after drawing an entry. Returns true if the caller should choose the entry.
bool focus_list_entry(bool chosen, bool pressed, bool leads_on = true);
void end_focus_list();
// Call this in the details' own window, above the item that Right should lead to.
void begin_focus_detail();
void end_focus_detail();

// Keyboard and gamepad focus: which item a button press goes to, and where the arrows and the d-pad lead.
#pragma once

void focus_last_item();
void show_focus_ring();   // around the focused item; hidden while the mouse is used
void ring_in_dialog();    // for a dialog that is just opening: one press answers it, even if it was opened with the mouse
bool focus_leads();       // keys or a gamepad were used last, not the mouse
bool focus_is_here();     // focus_leads(), and the last item has the focus
bool focus_goes_right();  // Right was pressed, and the last item has the focus
bool focus_goes_down();   // Down was pressed
bool focus_found_below(); // Down has found an item among those drawn so far
bool focus_goes_up();
bool focus_is_in_popup(); // in an open combo or menu: Escape closes that first

// If `unreachable`, keys and gamepads can't reach the items between these two calls.
void begin_out_of_reach(bool unreachable);
void end_out_of_reach();

// Call before drawing the page: pressing Down above it then moves to its leftmost item.
void focus_begins_page();

// Columns: Up and Down stay in the focused column. Left and Right move to the other one, even if nothing is next to the focused
// item. With `in_turn`, Down also leads from the end of one column to the top of the next.
void begin_focus_column(bool in_turn = true);
void end_focus_column();
void end_focus_columns(); // after the last column

// A list, with the details of its chosen entry next to it. Right moves from an entry to the first item of the details, wherever
// that is. So does pressing the chosen entry again, unless `leads_on` is false. Left moves back to the entry.
void begin_focus_list();
bool focus_list_entry(bool chosen, bool pressed, bool leads_on = true); // call after drawing an entry. True: choose it
void end_focus_list();
void begin_focus_detail(); // call in the details' own window, above the item that Right should lead to
void end_focus_detail();

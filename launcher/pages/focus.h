// Who has the focus: what a key or a gamepad's button is pressed for, and where arrows and d-pads lead from there.
#pragma once

void focus_last_item();
void show_focus_ring();   // around what has the focus: the mouse hides it
void ring_in_dialog();    // that opens just now: one press answers it, also for those who came with the mouse
bool focus_leads();       // keys or a gamepad were used last, not the mouse
bool focus_is_here();     // it leads, and is on the last item
bool focus_goes_right();  // from the last item
bool focus_goes_down();   // from whatever has it
bool focus_found_below(); // among what was drawn so far
bool focus_goes_up();
bool focus_is_in_list(); // of choices, or in a menu: Escape closes that first

// What stands between can't be reached, when that is so.
void begin_out_of_reach(bool is_so);
void end_out_of_reach();

// Down leads from what was drawn so far to the left end of what follows.
void focus_begins_page();

// Columns: Up and Down stay in the one that has the focus. Left and Right lead to the other one, also where nothing stands
// beside the focus. Columns in turn are read one after the other: Down leads from one's end to the beginning of the next.
void begin_focus_column(bool in_turn = true);
void end_focus_column();
void end_focus_columns(); // after the last

// A list, and beside it what belongs to its chosen entry. Right leads from an entry to the first thing there, wherever that
// stands; so does pressing the chosen one again, unless that does something else. Left leads back to it.
void begin_focus_list();
bool focus_list_entry(bool chosen, bool pressed, bool leads_on = true); // the last item. True: it is to be the chosen one
void end_focus_list();
void begin_focus_detail(); // in a window of its own, from where Right shall lead
void end_focus_detail();

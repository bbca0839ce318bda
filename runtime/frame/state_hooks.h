// What the player's side does when a state was saved, refused, or put into the machine.
#pragma once

void psx_frontend_on_savestate_notify(bool is_load, int slot, bool ok);
void psx_frontend_on_savestate_refused(bool is_load, int slot, const char* message);
void psx_frontend_on_savestate_loaded(); // before the guest goes on
void psx_frontend_on_rb_snap_loaded();   // the same for a step back in time

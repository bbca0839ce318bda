/* A vertical menu. Its labels only name directions, because gamepads and keyboards name their other buttons differently, and
 * players choose keys of their own. */
#ifndef TITLE_MENU_H
#define TITLE_MENU_H

#include "common/types.h"

/* Up and Down change the choice; returns the current one. BUTTONS_YES confirm it. */
int menu_steer(int chosen, int count);
void menu_draw(const char* const* choices, int count, int chosen, int middle, int top, u32 ticks);

#endif

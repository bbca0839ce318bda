/* Choices below each other. Only directions are named in them: gamepads and keyboards name their other buttons
 * differently, and players choose keys of their own. */
#ifndef TITLE_MENU_H
#define TITLE_MENU_H

#include "common/types.h"

/* Up and Down lead from one to the next; returns which is chosen now. BUTTONS_YES take it. */
int menu_steer(int chosen, int count);
void menu_draw(const char* const* choices, int count, int chosen, int middle, int top, u32 ticks);

#endif

/* A vertical menu. Its labels mention no buttons except the directions, because gamepads and keyboards name the others
 * differently, and players choose their own keys. */
#ifndef TITLE_MENU_H
#define TITLE_MENU_H

#include "common/types.h"

/* Moves the choice with Up and Down, and returns the new one. The caller checks for BUTTONS_YES, which confirm it. */
int menu_steer(int chosen, int count);
void menu_draw(const char* const* choices, int count, int chosen, int middle, int top, u32 ticks);

#endif

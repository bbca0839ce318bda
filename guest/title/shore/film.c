#include "guest/title/shore/shore.h"
void film_play(void) {}

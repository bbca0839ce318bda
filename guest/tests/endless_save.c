/* The same game, saving for ever. */
#define ENDLESS 1
#include "guest/tests/save.c"

/* The game in save.c, but it never stops saving. */
#define ENDLESS 1
#include "guest/tests/save.c"

#include "guest/lib/kernel.h"

int main(void) {
    printf("hello, world\n");
    return 42;
}

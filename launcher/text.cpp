#include "launcher/text.h"

void copy_text(char* field, size_t size, const char* text) {
    if (!text) text = "";
    size_t length = strnlen(text, size);
    if (length == size) {
        length = size - 1;
        while (length && (text[length] & 0xC0) == 0x80) length--;
    }
    memmove(field, text, length);
    field[length] = 0;
}

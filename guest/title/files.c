#include "guest/title/files.h"

#include "guest/lib/kernel.h"

enum { SECTOR = 0x800 };

u32 g_workshop[WORKSHOP_SIZE / 4];

int file_load(const char* name, void* to, int room) {
    char path[32] = "cdrom:\\";
    strcat(path, name);
    strcat(path, ";1");
    DirectoryEntry entry;
    int file = -1, size = 0;
    if (firstfile(path, &entry)) {
        size = (int)entry.size;
        file = open(path, 1);
    }
    int whole = (size + SECTOR - 1) & -SECTOR;
    if (file >= 0 && whole <= room && read(file, to, whole) == whole) {
        close(file);
        return size;
    }
    printf("cannot read %s\n", path);
    exit(1);
}

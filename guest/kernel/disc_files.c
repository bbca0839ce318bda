/* Files on the disc: device "cdrom", an ISO 9660 volume whose files are contiguous. */
#include "guest/kernel/disc.h"

enum { VOLUME_SECTOR = 16, ROOT_RECORD = 156, LONGEST_NAME = 31 };

typedef struct Place {
    u32 sector, size;
    int is_directory;
} Place;

static Place s_root, s_current;
static u32 s_buffered; /* sector that the buffer holds, or 0 */
static u8 s_buffer[DISC_SECTOR];

static int check_disc(void);
static int is_disc_of(const Place* root) { return s_root.sector == root->sector && s_root.size == root->size; }

/* Reads sectors. If the disc was taken out in the meantime, waits a few seconds for it to come back, and tries again. */
static int read_sectors(u32 sector, u32 count, void* to) {
    Place root = s_root;
    u32 status;
    if (disc_read(sector, count, to)) return 1;
    disc_last_error(&status, 0);
    if (!root.sector || !(status & DISC_STATUS_LID_OPEN)) return 0;
    return check_disc() && is_disc_of(&root) && disc_read(sector, count, to);
}

static const u8* directory_sector(u32 sector) {
    if (s_buffered != sector) {
        s_buffered = 0;
        if (!read_sectors(sector, 1, s_buffer)) return 0;
        s_buffered = sector;
    }
    return s_buffer;
}

static u32 read_word(const u8* at) { return at[0] | at[1] << 8 | at[2] << 16 | (u32)at[3] << 24; }

static Place place_of(const u8* record) { return (Place){read_word(record + 2), read_word(record + 10), record[25] >> 1 & 1}; }

static int read_volume(void) {
    s_buffered = 0;
    s_root = s_current = (Place){0};
    const u8* volume = directory_sector(VOLUME_SECTOR);
    if (!volume || compare_bytes(volume + 1, (const u8*)"CD001", 5) != 0) return 0;
    s_root = s_current = place_of(volume + ROOT_RECORD);
    return 1;
}

int disc_start(void) {
    s_root = (Place){0};
    int found = disc_reset() && read_volume();
    disc_settle();
    return found;
}

/* Returns the directory's record at the offset. If there is none, moves the offset to the next sector and looks there. Returns
 * 0 at the end of the directory. */
static const u8* record_at(const Place* directory, u32* offset) {
    while (*offset < directory->size) {
        u32 within = *offset % DISC_SECTOR;
        const u8* sector = directory_sector(directory->sector + *offset / DISC_SECTOR);
        if (!sector) return 0;
        const u8* record = sector + within;
        u32 length = record[0];
        if (length >= 34 && within + length <= DISC_SECTOR && record[32] && 33u + record[32] <= length) return record;
        *offset += DISC_SECTOR - within;
    }
    return 0;
}

/* Copies the record's name in upper case. Its version (";1") is only copied if `with_version` is set. */
static void name_of(const u8* record, char* name, int with_version) {
    int length = record[32] < LONGEST_NAME ? record[32] : LONGEST_NAME;
    for (int i = 0; i < length && (with_version || record[33 + i] != ';'); i++) *name++ = to_upper(record[33 + i]);
    *name = 0;
}

/* Returns the next entry that matches the pattern, or 0. Starts at the offset, and moves it past the entry. */
static const u8* next_match(const Place* directory, const char* pattern, u32* offset, char* name) {
    const u8* record;
    int with_version = text_find(pattern, ';') != 0;
    while ((record = record_at(directory, offset))) {
        *offset += record[0];
        if (record[32] == 1 && record[33] < 2) continue; /* the directory itself and its parent */
        name_of(record, name, with_version);
        if (name_matches(pattern, name)) return record;
    }
    return 0;
}

static const char* next_part(const char* path, char* part) {
    int length = 0;
    for (; *path && *path != '\\' && *path != '/'; path++)
        if (length < LONGEST_NAME) part[length++] = to_upper(*path);
    part[length] = 0;
    return *path ? path + 1 : path;
}

/* Reads the volume again if the disc was changed. Waits a few seconds for the lid to close, but only once: after that, calls
 * fail at once until there is a disc. */
static int check_disc(void) {
    enum { LID_PATIENCE = 3000 * MILLISECOND };
    Place root = s_root, current = s_current;
    Patience patience = {root.sector ? LID_PATIENCE : 0};
    int status = disc_status_wait();
    if (root.sector && status >= 0 && !(status & DISC_STATUS_LID_OPEN)) return 1;
    while (status >= 0 && status & DISC_STATUS_LID_OPEN && patience_left(&patience)) status = disc_status_wait();
    if (status < 0 || !disc_start()) return 0;
    if (is_disc_of(&root)) s_current = current;
    return 1;
}

/* Finds the directory that the path leads to, and copies the last part of the path to `last`. */
static int find_directory(const char* path, Place* directory, char* last) {
    if (!check_disc()) return 0;
    *directory = s_current;
    if (*path == '\\' || *path == '/') path++, *directory = s_root;
    for (;;) {
        char name[LONGEST_NAME + 1];
        u32 offset = 0;
        path = next_part(path, last);
        if (!*path) return 1;
        const u8* record = next_match(directory, last, &offset, name);
        if (!record) return 0;
        *directory = place_of(record);
        if (!directory->is_directory) return 0;
    }
}

static int find(const char* path, Place* place) {
    char last[LONGEST_NAME + 1], name[LONGEST_NAME + 1];
    Place directory;
    u32 offset = 0;
    if (!find_directory(path, &directory, last)) return 0;
    if (!*last) {
        *place = directory;
        return 1;
    }
    const u8* record = next_match(&directory, last, &offset, name);
    if (!record) return 0;
    *place = place_of(record);
    return 1;
}

/* Returns the first sector of a file, or -1 if there is none. The name may begin with the device. */
int disc_find(const char* name) {
    const char* colon = text_find(name, ':');
    Place place;
    int found = find(colon ? colon + 1 : name, &place);
    disc_settle();
    return found ? (int)place.sector : -1;
}

int disc_read_wait(u32 count, u32 sector, void* to) {
    int read = disc_read(sector, count, to);
    disc_settle();
    return read ? (int)count : -1;
}

/* ---- The device ---- */

int disc_file_open(File* file, const char* path, u32 mode) {
    Place place;
    (void)mode;
    if (!find(path, &place) || place.is_directory) {
        disc_settle();
        return file_fail(file, ERROR_NOT_FOUND);
    }
    file->sector = place.sector;
    file->size = place.size;
    file->port = s_root.sector + s_root.size; /* a number that usually differs between discs */
    return 0;
}

int disc_file_close(File* file) {
    (void)file;
    disc_settle();
    return 0;
}

int disc_file_read(File* file, void* to, int length) {
    if (length <= 0 || length % DISC_SECTOR || file->position % DISC_SECTOR || (u32)to & 3)
        return file_fail(file, ERROR_ARGUMENT);
    if (file->position >= file->size) return file_fail(file, ERROR_ARGUMENT);
    u32 left = (file->size - file->position + DISC_SECTOR - 1) / DISC_SECTOR;
    u32 sectors = (u32)length / DISC_SECTOR;
    if (sectors > left) sectors = left;
    if (!read_sectors(file->sector + file->position / DISC_SECTOR, sectors, to)) return file_fail(file, ERROR_IO);
    file->position += sectors * DISC_SECTOR;
    return sectors * DISC_SECTOR;
}

int disc_change_directory(File* file, const char* path) {
    Place before = s_current, root = s_root, place;
    /* Reads the volume again, because the disc may have been exchanged. */
    int found = read_volume() && find(path, &place) && place.is_directory;
    disc_settle();
    if (found)
        s_current = place;
    else if (is_disc_of(&root))
        s_current = before;
    return found ? 1 : (file_fail(file, ERROR_NOT_FOUND), 0);
}

static Place s_searched;
static char s_pattern[LONGEST_NAME + 1];

DirectoryEntry* disc_file_next(File* file, DirectoryEntry* entry) {
    char name[LONGEST_NAME + 1];
    const u8* record = next_match(&s_searched, s_pattern, &file->position, name);
    if (!record) {
        disc_settle();
        return file_fail(file, ERROR_NOT_FOUND), (DirectoryEntry*)0;
    }
    Place place = place_of(record);
    name_of(record, name, 1);
    text_copy_within(entry->name, name, sizeof entry->name);
    entry->attribute = 0;
    entry->size = place.size;
    entry->sector = place.sector;
    disc_settle();
    return entry;
}

DirectoryEntry* disc_file_first(File* file, const char* path, DirectoryEntry* entry) {
    file->position = 0;
    if (!find_directory(path, &s_searched, s_pattern)) return file_fail(file, ERROR_NOT_FOUND), (DirectoryEntry*)0;
    if (!*s_pattern) text_copy(s_pattern, "*");
    return disc_file_next(file, entry);
}

static int nothing(void) { return 0; }

int disc_add_device(void) {
    Device disc = {.name = "cdrom",
                   .flags = DEVICE_BLOCK | DEVICE_FILES,
                   .sector_size = DISC_SECTOR,
                   .long_name = "CD-ROM",
                   .init = nothing,
                   .open = disc_file_open,
                   .close = disc_file_close,
                   .read = disc_file_read,
                   .first_file = disc_file_first,
                   .next_file = disc_file_next,
                   .cd = disc_change_directory,
                   .remove = nothing};
    return device_add(&disc);
}

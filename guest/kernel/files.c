/* File handles and the devices behind them. */
#include "guest/kernel/kernel.h"

u32 last_error;

int file_fail(File* file, u32 error) {
    if (file) file->error = error;
    last_error = error;
    return -1;
}

int last_error_get(void) { return last_error; }

/* ---- Devices ---- */

int device_add(const Device* device) {
    for (int i = 0; i < DEVICE_COUNT; i++) {
        Device* slot = &tables.devices[i];
        if (slot->name) continue;
        *slot = *device;
        if (slot->init) slot->init();
        return 1;
    }
    return 0;
}

int device_delete(const char* name) {
    for (int i = 0; i < DEVICE_COUNT; i++) {
        Device* slot = &tables.devices[i];
        if (!slot->name || text_compare(slot->name, name) != 0) continue;
        if (slot->remove) slot->remove();
        slot->name = 0;
        return 1;
    }
    return 0;
}

void devices_list(void) {
    for (int i = 0; i < DEVICE_COUNT; i++)
        if (tables.devices[i].name) print("%s:\t%s\n", tables.devices[i].name, tables.devices[i].long_name);
}

static int hex_digit(char c) {
    if (c >= '0' && c <= '9') return c - '0';
    c = to_upper(c);
    return c >= 'A' && c <= 'F' ? c - 'A' + 10 : -1;
}

/* Checks whether `name` begins with the device's name, a hexadecimal port and a colon. Returns the length of the
 * device's name, or 0 if it doesn't. */
static int device_prefix(const Device* device, const char* name, u32* port, const char** path) {
    int length = 0;
    while (device->name[length] && device->name[length] == name[length]) length++;
    if (device->name[length]) return 0;
    const char* at = name + length;
    for (*port = 0; hex_digit(*at) >= 0; at++) *port = *port * 16 + hex_digit(*at);
    if (*at != ':') return 0;
    *path = at + 1;
    return length;
}

/* Finds the device that a name begins with, and fills in the file record. Returns 0 if there is no such device. */
static int find_device(File* file, const char* name, const char** path) {
    int longest = 0;
    for (int i = 0; i < DEVICE_COUNT; i++) {
        u32 port;
        const char* rest;
        Device* device = &tables.devices[i];
        int length = device->name && name ? device_prefix(device, name, &port, &rest) : 0;
        if (length <= longest) continue;
        longest = length;
        file->port = port;
        file->flags = device->flags;
        file->device = device;
        *path = rest;
    }
    return longest;
}

/* ---- Handles ---- */

static File* file_of(int handle) {
    if (handle >= 0 && handle < FILE_COUNT && tables.files[handle].mode) return &tables.files[handle];
    file_fail(0, ERROR_HANDLE);
    return 0;
}

int file_open(const char* name, u32 mode) {
    int handle = 0;
    while (handle < FILE_COUNT && tables.files[handle].mode) handle++;
    if (handle == FILE_COUNT) return file_fail(0, ERROR_NO_HANDLE);
    if (!mode) return file_fail(0, ERROR_ARGUMENT);

    File* file = &tables.files[handle];
    const char* path;
    fill_bytes(file, 0, sizeof *file);
    file->index = handle;
    if (!find_device(file, name, &path)) return file_fail(file, ERROR_NO_DEVICE);
    file->mode = mode;
    if (!file->device->open || file->device->open(file, path, mode) != 0) {
        file->mode = 0;
        if (file->error) last_error = file->error;
        return -1;
    }
    return handle;
}

int file_seek(int handle, int offset, int from) {
    File* file = file_of(handle);
    if (!file) return -1;
    if (from == 0)
        file->position = offset;
    else if (from == 1)
        file->position += offset;
    else
        return file_fail(file, ERROR_ARGUMENT);
    return file->position;
}

static int transfer(int handle, void* memory, int length, int command) {
    File* file = file_of(handle);
    if (!file) return -1;
    Device* device = file->device;
    if (device->flags & DEVICE_FILES) {
        if (command == 1) return device->read ? device->read(file, memory, length) : file_fail(file, ERROR_ARGUMENT);
        return device->write ? device->write(file, memory, length) : file_fail(file, ERROR_ARGUMENT);
    }
    if (!device->in_out) return file_fail(file, ERROR_ARGUMENT);
    file->address = memory;
    file->length = length;
    return device->in_out(file, command);
}

int file_read(int handle, void* to, int length) { return transfer(handle, to, length, 1); }
int file_write(int handle, const void* from, int length) { return transfer(handle, (void*)from, length, 2); }

int file_close(int handle) {
    File* file = file_of(handle);
    if (!file) return -1;
    if (file->device->close) file->device->close(file);
    file->mode = 0;
    return handle;
}

int file_control(int handle, int command, int argument) {
    File* file = file_of(handle);
    if (!file) return -1;
    return file->device->ioctl ? file->device->ioctl(file, command, argument) : file_fail(file, ERROR_ARGUMENT);
}

int file_is_console(int handle) {
    File* file = file_of(handle);
    return file && (file->flags & DEVICE_CONSOLE) != 0;
}

int file_get_character(int handle) {
    i8 c;
    return file_read(handle, &c, 1) == 1 ? c : -1;
}

int file_put_character(int c, int handle) {
    char byte = c;
    return file_write(handle, &byte, 1);
}

int file_error(int handle) { return handle >= 0 && handle < FILE_COUNT ? (int)tables.files[handle].error : -1; }

/* ---- Directories ---- */

/* Calls on names need a file record only until they return. A search keeps its own record for nextfile. */
#define CALL_DEVICE(name, function, failure, ...)                                                                              \
    File file = {0};                                                                                                           \
    const char* path;                                                                                                          \
    if (!find_device(&file, name, &path)) return file_fail(0, ERROR_NO_DEVICE), failure;                                       \
    if (!file.device->function) return file_fail(0, ERROR_ARGUMENT), failure;                                                  \
    return file.device->function(__VA_ARGS__)

int directory_change(const char* name) { CALL_DEVICE(name, cd, 0, &file, path); }
int device_format(const char* name) { CALL_DEVICE(name, format, 0, &file); }
int file_erase(const char* name) { CALL_DEVICE(name, erase, 0, &file, path); }
int file_undelete(const char* name) { CALL_DEVICE(name, undelete, 0, &file, path); }
int device_test(const char* name) { CALL_DEVICE(name, test, 0, &file, path); }

int file_rename(const char* name, const char* new_name) {
    File old = {0}, renamed = {0};
    const char *path, *new_path;
    if (!find_device(&old, name, &path) || !find_device(&renamed, new_name, &new_path)) return file_fail(0, ERROR_NO_DEVICE), 0;
    if (old.device != renamed.device || old.port != renamed.port) return file_fail(0, ERROR_OTHER_DEVICE), 0;
    return old.device->rename ? old.device->rename(&old, path, &renamed, new_path) : 0;
}

static File s_search;

DirectoryEntry* file_first(const char* pattern, DirectoryEntry* entry) {
    const char* path;
    fill_bytes(&s_search, 0, sizeof s_search);
    if (!find_device(&s_search, pattern, &path)) return file_fail(0, ERROR_NO_DEVICE), (DirectoryEntry*)0;
    return s_search.device->first_file ? s_search.device->first_file(&s_search, path, entry) : 0;
}

DirectoryEntry* file_next(DirectoryEntry* entry) {
    if (!s_search.device || !s_search.device->next_file) return 0;
    return s_search.device->next_file(&s_search, entry);
}

int name_matches(const char* pattern, const char* name) {
    for (; *pattern; pattern++, name++) {
        if (*pattern == '*') return 1;
        if (!*name || (*pattern != '?' && *pattern != *name)) return 0;
    }
    return !*name;
}

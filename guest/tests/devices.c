/* Tests the file layer with a device and a console of the program's own, and the kernel tables that SetConf replaces. */
#include "guest/lib/kernel.h"

typedef struct File {
    u32 mode, port;
    u8* address;
    u32 length, position, flags, error;
    void* device;
    u32 size, sector, index;
} File;

typedef struct Device {
    const char* name;
    u32 flags, sector_size;
    const char* long_name;
    void* functions[16];
} Device;
enum { INIT, OPEN, IN_OUT, CLOSE, IOCTL, READ, WRITE, REMOVE = 14 };
int AddDrv(const Device* device);
int DelDrv(const char* name);

/* ---- A device with one file that counts ---- */

static int s_inits, s_removes;
static int init(void) { return s_inits++; }
static int removed(void) { return s_removes++; }
static int open_file(File* file, const char* path, u32 mode) {
    printf("open '%s' mode %x port %x\n", path, mode, file->port);
    return strcmp(path, "DIR\\COUNT") ? -1 : 0;
}
static int read_file(File* file, u8* to, int length) {
    for (int i = 0; i < length; i++) to[i] = file->position++;
    return length;
}
static int close_file(File* file) { return file->index; }

static void check_device(void) {
    Device device = {.name = "cow", .flags = 0x14, .sector_size = 1, .long_name = "COUNTER"};
    u8 bytes[4];
    device.functions[INIT] = init;
    device.functions[OPEN] = open_file;
    device.functions[CLOSE] = close_file;
    device.functions[READ] = read_file;
    device.functions[REMOVE] = removed;
    printf("added %d\n", AddDrv(&device));
    int file = open("cow1f:DIR\\COUNT", 1);
    printf("handle %d, at %d\n", file, lseek(file, 250, 0));
    int got = read(file, bytes, 4), wrote = write(file, bytes, 4);
    printf("read %d: %d %d, write %d, error %x\n", got, bytes[0], bytes[3], wrote, errno());
    printf("at %d, closed %d, again %d, error %x\n", lseek(file, 2, 1), close(file), close(file), errno());
    printf("missing %d, no device %d, error %x\n", open("cow:NONE", 1), open("pig:FILE", 1), errno());
    printf("deleted %d, ", DelDrv("cow"));
    printf("then %d, inits %d, removes %d\n", open("cow:DIR\\COUNT", 1), s_inits, s_removes);
}

/* ---- A console that collects its text ---- */

static char s_text[80];
static u32 s_length;
static int take_text(File* file, int command) {
    if (command != 2) return 0;
    for (u32 i = 0; i < file->length && s_length < sizeof s_text - 1; i++) s_text[s_length++] = file->address[i];
    return file->length;
}
static int succeed(void) { return 0; }

static void check_console(void) {
    Device console = {.name = "tty", .flags = 3, .sector_size = 1, .long_name = "OWN CONSOLE"};
    console.functions[INIT] = console.functions[OPEN] = console.functions[CLOSE] = succeed;
    console.functions[IN_OUT] = take_text;
    close(0);
    close(1);
    DelDrv("tty");
    AddDrv(&console);
    int in = open("tty:", 1), out = open("tty:", 2);
    printf("a\tb\n");
    u32 length = s_length;
    printf("handles %d %d, %u characters:", in, out, length);
    for (u32 i = 0; i < length; i++) printf(" %x", s_text[i]);
    printf("\n");
}

static void check_configuration(void) {
    u32 events, threads, stack;
    SetConf(20, 6, 0x801FF000);
    GetConf(&events, &threads, &stack);
    printf("events %u, threads %u, stack %x\n", events, threads, stack);
    int opened = 0;
    while (OpenEvent(0xF3000000, 1, EVENT_MARKS, 0) != -1) opened++;
    printf("room for %d\n", opened);
}

int main(void) {
    check_configuration();
    check_device();
    check_console();
    return 0;
}

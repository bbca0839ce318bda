/* Files on memory cards: device "bu".
 *
 * A card has 16 blocks of 64 sectors. Block 0 holds the directory, with one sector for each of the 15 other blocks. A file is a
 * chain of blocks. Any access to more than one sector is a job, which the card interrupt continues sector by sector. Calls that
 * wait for the card wait for the end of their job.
 *
 * The directory is kept in memory. A newly inserted card reports at every access that it is new, until something is written to
 * it. The kernel then reads the new card's directory and restarts the call. */
#include "guest/kernel/cards.h"

enum { BLOCKS = 15, BLOCK_BYTES = 0x2000, BLOCK_SECTORS = 64, NAME_SIZE = 21, NO_BLOCK = -1 };
enum {
    FREE = 0xA0,
    FIRST = 0x51,
    MIDDLE = 0x52,
    LAST = 0x53,
    DELETED = 0x50 /* added to the state of a used block */
};
/* The value of Job.step for a write that makes the card forget that it is new. */
enum { FORGET_NEW = BLOCKS + 1 };
enum { BROKEN_LIST = 16, BROKEN_LIST_END = 36, SPARE = 63 };
enum { MODE_CREATE = 1 << 9, MODE_BACKGROUND = 1 << 15 };

typedef struct Block {
    u8 state;
    i8 next;  /* number of the file's next block, counted from 0 */
    u32 size; /* size of the whole file, only in its first block */
    char name[NAME_SIZE];
} Block;

typedef enum JobKind { IDLE, LOOK, LOAD_DIRECTORY, FORMAT, WRITE_ENTRY, READ_FILE, WRITE_FILE } JobKind;

typedef struct Job {
    volatile JobKind kind;
    u32 port;
    /* Depends on the kind of job: the sector of the directory, the entry, or the number of
     * sectors that are left to transfer. */
    int step;
    File* file;
    u8* buffer; /* the caller's buffer */
    int background;
    int accepts_new; /* set if the job continues on a newly inserted card */
    volatile u32 result;
} Job;

typedef struct Card {
    int known;  /* set if `blocks` holds the card's directory */
    int usable; /* set if the directory could be read */
    /* Number of directories that were read so far. Open files remember it, to notice a new directory. */
    int directories;
    /* Set if the last job ended because the card was exchanged. */
    volatile int exchanged;
    Block blocks[BLOCKS];
    Job job;
    u8 sector[CARD_SECTOR_BYTES];
} Card;

static Card s_cards[2];
static int s_formats_by_itself;
static int s_finds_deleted;

static Card* card_of(u32 port) { return &s_cards[port >> 4 & 1]; }
void card_directory_forget(u32 port) { card_of(port)->known = 0; }

static struct {
    int directory;
    char name[NAME_SIZE];
} s_opened[FILE_COUNT];

/* ---- Sectors of the directory ---- */

static void seal(u8* sector) {
    u8 sum = 0;
    for (int i = 0; i < CARD_SECTOR_BYTES - 1; i++) sum ^= sector[i];
    sector[CARD_SECTOR_BYTES - 1] = sum;
}

static void entry_to_sector(const Block* block, u8* sector) {
    fill_bytes(sector, 0, CARD_SECTOR_BYTES);
    sector[0] = block->state;
    for (int i = 0; i < 4; i++) sector[4 + i] = block->size >> i * 8;
    sector[8] = sector[9] = 0xFF;
    if (block->next != NO_BLOCK) sector[8] = block->next, sector[9] = 0;
    copy_bytes(sector + 10, block->name, NAME_SIZE);
    seal(sector);
}

static void sector_to_entry(const u8* sector, Block* block) {
    block->state = sector[0];
    block->size = sector[4] | sector[5] << 8 | sector[6] << 16 | (u32)sector[7] << 24;
    block->next = sector[9] || sector[8] >= BLOCKS ? NO_BLOCK : sector[8];
    copy_bytes(block->name, sector + 10, NAME_SIZE);
    block->name[NAME_SIZE - 1] = 0;
}

static void format_sector(int number, u8* sector) {
    static const Block free_block = {.state = FREE, .next = NO_BLOCK};
    fill_bytes(sector, 0, CARD_SECTOR_BYTES);
    if (number == 0 || number == SPARE) {
        sector[0] = 'M', sector[1] = 'C';
        seal(sector);
    } else if (number < BROKEN_LIST) {
        entry_to_sector(&free_block, sector);
    } else {
        fill_bytes(sector, 0xFF, 4);
        sector[8] = sector[9] = 0xFF;
    }
}

/* ---- Jobs ---- */

static void job_step_done(u32 spec, u32 port);

static void job_end(Job* job, u32 result) {
    job->kind = IDLE;
    job->result = result;
    if (!job->background) return;
    if (job->file) deliver_event(job->file->index, SPEC_DONE);
    deliver_event(CLASS_CARD_FILE, result);
}

/* Returns the card's sector for the file's position, or -1 past the end of the file. */
static int sector_at(const Card* card, const File* file) {
    int block = file->sector;
    u32 position = file->position;
    if (position >= file->size) return -1;
    for (; position >= BLOCK_BYTES && block != NO_BLOCK; position -= BLOCK_BYTES) block = card->blocks[block].next;
    return block == NO_BLOCK ? -1 : (block + 1) * BLOCK_SECTORS + (int)position / CARD_SECTOR_BYTES;
}

/* Submits the job's next sector to the port. Returns 0 if the port doesn't take it. */
static int job_go_on(Card* card) {
    Job* job = &card->job;
    CardRequest request = {.command = 'W',
                           .port = job->port,
                           .sector = job->step,
                           .buffer = card->sector,
                           .accept_new = job->accepts_new,
                           .done = job_step_done};
    switch (job->kind) {
    case LOOK: request.command = 'S'; break;
    case LOAD_DIRECTORY:
        request.command = 'R';
        if (job->step != FORGET_NEW) break;
        request.command = 'W'; /* any write will do, so write the sector's usual content */
        request.sector = SPARE;
        format_sector(SPARE, card->sector);
        break;
    case FORMAT: format_sector(job->step, card->sector); break;
    case WRITE_ENTRY:
        entry_to_sector(&card->blocks[job->step], card->sector);
        request.sector++;
        break;
    case READ_FILE: request.command = 'R'; /* fall through */
    case WRITE_FILE:
        request.sector = sector_at(card, job->file);
        request.buffer = job->buffer;
        break;
    case IDLE: return 1;
    }
    return card_request(&request);
}

static void job_advance(Card* card) {
    Job* job = &card->job;
    switch (job->kind) {
    case LOAD_DIRECTORY:
        /* If the card reports itself as new after this write, it was exchanged. */
        if (job->step == FORGET_NEW) {
            job->accepts_new = job->step = 0;
            return;
        }
        if (job->step)
            sector_to_entry(card->sector, &card->blocks[job->step - 1]);
        else if (card->sector[0] != 'M' || card->sector[1] != 'C') {
            if (!s_formats_by_itself) return job_end(job, SPEC_NEW);
            job->kind = FORMAT;
            return;
        } else if (job->accepts_new) {
            job->step = FORGET_NEW;
            return;
        }
        if (job->step++ < BLOCKS) return;
        card->known = 1;
        card->directories++;
        break;
    case FORMAT:
        job->step = job->step == BROKEN_LIST_END - 1 ? SPARE : job->step + 1;
        if (job->step <= SPARE) return;
        for (int i = 0; i < BLOCKS; i++) card->blocks[i] = (Block){.state = FREE, .next = NO_BLOCK};
        card->known = 1;
        card->directories++;
        break;
    case READ_FILE:
    case WRITE_FILE:
        job->file->position += CARD_SECTOR_BYTES;
        job->buffer += CARD_SECTOR_BYTES;
        if (--job->step) return;
        break;
    default: break;
    }
    job_end(job, SPEC_DONE);
}

static void job_step_done(u32 spec, u32 port) {
    Card* card = card_of(port);
    Job* job = &card->job;
    int loads = job->kind == LOAD_DIRECTORY;
    if (loads && spec == SPEC_NEW) {
        job->accepts_new = 1;
        job->step = 0;
    } else if (spec == SPEC_DONE || (loads && job->step == FORGET_NEW)) { /* if only the write failed, the card can be read */
        job_advance(card);
    } else {
        card->known = 0;
        card->exchanged = spec == SPEC_NEW;
        return job_end(job, spec);
    }
    if (!job_go_on(card)) job_end(&card->job, SPEC_ERROR);
}

static int job_start(Card* card, Job job) {
    if (card->job.kind != IDLE) return 0;
    card->job = job;
    if (job_go_on(card)) return 1;
    card->job.kind = IDLE;
    return 0;
}

static int job_run(Card* card, Job job) {
    if (!job_start(card, job)) return 0;
    while (card->job.kind != IDLE) {
    }
    return card->job.result == SPEC_DONE;
}

/* ---- Calls on cards ---- */

int card_load(u32 port) { return job_start(card_of(port), (Job){.kind = LOAD_DIRECTORY, .port = port, .background = 1}); }

int card_format_automatically(int flag) {
    int old = s_formats_by_itself;
    s_formats_by_itself = flag;
    return old;
}

void card_find_mode_set(int deleted) { s_finds_deleted = deleted; }
int card_find_mode_get(void) { return s_finds_deleted; }

int card_files_start(void) {
    fill_bytes(s_cards, 0, sizeof s_cards);
    return 1;
}

int card_format(File* file) {
    return job_run(card_of(file->port), (Job){.kind = FORMAT, .port = file->port, .accepts_new = 1})
               ? 1
               : (file_fail(file, ERROR_IO), 0);
}

/* Returns whether the card was exchanged. If that happens in the middle of a sector, it looks like an
 * error, so the card is asked again. */
static int look_again(Card* card, u32 port) {
    if (card->job.result == SPEC_ERROR) job_run(card, (Job){.kind = LOOK, .port = port});
    return card->exchanged;
}

/* Returns the file's card, and reads its directory if necessary. Returns 0 if that fails. */
static Card* known_card(File* file) {
    Card* card = card_of(file->port);
    if ((file->port & ~0x13u) != 0) return file_fail(file, ERROR_PORT), (Card*)0;
    while (card->job.kind != IDLE) {
    }
    int tries = 4; /* in case the card is exchanged again and again */
    do {
        card->exchanged = 0;
        card->usable = card->known || job_run(card, (Job){.kind = LOAD_DIRECTORY, .port = file->port});
    } while (!card->usable && --tries && look_again(card, file->port));
    card->exchanged = 0;
    return card->usable ? card : (file_fail(file, ERROR_IO), (Card*)0);
}

/* Like known_card, but also checks that the card is still the same one. Calls on names need this, because they
 * only use the directory in memory. */
static Card* open_card(File* file) {
    int directories = card_of(file->port)->directories;
    Card* card = known_card(file);
    if (!card || card->directories != directories) return card;
    job_run(card, (Job){.kind = LOOK, .port = file->port});
    return known_card(file);
}

/* Returns whether a call has to restart because it failed on an exchanged card. */
static int starts_anew(File* file) {
    Card* card = card_of(file->port);
    if (!card->usable || file->error != ERROR_IO || !look_again(card, file->port)) return 0;
    card->exchanged = 0;
    file->error = 0;
    return 1;
}

/* Returns the first block of the first file that matches the pattern, starting at block `from`, or NO_BLOCK. */
static int find_file(const Card* card, const char* pattern, int from, u8 state) {
    for (; from < BLOCKS; from++)
        if (card->blocks[from].state == state && name_matches(pattern, card->blocks[from].name)) return from;
    return NO_BLOCK;
}

static int write_entry(Card* card, u32 port, int block) {
    return job_run(card, (Job){.kind = WRITE_ENTRY, .port = port, .step = block});
}

/* ---- Files ---- */

static int create_file(Card* card, File* file, const char* name, int count) {
    int chain[BLOCKS], found = 0;
    if (count < 1) count = 1;
    for (int i = 0; i < BLOCKS && found < count; i++)
        if ((card->blocks[i].state & 0xF0) == FREE) chain[found++] = i;
    if (found < count) return file_fail(file, ERROR_CARD_FULL);

    /* Starts with the last block, so that the file is complete once its first entry exists. */
    for (int i = count - 1; i >= 0; i--) {
        Block* block = &card->blocks[chain[i]];
        *block = (Block){.state = i == 0           ? FIRST
                                  : i == count - 1 ? LAST
                                                   : MIDDLE,
                         .next = i == count - 1 ? NO_BLOCK : chain[i + 1]};
        if (i == 0) {
            block->size = count * BLOCK_BYTES;
            text_copy_within(block->name, name, NAME_SIZE - 1);
        }
        if (!write_entry(card, file->port, chain[i])) return file_fail(file, ERROR_IO);
    }
    return chain[0];
}

static int open_file(File* file, const char* name, u32 mode) {
    Card* card = open_card(file);
    if (!card) return -1;
    int block = find_file(card, name, 0, FIRST);
    if (mode & MODE_CREATE) {
        if (block != NO_BLOCK) return file_fail(file, ERROR_EXISTS);
        block = create_file(card, file, name, mode >> 16);
        if (block < 0) return -1;
    }
    if (block == NO_BLOCK) return file_fail(file, ERROR_NOT_FOUND);
    file->sector = block;
    file->size = card->blocks[block].size;
    s_opened[file->index].directory = card->directories;
    copy_bytes(s_opened[file->index].name, card->blocks[block].name, NAME_SIZE);
    return 0;
}

int card_file_open(File* file, const char* name, u32 mode) {
    int result;
    do result = open_file(file, name, mode);
    while (result != 0 && starts_anew(file));
    return result;
}

/* Finds an open file again if another card was inserted, because the file may be in another place there.
 * Returns 0 if the file is missing. */
static int find_again(Card* card, File* file) {
    if (s_opened[file->index].directory == card->directories) return 1;
    int block = find_file(card, s_opened[file->index].name, 0, FIRST);
    if (block == NO_BLOCK) return 0;
    s_opened[file->index].directory = card->directories;
    file->sector = block;
    file->size = card->blocks[block].size;
    return 1;
}

static int transfer_once(File* file, void* buffer, int length, JobKind kind) {
    Card* card = known_card(file);
    if (!card) return -1;
    if (!find_again(card, file)) return file_fail(file, ERROR_NOT_FOUND);
    if (length <= 0 || length % CARD_SECTOR_BYTES || file->position % CARD_SECTOR_BYTES) return file_fail(file, ERROR_ARGUMENT);
    if (file->position >= file->size || (u32)length > file->size - file->position) return file_fail(file, ERROR_ARGUMENT);
    Job job = {.kind = kind, .port = file->port, .step = length / CARD_SECTOR_BYTES, .file = file, .buffer = buffer};
    if (file->mode & MODE_BACKGROUND) {
        job.background = 1;
        return job_start(card, job) ? 0 : file_fail(file, ERROR_IO);
    }
    return job_run(card, job) ? length : file_fail(file, ERROR_IO);
}

static int transfer(File* file, void* buffer, int length, JobKind kind) {
    u32 start = file->position;
    int result;
    while ((result = transfer_once(file, buffer, length, kind)) < 0 && starts_anew(file)) file->position = start;
    return result;
}

int card_file_read(File* file, void* to, int length) { return transfer(file, to, length, READ_FILE); }
int card_file_write(File* file, const void* from, int length) { return transfer(file, (void*)from, length, WRITE_FILE); }
int card_file_close(File* file) {
    (void)file;
    return 0;
}

/* ---- Directory ---- */

static char s_pattern[NAME_SIZE];

DirectoryEntry* card_file_next(File* file, DirectoryEntry* entry) {
    Card* card = known_card(file);
    if (!card) return 0;
    int found = find_file(card, s_pattern, file->position, s_finds_deleted ? FIRST + DELETED : FIRST);
    if (found == NO_BLOCK) return file_fail(file, ERROR_NOT_FOUND), (DirectoryEntry*)0;
    file->position = found + 1;
    const Block* block = &card->blocks[found];
    text_copy_within(entry->name, block->name, sizeof entry->name);
    entry->attribute = block->state & 0xF0;
    entry->size = block->size;
    entry->sector = (found + 1) * BLOCK_SECTORS;
    return entry;
}

DirectoryEntry* card_file_first(File* file, const char* pattern, DirectoryEntry* entry) {
    text_copy_within(s_pattern, *pattern ? pattern : "*", NAME_SIZE - 1);
    file->position = 0;
    if (!open_card(file)) return 0;
    return card_file_next(file, entry);
}

/* Erases or restores a file by changing the state of every block in its chain. */
static int change_state_once(File* file, const char* name, u8 from, int change) {
    Card* card = open_card(file);
    if (!card) return 0;
    int block = find_file(card, name, 0, from);
    if (block == NO_BLOCK) return file_fail(file, ERROR_NOT_FOUND), 0;
    int left = BLOCKS;
    for (int i = block; i != NO_BLOCK && left; i = card->blocks[i].next, left--) {
        /* If another file has taken one of the blocks since, the file can't be restored. */
        if ((card->blocks[i].state & 0xF0) != (from & 0xF0)) return file_fail(file, ERROR_NOT_FOUND), 0;
    }
    left = BLOCKS;
    for (int i = block; i != NO_BLOCK && left; i = card->blocks[i].next, left--) {
        card->blocks[i].state += change;
        if (!write_entry(card, file->port, i)) return file_fail(file, ERROR_IO), 0;
    }
    return 1;
}

static int change_state(File* file, const char* name, u8 from, int change) {
    int changed;
    do changed = change_state_once(file, name, from, change);
    while (!changed && starts_anew(file));
    return changed;
}

int card_file_erase(File* file, const char* name) { return change_state(file, name, FIRST, DELETED); }
int card_file_undelete(File* file, const char* name) { return change_state(file, name, FIRST + DELETED, -DELETED); }

static int rename_once(File* file, const char* name, const char* new_name) {
    Card* card = open_card(file);
    if (!card) return 0;
    int block = find_file(card, name, 0, FIRST);
    if (block == NO_BLOCK) return file_fail(file, ERROR_NOT_FOUND), 0;
    if (find_file(card, new_name, 0, FIRST) != NO_BLOCK) return file_fail(file, ERROR_EXISTS), 0;
    fill_bytes(card->blocks[block].name, 0, NAME_SIZE);
    text_copy_within(card->blocks[block].name, new_name, NAME_SIZE - 1);
    return write_entry(card, file->port, block) ? 1 : (file_fail(file, ERROR_IO), 0);
}

int card_file_rename(File* file, const char* name, File* renamed, const char* new_name) {
    (void)renamed;
    int done;
    do done = rename_once(file, name, new_name);
    while (!done && starts_anew(file));
    return done;
}

void card_error_clear(File* file) { file->error = 0; }

static int nothing(void) { return 0; }

int card_add_device(void) {
    Device card = {.name = "bu",
                   .flags = DEVICE_BLOCK | DEVICE_FILES,
                   .sector_size = CARD_SECTOR_BYTES,
                   .long_name = "MEMORY CARD",
                   .init = nothing,
                   .open = card_file_open,
                   .close = card_file_close,
                   .read = card_file_read,
                   .write = card_file_write,
                   .erase = card_file_erase,
                   .undelete = card_file_undelete,
                   .first_file = card_file_first,
                   .next_file = card_file_next,
                   .format = card_format,
                   .rename = card_file_rename,
                   .remove = nothing};
    return device_add(&card);
}

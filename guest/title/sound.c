#include "guest/title/sound.h"

#include "guest/lib/hardware.h"
#include "guest/title/files.h"
#include "guest/title/geometry.h"

typedef struct Sound {
    u16 start;
    u16 pitch; /* in 256ths of a semitone; 0 for noises */
    u16 attack_decay, sustain_release;
} Sound;

#include "sound_table.h"

#define SPU(offset) REG16(0x1F801C00 + (offset))
#define VOICE(number, offset) SPU((number)*16 + (offset))

enum { VOLUME_LEFT = 0, VOLUME_RIGHT = 2, PITCH = 4, START = 6, ATTACK_DECAY = 8, SUSTAIN_RELEASE = 10, LEVEL = 12 };
enum {
    MAIN_LEFT = 0x180,
    MAIN_RIGHT = 0x182,
    ECHO_LEFT = 0x184,
    ECHO_RIGHT = 0x186,
    KEY_ON = 0x188,
    KEY_OFF = 0x18C,
    MODULATION = 0x190,
    NOISE = 0x194,
    ECHO_ON = 0x198,
    ECHO_START = 0x1A2,
    TRANSFER_ADDRESS = 0x1A6,
    CONTROL = 0x1AA,
    TRANSFER_CONTROL = 0x1AC,
    STATUS = 0x1AE,
    DISC_LEFT = 0x1B0,
    DISC_RIGHT = 0x1B2,
    ECHO_SHAPE = 0x1C0
};
enum { UNIT_ON = 0xC000, ECHO_WRITES = 0x80, TRANSFER_DMA = 0x20, DISC_ON = 0x01 };
enum { VOICES = 24, CHANNEL = 4, BLOCK = 16 };

typedef struct Voice {
    u32 started; /* number of the note that the voice plays */
    i16 frames;  /* frames until the voice is released, or ITSELF, or HELD */
    u8 held;
} Voice;

static Voice s_voices[VOICES];
static u32 s_notes;
/* Notes up to this number began before the last frame, so the levels of their voices are valid. */
static u32 s_settled;

/* ---- The echo ---- */

/* The echo of a fairly large valley. Delays and addresses are in units of 4 samples at 22050 Hz. Addresses are relative to the
 * start of the echo's memory. */
enum { ECHO_SIZE = 0x1000, ECHO_MEMORY = 0x10000 - ECHO_SIZE };
enum { SAME_LEFT = 0xFF0, SAME_RIGHT = 0xE00, ACROSS_LEFT = 0xC00, ACROSS_RIGHT = 0xA00 };
/* clang-format off */
static const u16 ECHO[32] = {
    0x0050, 0x0036,                                 /* how far the two smoothing stages look back */
    0x5800,                                         /* how much high sound the walls reflect */
    0x3400, 0x2C00, 0x2800, 0x2400,                 /* volumes of the four echoes */
    0x5200,                                         /* how much of all sound the walls reflect */
    0x4C00, 0x4400,                                 /* strength of the smoothing stages */
    SAME_LEFT, SAME_RIGHT,                          /* where sound enters */
    SAME_LEFT - 0x0A3, SAME_RIGHT - 0x0B1,          /* first and second echo */
    SAME_LEFT - 0x12B, SAME_RIGHT - 0x139, SAME_LEFT - 0x170, SAME_RIGHT - 0x15A, /* the wall behind */
    ACROSS_LEFT, ACROSS_RIGHT,
    ACROSS_LEFT - 0x0C7, ACROSS_RIGHT - 0x0D3,      /* third and fourth echo, from the other side */
    ACROSS_LEFT - 0x155, ACROSS_RIGHT - 0x161, ACROSS_LEFT - 0x1A7, ACROSS_RIGHT - 0x1C1,
    0x0800, 0x0700, 0x0600, 0x0500,                 /* the smoothing stages' memory */
    0x6000, 0x6000                                  /* volume of the sound that enters */
};
/* clang-format on */

/* ---- Start ---- */

static void upload(u32 address, const void* from, u32 size) {
    SPU(CONTROL) = UNIT_ON;
    SPU(TRANSFER_CONTROL) = 4;
    SPU(TRANSFER_ADDRESS) = address / 8;
    SPU(CONTROL) = UNIT_ON | TRANSFER_DMA;
    DMA_ENABLE |= 8u << CHANNEL * 4;
    DMA_ADDRESS(CHANNEL) = (u32)from;
    DMA_BLOCKS(CHANNEL) = (size / 4 + BLOCK - 1) / BLOCK << 16 | BLOCK;
    DMA_CONTROL(CHANNEL) = DMA_BUSY | DMA_SYNC_BLOCKS | DMA_FROM_RAM;
    while (DMA_CONTROL(CHANNEL) & DMA_BUSY) {
    }
    SPU(CONTROL) = UNIT_ON;
}

void sound_start(void) {
    int size = file_load("SOUNDS.BIN", g_workshop, WORKSHOP_SIZE);
    SPU(MAIN_LEFT) = SPU(MAIN_RIGHT) = 0;
    upload(SOUND_START, g_workshop, (u32)size);
    for (u32 i = 0; i < ECHO_SIZE * 8 / 4; i++) g_workshop[i] = 0;
    upload(ECHO_MEMORY * 8, g_workshop, ECHO_SIZE * 8);
    SPU(KEY_OFF) = 0xFFFF;
    SPU(KEY_OFF + 2) = 0xFF;
    SPU(MODULATION) = SPU(MODULATION + 2) = SPU(NOISE) = SPU(NOISE + 2) = 0;
    for (int i = 0; i < 32; i++) SPU(ECHO_SHAPE + i * 2) = ECHO[i];
    SPU(ECHO_START) = ECHO_MEMORY;
    SPU(ECHO_ON) = 0xFFFF;
    SPU(ECHO_ON + 2) = 0xFF;
    SPU(ECHO_LEFT) = SPU(ECHO_RIGHT) = 0x2800;
    SPU(CONTROL) = UNIT_ON | ECHO_WRITES | DISC_ON;
    SPU(MAIN_LEFT) = SPU(MAIN_RIGHT) = 0x3FFF;
}

void sound_set_disc_volume(int volume) { SPU(DISC_LEFT) = SPU(DISC_RIGHT) = (u16)(volume * 0x100); }

/* ---- Voices ---- */

/* Returns the oldest silent voice. If there is none, returns the oldest released one, and otherwise the oldest one that will
 * end by itself. */
static int choose_voice(void) {
    int best = 0;
    u32 best_rank = 0;
    for (int i = 0; i < VOICES; i++) {
        const Voice* voice = &s_voices[i];
        u32 age = s_notes - voice->started;
        int silent = voice->started <= s_settled && !VOICE(i, LEVEL);
        u32 rank = age + (silent ? 1u << 30 : voice->held ? 0 : 1u << 28);
        if (voice->held && voice->frames == HELD) rank = 0;
        if (rank >= best_rank) {
            best_rank = rank;
            best = i;
        }
    }
    return best;
}

/* Returns the value for a voice's pitch register. 4096 plays a sample at 44100 Hz. */
static u16 speed(const Sound* sound, int pitch) {
    static const u16 within[13] = {4096, 4340, 4598, 4871, 5161, 5468, 5793, 6137, 6502, 6889, 7298, 7732, 8192};
    i32 way = pitch * 256 - sound->pitch + 10 * 12 * 256;
    i32 octave = way / (12 * 256), rest = way % (12 * 256);
    i32 low = within[rest >> 8], high = within[(rest >> 8) + 1];
    i32 step = (low + ((high - low) * (rest & 255) >> 8)) * (SOUND_RATE / 50) / (44100 / 50);
    step = octave >= 10 ? step << (octave - 10) : step >> (10 - octave);
    return (u16)clamp(step, 1, 0x3FFF);
}

void sound_set_volume(int voice, int volume, int pan) {
    /* As a sound moves, the power of both sides together stays the same. The loudest sound uses 11/16 of a voice's range, so
     * that all instruments together don't clip. */
    VOICE(voice, VOLUME_LEFT) = (u16)(volume * 11 * cosine(pan * 8) >> 9);
    VOICE(voice, VOLUME_RIGHT) = (u16)(volume * 11 * sine(pan * 8) >> 9);
}

static void key(int offset, int voice) {
    if (voice < 16)
        SPU(offset) = (u16)(1 << voice);
    else
        SPU(offset + 2) = (u16)(1 << (voice - 16));
}

/* Turns interrupts off, because the music also starts notes from an interrupt. Returns the state for interrupts_restore(). */
static u32 interrupts_off(void) {
    u32 status;
    __asm__ volatile("mfc0 %0, $12\n\tnop" : "=r"(status));
    __asm__ volatile("mtc0 %0, $12\n\tnop\n\tnop" : : "r"(status & ~1u) : "memory");
    return status;
}
static void interrupts_restore(u32 status) { __asm__ volatile("mtc0 %0, $12\n\tnop\n\tnop" : : "r"(status) : "memory"); }

int sound_play(int number, int pitch, int volume, int pan, int frames) {
    const Sound* sound = &s_sounds[number];
    u32 status = interrupts_off();
    int voice = choose_voice();
    s_voices[voice] = (Voice){++s_notes, (i16)frames, 1};
    sound_set_volume(voice, volume, pan);
    VOICE(voice, PITCH) = speed(sound, pitch);
    VOICE(voice, START) = sound->start;
    VOICE(voice, ATTACK_DECAY) = sound->attack_decay;
    VOICE(voice, SUSTAIN_RELEASE) = sound->sustain_release;
    key(KEY_ON, voice);
    interrupts_restore(status);
    return voice;
}

void sound_stop(int voice) {
    if (!s_voices[voice].held) return;
    s_voices[voice].held = 0;
    key(KEY_OFF, voice);
}

void sound_stop_all(void) {
    for (int i = 0; i < VOICES; i++) sound_stop(i);
}

void sound_tick(void) {
    for (int i = 0; i < VOICES; i++)
        if (s_voices[i].held && s_voices[i].frames > 0 && --s_voices[i].frames == 0) sound_stop(i);
    s_settled = s_notes;
}

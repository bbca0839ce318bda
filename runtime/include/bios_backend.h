/* BIOS backends. Each of them consists of a BIOS image and its translated code, if there is any. One backend is active, and the
 * whole guest runs through its two dispatch entries. Valid C. */
#ifndef RUNTIME_BIOS_BACKEND_H
#define RUNTIME_BIOS_BACKEND_H

#include "runtime/include/cpu_state.h"

#ifdef __cplusplus
extern "C" {
#endif

typedef struct PsxBiosImage {
    u32 kbless_ram_lo; /* RAM window of the kernel code that was copied from ROM, half-open */
    u32 kbless_ram_hi;
    u32 kbless_rom_off;    /* offset in the ROM from which this code was copied */
    u32 shell_entry_phys;  /* address of the shell's entry; if 0, the boot sequence can't be skipped */
    u32 deliver_event_ret; /* address to which event handlers return; if 0, the host can't run kernel calls */
    u32 size;
    u32 crc32;
    u32 image_wordsum; /* sum of the image's words */
    const char* sha256;
    const char* image_id;
    u32 bundled; /* 1 if it is part of the program, 0 if it was made from the player's own image */
} PsxBiosImage;

/* Translated kernel code that may run from RAM: an entry address and the body [body_lo, body_hi) around it. */
typedef struct PsxBiosKernelBody {
    u32 entry;
    u32 body_lo;
    u32 body_hi;
} PsxBiosKernelBody;

struct PsxBiosTables;

typedef struct PsxBiosBackend {
    const PsxBiosImage* image;
    void (*dispatch)(CPUState* ctx, u32 pc);
    void (*dispatch_call)(CPUState* ctx, u32 pc, u32 return_pc);
    const PsxBiosKernelBody* kernel_bodies; /* sorted by entry */
    u32 kernel_body_count;
    const u32 (*kernel_patch_ranges)[2]; /* {lo, hi}: RAM that the kernel itself rewrites; sorted */
    u32 kernel_patch_range_count;
    const struct PsxBiosTables* tables; /* the translated code; null if the BIOS is interpreted */
} PsxBiosBackend;

/* Runs the guest from pc until it has no next address (ctx->pc is 0). */
void psx_dispatch(CPUState* ctx, u32 pc);
/* Runs a guest function until control comes back to return_pc. */
void psx_dispatch_call(CPUState* ctx, u32 pc, u32 return_pc);

/* The built-in dispatcher. Backends of translated code use these two functions as their dispatch entries. */
void OpenBIOS_psx_dispatch(CPUState* ctx, u32 pc);
void OpenBIOS_psx_dispatch_call(CPUState* ctx, u32 pc, u32 return_pc);

/* --- Registry: up to eight backends, never removed --- */
/* Registers a backend. Returns 0 if it has no image, or if the registry is full. */
int psx_bios_register(const PsxBiosBackend* backend);
int psx_bios_registry_seeded_count(void);
/* Returns the backend with this index, or null past the last one. */
const PsxBiosBackend* psx_bios_registered(int index);
const PsxBiosBackend* psx_bios_find(const char* id);
/* Returns the first backend that is part of the program. */
const PsxBiosBackend* psx_bios_bundled(void);
/* Returns whether there is a backend that was made from the player's own image. */
int psx_bios_has_selectable(void);
int psx_bios_activate(const PsxBiosBackend* backend);

/* --- The active backend, copied out for the execution core --- */
extern const PsxBiosBackend* psx_bios_active;
extern PsxBiosImage psx_bios_image;
extern const PsxBiosKernelBody* psx_bios_kernel_bodies;
extern u32 psx_bios_kernel_body_count;
extern const u32 (*psx_bios_kernel_patch_ranges)[2];
extern u32 psx_bios_kernel_patch_range_count;

#ifdef __cplusplus
}
#endif
#endif

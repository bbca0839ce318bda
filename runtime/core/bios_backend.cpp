#include "runtime/include/bios_backend.h"

#include "runtime/core/code_tables.h"
#include "runtime/core/dispatch.h"
#include "runtime/hooks/bios_hle.h"

#include <cstring>

const PsxBiosBackend* psx_bios_active;
PsxBiosImage psx_bios_image;
const PsxBiosKernelBody* psx_bios_kernel_bodies;
u32 psx_bios_kernel_body_count;
const u32 (*psx_bios_kernel_patch_ranges)[2];
u32 psx_bios_kernel_patch_range_count;

namespace {

enum : u32 { MAX_BACKENDS = 8 };
const PsxBiosBackend* s_registry[MAX_BACKENDS];
u32 s_count;
bool s_seeded;

// Registers the program's own BIOS, before any other.
void seed() {
    if (s_seeded) return;
    s_seeded = true;
    s_registry[s_count++] = psx_builtin_bios();
}

template <typename F> const PsxBiosBackend* find_if(F matches) {
    seed();
    for (u32 i = 0; i < s_count; i++)
        if (matches(*s_registry[i]->image)) return s_registry[i];
    return nullptr;
}

} // namespace

int psx_bios_register(const PsxBiosBackend* backend) {
    seed();
    if (!backend || !backend->image) return 0;
    for (u32 i = 0; i < s_count; i++)
        if (s_registry[i] == backend) return 1;
    if (s_count == MAX_BACKENDS) return 0;
    s_registry[s_count++] = backend;
    return 1;
}

int psx_bios_registry_seeded_count() {
    seed();
    return (int)s_count;
}

const PsxBiosBackend* psx_bios_registered(int index) {
    seed();
    return index >= 0 && (u32)index < s_count ? s_registry[index] : nullptr;
}

const PsxBiosBackend* psx_bios_find(const char* id) {
    return id ? find_if([id](const PsxBiosImage& image) { return strcmp(image.image_id, id) == 0; }) : nullptr;
}
const PsxBiosBackend* psx_bios_bundled() {
    return find_if([](const PsxBiosImage& image) { return image.bundled != 0; });
}
int psx_bios_has_selectable() {
    return find_if([](const PsxBiosImage& image) { return image.bundled == 0; }) != nullptr;
}

int psx_bios_activate(const PsxBiosBackend* backend) {
    if (!backend || !backend->image) return 0;
    psx_bios_active = backend;
    psx_bios_image = *backend->image;
    psx_bios_kernel_bodies = backend->kernel_bodies;
    psx_bios_kernel_body_count = backend->kernel_body_count;
    psx_bios_kernel_patch_ranges = backend->kernel_patch_ranges;
    psx_bios_kernel_patch_range_count = backend->kernel_patch_range_count;
    psx_bios_hle_configure(0, 0); // turns both features off, because they depend on the image
    code_tables_renew();
    return 1;
}

void psx_dispatch(CPUState* ctx, u32 pc) {
    if (psx_bios_active && psx_bios_active->dispatch) psx_bios_active->dispatch(ctx, pc);
}
void psx_dispatch_call(CPUState* ctx, u32 pc, u32 return_pc) {
    if (psx_bios_active && psx_bios_active->dispatch_call) psx_bios_active->dispatch_call(ctx, pc, return_pc);
}

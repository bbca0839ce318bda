#include "platform/build_id.h"

#include <cstring>
#include <elf.h>
#include <link.h>

// Finds the build ID among the program's notes. Each note consists of a header, a name and a value, the last two padded.
static std::span<const u8> find_build_id(const u8* at, size_t size, size_t padding) {
    const auto padded = [&](size_t bytes) { return (bytes + padding - 1) / padding * padding; };
    ElfW(Nhdr) note;
    while (size >= sizeof note) {
        memcpy(&note, at, sizeof note);
        const size_t name = sizeof note, bytes = name + padded(note.n_namesz), end = bytes + padded(note.n_descsz);
        if (end > size) break;
        if (note.n_type == NT_GNU_BUILD_ID && strcmp((const char*)at + name, "GNU") == 0) return {at + bytes, note.n_descsz};
        at += end;
        size -= end;
    }
    return {};
}

static int look_at_program(dl_phdr_info* module, size_t, void* result) {
    auto& id = *(std::span<const u8>*)result;
    for (int i = 0; i < module->dlpi_phnum && id.empty(); i++) {
        const ElfW(Phdr)& part = module->dlpi_phdr[i];
        if (part.p_type != PT_NOTE) continue;
        id = find_build_id((const u8*)(module->dlpi_addr + part.p_vaddr), part.p_memsz, part.p_align == 8 ? 8 : 4);
    }
    return 1; // ends the iteration: the program comes first, and the libraries don't matter
}

std::span<const u8> program_build_id() {
    std::span<const u8> id;
    dl_iterate_phdr(look_at_program, &id);
    return id;
}

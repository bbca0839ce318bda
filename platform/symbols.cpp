// Finds the names of functions. The loader only knows exported ones; the program's others are read from its own file.
#include "platform/native_stack.h"

#include <cstdlib>
#include <cxxabi.h>
#include <dlfcn.h>
#include <elf.h>
#include <fcntl.h>
#include <link.h>
#include <span>
#include <sys/mman.h>
#include <sys/stat.h>
#include <unistd.h>

// Maps the program's file into memory for the rest of the run. The result is empty on failure.
static std::span<const char> own_file() {
    const int file = open("/proc/self/exe", O_RDONLY | O_CLOEXEC);
    struct stat about;
    if (file < 0) return {};
    const size_t size = fstat(file, &about) == 0 ? size_t(about.st_size) : 0;
    void* const bytes = mmap(nullptr, size, PROT_READ, MAP_PRIVATE, file, 0);
    close(file);
    if (bytes == MAP_FAILED || size < sizeof(ElfW(Ehdr))) return {};
    return {static_cast<const char*>(bytes), size};
}

template <typename T> static std::span<const T> part(std::span<const char> file, u64 offset, u64 bytes) {
    if (offset > file.size() || bytes > file.size() - offset) return {};
    return {reinterpret_cast<const T*>(file.data() + offset), bytes / sizeof(T)};
}

// Returns the name of the program's function at `address`, or null if there is none, as in a stripped program. `base` is the
// address of the file's first byte in memory.
static const char* own_symbol(u64 address, u64 base, u64* displacement) {
    static const std::span<const char> s_file = own_file();
    if (s_file.empty()) return nullptr;
    const auto& header = *reinterpret_cast<const ElfW(Ehdr)*>(s_file.data());
    const u64 at = header.e_type == ET_DYN ? address - base : address;
    const auto sections = part<ElfW(Shdr)>(s_file, header.e_shoff, header.e_shnum * sizeof(ElfW(Shdr)));
    for (const ElfW(Shdr) & table : sections) {
        if (table.sh_type != SHT_SYMTAB || table.sh_link >= sections.size()) continue;
        const ElfW(Shdr)& strings = sections[table.sh_link];
        const auto names = part<char>(s_file, strings.sh_offset, strings.sh_size);
        for (const ElfW(Sym) & symbol : part<ElfW(Sym)>(s_file, table.sh_offset, table.sh_size)) {
            if ((symbol.st_info & 15) != STT_FUNC || at - symbol.st_value >= symbol.st_size || symbol.st_name >= names.size())
                continue;
            *displacement = at - symbol.st_value;
            return &names[symbol.st_name];
        }
    }
    return nullptr;
}

static std::string readable(const char* name) {
    char* const plain = abi::__cxa_demangle(name, nullptr, nullptr, nullptr);
    const std::string text = plain ? plain : name;
    free(plain);
    return text;
}

std::string symbol_at(u64 address, u64* displacement) {
    Dl_info found, own;
    if (!dladdr(reinterpret_cast<void*>(address), &found)) return "";
    const bool is_ours = dladdr(reinterpret_cast<void*>(&own_stack), &own) && found.dli_fbase == own.dli_fbase;
    const u64 base = reinterpret_cast<u64>(found.dli_fbase);
    if (const char* name = is_ours ? own_symbol(address, base, displacement) : nullptr) return readable(name);
    if (!found.dli_sname) return "";
    *displacement = address - reinterpret_cast<u64>(found.dli_saddr);
    return readable(found.dli_sname);
}

#include "translator/tables.h"

#include "common/crc32.h"
#include "common/sha256.h"
#include "runtime/include/dispatch_tables.h"
#include "translator/emit.h"

#include <algorithm>
#include <cstdarg>

namespace {

__attribute__((format(printf, 2, 3))) void add(std::string& text, const char* format, ...) {
    char buffer[1024];
    va_list args;
    va_start(args, format);
    vsnprintf(buffer, sizeof buffer, format, args);
    va_end(args);
    text += buffer;
}

// Consecutive blocks join into one range.
std::vector<PsxCodeRange> ranges_of(const Routine& routine) {
    std::vector<PsxCodeRange> ranges;
    for (const Block& block : routine.blocks) {
        if (!block.count) continue;
        if (!ranges.empty() && block.start <= ranges.back().start + ranges.back().length) {
            PsxCodeRange& last = ranges.back();
            last.length = std::max(last.length, block.behind() - last.start);
        } else {
            ranges.push_back({block.start, 4 * block.count});
        }
    }
    return ranges;
}

std::string sha256_of(const u8* bytes, size_t size) {
    u8 digest[32];
    psx_sha256_compute(bytes, size, digest);
    std::string hex;
    for (u8 byte : digest) add(hex, "%02x", byte);
    return hex;
}

// Machine code computes things that nobody needs and compares registers with themselves.
constexpr char HEAD[] = "/* Written by the translator. */\n"
                        "#if defined(__x86_64__) && defined(__GNUC__) && !defined(__clang__)\n"
                        "#pragma GCC target(\"general-regs-only\")\n"
                        "#endif\n"
                        "#pragma GCC diagnostic ignored \"-Wunused-variable\"\n"
                        "#pragma GCC diagnostic ignored \"-Wunused-but-set-variable\"\n"
                        "#pragma GCC diagnostic ignored \"-Wtautological-compare\"\n"
                        "#pragma GCC diagnostic ignored \"-Wtype-limits\"\n";

// The functions go to files by their addresses: a change in one of them leaves the other files as they are.
std::vector<SourceFile> write_functions(const Image& image, const std::vector<Routine>& routines, const Naming& naming,
                                        std::string (*name_of)(const Naming&, u32)) {
    enum : u32 { WINDOW = 0x1000 };
    std::vector<SourceFile> files(naming.files);
    for (u32 i = 0; i < naming.files; i++) {
        char number[16] = "";
        if (i || image.kind != Image::BIOS) snprintf(number, sizeof number, "_%02u", i);
        files[i].name = naming.name + "_full" + number + ".c";
        files[i].text = std::string(HEAD) + "#include \"runtime/include/translated_code.h\"\n";
    }
    for (const Routine& routine : routines) {
        std::string name = name_of(naming, routine.entry);
        files[routine.entry / WINDOW % naming.files].text +=
            "\nPsxFlow " + name + "(CPUState* ctx, i32 left, u64 next);\n" + write_function(image, routine, name);
    }
    return files;
}

std::string declarations(const std::vector<Routine>& routines, const Naming& naming,
                         std::string (*name_of)(const Naming&, u32)) {
    std::string text = std::string(HEAD) + "#include \"runtime/include/dispatch_tables.h\"\n\n";
    for (const Routine& routine : routines)
        text += "PsxFlow " + name_of(naming, routine.entry) + "(CPUState* ctx, i32 left, u64 next);\n";
    return text;
}

// --- Programs ------------------------------------------------------------------------------------------------

std::string program_function(const Naming& naming, u32 entry) {
    std::string name = naming.prefix;
    add(name, "func_%08X", entry);
    return name;
}

struct ProgramRow {
    PsxGameDispatchEntry entry;
    std::string function;
};

} // namespace

std::string identifier(const std::string& name) {
    std::string out;
    for (char c : name) out += isalnum((u8)c) ? c : '_';
    return isdigit((u8)out[0]) ? "_" + out : out;
}

std::vector<SourceFile> write_program_sources(const Image& image, const std::vector<Routine>& routines,
                                              const Naming& naming) {
    std::vector<PsxCodeRange> ranges;
    std::vector<ProgramRow> rows;
    for (const Routine& routine : routines) {
        std::vector<PsxCodeRange> own = ranges_of(routine);
        for (const Block& block : routine.blocks) {
            if (!block.is_entry) continue;
            u32 resume = block.start == routine.entry ? 0 : block.start;
            rows.push_back({{block.start, resume, (u32)ranges.size(), (u32)own.size(), nullptr},
                            program_function(naming, routine.entry)});
        }
        ranges.insert(ranges.end(), own.begin(), own.end());
    }
    std::sort(rows.begin(), rows.end(),
              [](const ProgramRow& a, const ProgramRow& b) { return a.entry.address < b.entry.address; });
    if (rows.size() > 0xFFFF) rows.resize(0xFFFF); // the index has 16 bits: the rest is interpreted

    const Region& text_region = image.regions[0];
    std::vector<u32> index(text_region.size / 4);
    std::string text = declarations(routines, naming, program_function);
    text += "\nstatic const PsxCodeRange k_psx_game_code_ranges[] = {\n";
    for (const PsxCodeRange& range : ranges) add(text, "    {0x%08Xu, %u},\n", range.start, range.length);
    text += "    {0, 0}};\n\nstatic const PsxGameDispatchEntry k_psx_game_dispatch[] = {\n";
    for (size_t i = 0; i < rows.size(); i++) {
        const PsxGameDispatchEntry& e = rows[i].entry;
        add(text, "    {0x%08Xu, 0x%08Xu, %u, %u, %s},\n", e.address, e.resume_pc, e.first_range, e.range_count,
            rows[i].function.c_str());
        index[(e.address - text_region.start) / 4] = (u32)i + 1;
    }
    text += "    {0, 0, 0, 0, 0}};\n\nstatic const u16 k_psx_game_dispatch_index[] = {";
    for (size_t i = 0; i < index.size(); i++) add(text, "%s%u,", i % 32 ? "" : "\n    ", index[i]);
    u32 lo = text_region.start & 0x1FFFFFFF;
    add(text, "};\n\nconst PsxProgramTables %s_tables = {\n    \"%s\",\n", identifier(naming.name).c_str(),
        naming.name.c_str());
    add(text, "    \"%s\",\n", sha256_of(&image.bytes[text_region.offset], text_region.size).c_str());
    add(text, "    0x%08Xu, 0x%08Xu, k_psx_game_dispatch, %zu, k_psx_game_code_ranges, %zu, k_psx_game_dispatch_index, 0};\n",
        lo, lo + text_region.size, rows.size(), ranges.size());

    std::vector<SourceFile> files = write_functions(image, routines, naming, program_function);
    files.push_back({naming.name + "_dispatch.c", text});
    return files;
}

// --- The BIOS ------------------------------------------------------------------------------------------------

namespace {

enum : u32 { KERNEL_RAM = 0x500, KERNEL_RAM_END = 0x4BA0, SHELL_RAM = 0x80030000, SHELL_ROM = 0x1FC0A500 };

// Kernel code is known by its RAM address, everything else by its place in the ROM.
u32 bios_key(u32 address) {
    if (address < KERNEL_RAM_END) return address;
    return address < 0xA0000000 ? address - SHELL_RAM + SHELL_ROM : address & 0x1FFFFFFF;
}

std::string bios_function(const Naming& naming, u32 entry) {
    std::string name = naming.name;
    add(name, "_func_%08X", bios_key(entry));
    return name;
}

struct BiosRow {
    u32 key, address;
    std::string function;
    u32 lo, hi; // the body
};

} // namespace

std::vector<SourceFile> write_bios_sources(const Image& image, const std::vector<Routine>& routines,
                                           const Naming& naming) {
    std::vector<BiosRow> rows;
    for (const Routine& routine : routines) {
        std::vector<PsxCodeRange> ranges = ranges_of(routine);
        if (ranges.empty()) continue;
        for (const Block& block : routine.blocks)
            if (block.is_entry)
                rows.push_back({bios_key(block.start), block.start, bios_function(naming, routine.entry),
                                ranges.front().start, ranges.back().start + ranges.back().length});
    }
    std::sort(rows.begin(), rows.end(), [](const BiosRow& a, const BiosRow& b) { return a.key < b.key; });

    const char* name = naming.name.c_str();
    std::string text = declarations(routines, naming, bios_function);
    text += "\nstatic const PsxDispatchEntry dispatch_table[] = {\n";
    for (const BiosRow& row : rows)
        add(text, "    {0x%08Xu, 0x%08Xu, %s, 0x%08Xu, 0x%08Xu},\n", row.key, row.address, row.function.c_str(), row.lo,
            row.hi);
    text += "    {0, 0, 0, 0, 0}};\n\nstatic const PsxBiosKernelBody kernel_bodies[] = {\n";
    u32 bodies = 0;
    for (const BiosRow& row : rows)
        if (row.key < KERNEL_RAM_END) add(text, "    {0x%08Xu, 0x%08Xu, 0x%08Xu},\n", row.key, row.lo, row.hi), bodies++;
    u32 sum = 0;
    for (size_t i = 0; i < image.bytes.size(); i += 4) {
        u32 word;
        memcpy(&word, &image.bytes[i], 4);
        sum += word;
    }
    u32 crc = ~crc32_update(0xFFFFFFFF, image.bytes.data(), image.bytes.size());
    add(text, "    {0, 0, 0}};\n\nconst PsxBiosImage %s_psx_bios_image = {\n", name);
    add(text, "    0x%X, 0x%X, 0x%X, 0x%X, 0, 0x%zX, 0x%08Xu, 0x%08Xu,\n    \"%s\", \"OPENBIOS\", 1};\n\n", KERNEL_RAM,
        KERNEL_RAM_END, image.regions[0].offset, SHELL_RAM & 0x1FFFFFFF, image.bytes.size(), crc, sum,
        sha256_of(image.bytes.data(), image.bytes.size()).c_str());
    add(text, "const PsxBiosBackend %s_psx_bios_backend = {\n    &%s_psx_bios_image, OpenBIOS_psx_dispatch, ", name, name);
    add(text, "OpenBIOS_psx_dispatch_call, kernel_bodies, %u, 0, 0};\n\n", bodies);
    add(text, "const PsxBiosTables %s_tables = {&%s_psx_bios_backend, dispatch_table, %zu};\n", name, name, rows.size());

    std::vector<SourceFile> files = write_functions(image, routines, naming, bios_function);
    files.push_back({naming.name + "_dispatch.c", text});
    return files;
}

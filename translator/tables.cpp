#include "translator/tables.h"

#include "common/bytes.h"
#include "common/crc32.h"
#include "common/text.h"
#include "runtime/include/console.h"
#include "translator/emit.h"
#include "translator/text.h"

#include <algorithm>

// no-gcse and no-tree-pre: guest registers occupy all of the host's registers, so a value computed in advance would have to be
// kept in memory. wrapv: the compiler can sum up a loop's cycles in any order. The warnings are off because machine code
// computes values that are never used, and compares registers with themselves.
const char SOURCE_HEAD[] = "/* Written by the translator. */\n"
                           "#if defined(__x86_64__) && defined(__GNUC__) && !defined(__clang__)\n"
                           "#pragma GCC target(\"general-regs-only\")\n"
                           "#pragma GCC optimize(\"no-gcse\", \"no-tree-pre\", \"wrapv\")\n"
                           "#endif\n"
                           "#pragma GCC diagnostic ignored \"-Wunused-variable\"\n"
                           "#pragma GCC diagnostic ignored \"-Wunused-but-set-variable\"\n"
                           "#pragma GCC diagnostic ignored \"-Wtautological-compare\"\n"
                           "#pragma GCC diagnostic ignored \"-Wtype-limits\"\n";

// Returns the code that the routine was made from. Consecutive blocks join into one range.
std::vector<PsxCodeRange> ranges_of(const Routine& routine) {
    std::vector<PsxCodeRange> ranges;
    for (const Block& block : routine.blocks) {
        if (!block.count) continue;
        if (!ranges.empty() && block.start <= ranges.back().start + ranges.back().length) {
            PsxCodeRange& last = ranges.back();
            last.length = std::max(last.length, block.end_address() - last.start);
        } else {
            ranges.push_back({block.start, 4 * block.count});
        }
    }
    return ranges;
}

u32 hash_of(const Image& image, const PsxCodeRange* ranges, u32 count) {
    u32 crc = 0xFFFFFFFF;
    for (u32 i = 0; i < count; i++)
        crc = crc32_update(crc, &image.bytes[ranges[i].start - image.regions[0].start], ranges[i].length);
    return ~crc;
}

namespace {

// Turns a name into a C identifier.
std::string identifier(const std::string& name) {
    std::string out(isdigit((u8)name[0]) ? "_" : "");
    for (char c : name) out += isalnum((u8)c) ? c : '_';
    return out;
}

// --- Functions ---

class Sources {
public:
    Sources(const Image& image, const std::vector<Routine>& routines, const Naming& naming)
        : image_(image), routines_(routines), naming_(naming), name_(identifier(naming.name)) {}

    std::vector<SourceFile> write() {
        std::string tables = std::string(SOURCE_HEAD) + "#include \"runtime/include/dispatch_tables.h\"\n\n";
        for (const Routine& routine : routines_) tables += declaration(routine);
        tables += image_.kind == Image::BIOS      ? bios_tables()
                  : image_.kind == Image::PROGRAM ? program_tables()
                                                  : overlay_tables();
        std::vector<SourceFile> files = functions();
        files.push_back({naming_.name + "_dispatch.c", tables});
        return files;
    }

private:
    std::string function(const Routine& routine) const { return name_ + format("_func_%08X", key_of(routine.entry)); }
    std::string declaration(const Routine& routine) const {
        return "PsxFlow " + function(routine) + "(CPUState* ctx, i32 left, u64 next);\n";
    }

    // Spreads the functions over the files by address, so that a change to one of them leaves the other files as they are.
    std::vector<SourceFile> functions() const {
        enum : u32 { WINDOW = 0x1000 };
        std::vector<SourceFile> files;
        for (u32 i = 0; i < naming_.files; i++) {
            std::string number = i || image_.kind != Image::BIOS ? format("_%02u", i) : "";
            files.push_back({naming_.name + "_full" + number + ".c", SOURCE_HEAD});
            files.back().text += "#include \"runtime/include/translated_code.h\"\n\n";
        }
        for (const Routine& routine : routines_)
            files[routine.entry / WINDOW % naming_.files].text +=
                declaration(routine) + write_function(image_, routine, function(routine)) + "\n";
        return files;
    }

    // --- Tables ---

    struct Row {
        u32 key, address;
        const Routine* routine;
        u32 first_range, range_count;
    };

    // In a BIOS, kernel code is identified by its RAM address, everything else by its place in the ROM.
    bool is_kernel(u32 address) const { return image_.regions[0].contains(address); }
    u32 key_of(u32 address) const {
        if (image_.kind != Image::BIOS || is_kernel(address)) return address;
        const Region& region = *image_.region_of(address);
        return 0x1FC00000 + region.offset + (address - region.start);
    }

    // Returns a row for each entry, sorted by key, and adds the rows' ranges to ranges_.
    std::vector<Row> rows() {
        std::vector<Row> rows;
        for (const Routine& routine : routines_) {
            std::vector<PsxCodeRange> own = ranges_of(routine);
            for (const Block& block : routine.blocks)
                if (block.is_entry && !own.empty())
                    rows.push_back({key_of(block.start), block.start, &routine, (u32)ranges_.size(), (u32)own.size()});
            ranges_.insert(ranges_.end(), own.begin(), own.end());
        }
        std::sort(rows.begin(), rows.end(), [](const Row& a, const Row& b) { return a.key < b.key; });
        return rows;
    }

    std::string ranges() const {
        std::string text = "\nstatic const PsxCodeRange ranges[] = {\n";
        for (const PsxCodeRange& range : ranges_) text += format("    {0x%08Xu, %u},\n", range.start, range.length);
        return text + "    {0, 0}};\n";
    }

    std::string program_tables() {
        std::vector<Row> all = rows();
        if (all.size() > 0xFFFF) all.resize(0xFFFF); // the index has 16 bits, so the rest is interpreted
        const Region& region = image_.regions[0];
        std::vector<u32> index(region.size / 4);
        std::string text = ranges() + "\nstatic const PsxGameDispatchEntry rows[] = {\n";
        for (size_t i = 0; i < all.size(); i++) {
            const Row& row = all[i];
            u32 resume = row.address == row.routine->entry ? 0 : row.address;
            text += format("    {0x%08Xu, 0x%08Xu, %u, %u, ", row.address, resume, row.first_range, row.range_count);
            text += function(*row.routine) + "},\n";
            index[(row.address - region.start) / 4] = (u32)i + 1;
        }
        text += "    {0, 0, 0, 0, 0}};\n\nstatic const u16 row_of_word[] = {";
        for (size_t i = 0; i < index.size(); i++) text += format("%s%u,", i % 32 ? "" : "\n    ", index[i]);
        u32 lo = physical_address(region.start);
        text += "};\n\nconst PsxProgramTables " + name_ + "_tables = {\n    \"" + naming_.name + "\",\n";
        text += "    \"" + sha256_text(std::span(&image_.bytes[region.offset], region.size)) + "\",\n";
        return text + format("    0x%08Xu, 0x%08Xu, rows, %zu, ranges, %zu, row_of_word};\n", lo, lo + region.size, all.size(),
                             ranges_.size());
    }

    u32 hash(const Row& row) const { return hash_of(image_, &ranges_[row.first_range], row.range_count); }

    std::string overlay_tables() {
        std::vector<Row> all = rows();
        std::string text = ranges() + "\nstatic const PsxOverlayEntry rows[] = {\n";
        for (const Row& row : all) {
            text += format("    {0x%08Xu, %u, %u, 0x%08Xu, ", row.address, row.first_range, row.range_count, hash(row));
            text += function(*row.routine) + "},\n";
        }
        text += "    {0, 0, 0, 0, 0}};\n\nconst PsxOverlayTables " + name_ + "_tables = {";
        return text + format("rows, %zu, ranges};\n", all.size());
    }

    std::string bios_tables() {
        std::vector<Row> all = rows();
        std::string text = "\nstatic const PsxDispatchEntry rows[] = {\n", bodies;
        u32 body_count = 0;
        for (const Row& row : all) {
            const PsxCodeRange &first = ranges_[row.first_range], &last = (&first)[row.range_count - 1];
            std::string body = format("0x%08Xu, 0x%08Xu},\n", first.start, last.start + last.length);
            text += format("    {0x%08Xu, 0x%08Xu, ", row.key, row.address) + function(*row.routine) + ", " + body;
            if (!is_kernel(row.key)) continue;
            bodies += format("    {0x%08Xu, ", row.key) + body;
            body_count++;
        }
        text += "    {0, 0, 0, 0, 0}};\n\nstatic const PsxBiosKernelBody kernel_bodies[] = {\n" + bodies + "    {0, 0, 0}};\n";

        const std::vector<u8>& rom = image_.bytes;
        u32 sum = 0, crc = ~crc32_update(0xFFFFFFFF, rom.data(), rom.size());
        for (size_t i = 0; i < rom.size(); i += 4) sum += load_le32(&rom[i]);
        const Region &kernel = image_.regions[0], &shell = image_.regions[1];
        text += "\nstatic const PsxBiosImage image = {\n";
        text += format("    0x%X, 0x%X, 0x%X, 0x%X, 0, 0x%zX, ", kernel.start, kernel.start + kernel.size, kernel.offset,
                       shell.start & 0x1FFFFFFF, rom.size());
        text += format("0x%08Xu, 0x%08Xu,\n    \"", crc, sum) + sha256_text(rom) + "\", \"OPENBIOS\", 1};\n";
        text += format("static const PsxBiosTables tables = {rows, %zu, 0x%X, 0x%X};\n", all.size(), shell.size, shell.offset);
        text += "\nconst PsxBiosBackend " + name_ + "_psx_bios_backend = {\n    &image, ";
        text += naming_.in_library ? "0, 0" : "OpenBIOS_psx_dispatch, OpenBIOS_psx_dispatch_call";
        return text + format(", kernel_bodies, %u, 0, 0, &tables};\n", body_count);
    }

    const Image& image_;
    const std::vector<Routine>& routines_;
    const Naming& naming_;
    std::string name_;
    std::vector<PsxCodeRange> ranges_;
};

} // namespace

std::vector<SourceFile> write_sources(const Image& image, const std::vector<Routine>& routines, const Naming& naming) {
    return Sources(image, routines, naming).write();
}

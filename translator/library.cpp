#include "translator/library.h"

#include "common/bytes.h"
#include "common/sha256.h"
#include "runtime/include/overlay_library.h"
#include "runtime/overlay/manifest.h"
#include "translator/emit.h"
#include "translator/text.h"

namespace {

#define NAME(name) #name,
#define NOTHING(name)
constexpr const char* IMPORTS[] = {PSX_OVERLAY_SLOTS(NOTHING, NAME, NOTHING)};

std::string function(u32 address) { return format("code_%08X", address); }

// Returns true if the dispatcher may enter the block. Empty blocks begin with an instruction that only the interpreter runs.
bool can_be_entered(const Block& block) { return block.is_entry && block.count; }

// tcc lacks these two built-in functions, and fails only when they are called.
constexpr char SMALL_COMPILERS[] = R"(#ifdef __TINYC__
#define __builtin_add_overflow(a, b, result) psx_does_not_fit((i64)(a) + (b), result)
#define __builtin_sub_overflow(a, b, result) psx_does_not_fit((i64)(a) - (b), result)
static inline int psx_does_not_fit(i64 exact, i32* result) { return (*result = (i32)exact) != exact; }
#endif

)";

// Returns code that defines the runtime's names as pointers, which overlay_init fills in. The headers that declare these names
// must be included after it.
std::string import_names() {
    std::string text = "#include \"runtime/include/overlay_library.h\"\n\n";
    text += SMALL_COMPILERS;
    for (const char* name : IMPORTS) text += format("#define %s (*import_%s)\n", name, name);
    return text;
}

std::string imports() {
    std::string text = "#include \"runtime/include/translated_code.h\"\n"
                       "void psx_run_as_function(CPUState* ctx, PsxCode code, u32 entry);\n\n";
    for (const char* name : IMPORTS) text += format("__typeof__(import_%s) import_%s;\n", name, name);
    text += "\n#define EXPORT __attribute__((visibility(\"default\")))\n"
            "EXPORT void overlay_init(PsxOverlayCallbacks* callbacks) {\n";
    for (const char* name : IMPORTS)
        text += format("    __builtin_memcpy(&import_%s, &callbacks->slots[SLOT_%s], sizeof(void*));\n", name, name);
    return text + format("}\nEXPORT u32 overlay_abi(void) { return 0x%X; }\n", PSX_OVERLAY_ABI);
}

std::string exports(const std::vector<const Routine*>& routines, u64 pair) {
    std::string text = "\nEXPORT void overlay_flush_cycles(void) {}\n";
    text += format("EXPORT u64 overlay_pair_id(void) { return 0x%016llXull; }\n\n", (unsigned long long)pair);
    std::string rows;
    for (const Routine* routine : routines) {
        const std::string code = function(routine->entry);
        for (const Block& block : routine->blocks) {
            if (!can_be_entered(block)) continue;
            rows += format("    {0x%08Xu, ", block.start) + code + "},\n";
            text += format("EXPORT void func_%08X(CPUState* ctx) { psx_run_as_function(ctx, ", block.start) + code +
                    format(", 0x%08Xu); }\n", block.start);
        }
    }
    return text + "\nstatic const struct {\n    u32 address;\n    PsxCode code;\n} functions[] = {\n" + rows +
           "};\nEXPORT PsxCode overlay_code(u32 address) {\n"
           "    for (u32 i = 0; i < sizeof functions / sizeof *functions; i++)\n"
           "        if (functions[i].address == address) return functions[i].code;\n"
           "    return 0;\n}\n";
}

std::string manifest_of(const Image& image, const Routine& routine) {
    const std::vector<PsxCodeRange> ranges = ranges_of(routine);
    const u32 crc = hash_of(image, ranges.data(), (u32)ranges.size());
    std::string text, lines;
    for (const PsxCodeRange& range : ranges) lines += format("R %08X %X\n", range.start, range.length);
    for (const Block& block : routine.blocks)
        if (can_be_entered(block)) text += format("F %08X %08X\n", block.start, crc) + lines;
    return text;
}

} // namespace

LibrarySource write_library(const Image& image, const std::vector<const Routine*>& routines) {
    LibrarySource source = {import_names() + SOURCE_HEAD + imports(), ""};
    for (const Routine* routine : routines) {
        const std::string name = function(routine->entry);
        source.code += "\nPsxFlow " + name + "(CPUState* ctx, i32 left, u64 next);\n";
        source.code += write_function(image, *routine, name);
        source.manifest += manifest_of(image, *routine);
    }
    u8 digest[32];
    psx_sha256_compute((const u8*)source.manifest.data(), source.manifest.size(), digest);
    const u64 pair = (u64)load_le32(digest) << 32 | load_le32(digest + 4);
    source.code += exports(routines, pair);
    source.manifest = format("S 80000000\nP %016llX\n", (unsigned long long)pair) + source.manifest;
    return source;
}

std::vector<SourceFile> write_bios_library(const Image& image, const std::vector<Routine>& routines) {
    enum : u32 { FILES = 16 };
    std::vector<SourceFile> files = write_sources(image, routines, {"bios", FILES, true});
    for (SourceFile& file : files) file.text = import_names() + file.text;
    files.back().text +=
        "\n" + imports() + "EXPORT const PsxBiosBackend* psx_bios_module_backend(void) { return &bios_psx_bios_backend; }\n";
    return files;
}

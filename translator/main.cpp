// translate: turns guest machine code into C.
#include "overlay_codegen_hash.h"
#include "platform/environment.h"
#include "platform/files.h"
#include "translator/library.h"
#include "translator/text.h"

#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <filesystem>

namespace {

const char HELP[] = R"(translate IMAGE --out FOLDER [options]
  IMAGE             a PS-X EXE, a 512 KiB BIOS image or, with --at, an overlay
  --at ADDRESS      the overlay's load address, in hexadecimal
  --name NAME       name for sources and functions; default: the image's file name
  --files N         spread the functions over N files
  --seeds FILE      addresses of more functions, in hexadecimal, one per line
  --kernel OFFSET   where the kernel is in a BIOS image, in hexadecimal: 1E4D4 in ours, 10000 in those of consoles

translate IMAGE --library FILE.so [--kernel OFFSET] [--jobs N]
  Builds a library from a BIOS image, for the runtime to load.

translate --captures FILE --libraries FOLDER [--compiler NAME] [--jobs N]
  Builds libraries from the code that the runtime captured while it had to interpret it, with this machine's C compiler.
)";

struct Options {
    std::string image, out, seeds;
    std::string captures, libraries, library, compiler;
    u32 jobs = 1, kernel = OWN_KERNEL;
    u32 load_address = 0; // only set for overlays
    Naming naming;
};

[[noreturn]] void refuse(const std::string& why) {
    fprintf(stderr, "translate: %s\n", why.c_str());
    exit(2);
}

u32 read_number(const std::string& text) {
    char* end;
    const u32 number = (u32)strtoul(text.c_str(), &end, 16);
    if (*end || !number) refuse("not an address: " + text);
    return number;
}

Options read_options(int argc, char** argv) {
    Options options;
    for (int i = 1; i < argc; i++) {
        std::string arg = argv[i];
        auto value = [&]() -> std::string {
            if (i + 1 >= argc) refuse("missing value: " + arg);
            return argv[++i];
        };
        if (arg == "--help") {
            fputs(HELP, stdout);
            exit(0);
        } else if (arg == "--out") {
            options.out = value();
        } else if (arg == "--name") {
            options.naming.name = value();
        } else if (arg == "--at") {
            options.load_address = read_number(value());
        } else if (arg == "--kernel") {
            options.kernel = read_number(value());
        } else if (arg == "--library") {
            options.library = value();
        } else if (arg == "--seeds") {
            options.seeds = value();
        } else if (arg == "--captures") {
            options.captures = value();
        } else if (arg == "--libraries") {
            options.libraries = value();
        } else if (arg == "--compiler") {
            options.compiler = value();
        } else if (arg == "--jobs") {
            options.jobs = (u32)atoi(value().c_str());
            if (options.jobs < 1 || options.jobs > 100) refuse("--jobs takes 1 to 100");
        } else if (arg == "--files") {
            options.naming.files = (u32)atoi(value().c_str());
            if (options.naming.files < 1 || options.naming.files > 100) refuse("--files takes 1 to 100");
        } else if (arg[0] == '-' || !options.image.empty()) {
            refuse("unknown argument " + arg + "; see --help");
        } else {
            options.image = arg;
        }
    }
    if (!options.captures.empty() && !options.libraries.empty()) return options;
    if (options.image.empty() || options.out.empty() == options.library.empty())
        refuse("an image and either --out or --library are needed; see --help");
    if (options.naming.name.empty()) options.naming.name = std::filesystem::path(options.image).filename().string();
    return options;
}

Image read_image(const Options& options) {
    Image image;
    std::string error;
    bool is_read = options.load_address                  ? read_overlay(options.image, options.load_address, image, error)
                   : file_size(options.image) == 0x80000 ? read_bios(options.image, options.kernel, image, error)
                                                         : read_program(options.image, image, error);
    if (!is_read || (!options.seeds.empty() && !read_seeds(options.seeds, image, error))) refuse(error);
    return image;
}

// Exits if the running program is another build. Libraries access the program's own data, so a library for another build would
// corrupt it.
void check_program() {
    const char* wanted = env_text("PSX_OVERLAY_CODEGEN_HASH");
    if (!*wanted || strtoul(wanted, nullptr, 16) == PSX_OVERLAY_CODEGEN_HASH || env_on("PSX_OVERLAY_ALLOW_STALE_TOOLCHAIN"))
        return;
    refuse(format("stale overlay toolchain: this one has the codegen hash %08X, but the running program has %s. Restart the "
                  "program, or reinstall both.",
                  PSX_OVERLAY_CODEGEN_HASH, wanted));
}

// Writes a source file. If the file already has this text, it stays untouched, so that it isn't compiled again.
void write_source(const std::string& path, const std::string& text) {
    std::string old, error;
    if (read_text_file(path, old, 1ull << 30) == FileRead::ok && old == text) return;
    if (!write_file_fast(path, text.data(), text.size(), &error)) refuse(error);
}

} // namespace

int main(int argc, char** argv) {
    Options options = read_options(argc, argv);
    if (!options.captures.empty() || !options.library.empty()) check_program();
    if (!options.captures.empty()) return compile_captures(options.captures, options.libraries, options.compiler, options.jobs);
    Image image = read_image(options);
    if (!options.library.empty()) return compile_bios(image, options.library, options.jobs);
    std::vector<Routine> routines = discover(image);
    std::vector<SourceFile> files = write_sources(image, routines, options.naming);
    std::error_code failed;
    std::filesystem::create_directories(options.out, failed);
    for (const SourceFile& file : files) write_source(options.out + "/" + file.name, file.text);
    return 0;
}

#include "platform/libraries.h"
#include "translator/library.h"
#include "translator/workshop.h"

#include <cstdio>
#include <filesystem>

namespace fs = std::filesystem;

// The launcher reads these lines to show the progress.
static void print_step(const char* step, const std::string& what) {
    printf("%s %s\n", step, what.c_str());
    fflush(stdout);
}

static bool has_backend(const std::string& library, std::string& error) {
    void* opened = library_open(library, &error);
    const bool has_it = opened && library_symbol(opened, "psx_bios_module_backend");
    if (opened && !has_it) error = "the compiled library doesn't contain the BIOS";
    library_close(opened);
    return has_it;
}

int compile_bios(const Image& image, const std::string& library, u32 jobs) {
    if (image.kind != Image::BIOS) {
        fprintf(stderr, "translate: --library needs a BIOS image\n");
        return 2;
    }
    const fs::path file = fs::absolute(library);
    std::error_code failed;
    fs::create_directories(file.parent_path(), failed);
    print_step("dump:", "finding the code");
    const std::vector<Routine> routines = discover(image);
    print_step("emit:", std::to_string(routines.size()) + " functions");
    const std::vector<SourceFile> sources = write_bios_library(image, routines);
    print_step("compile:", std::to_string(sources.size()) + " files");
    Workshop workshop(file.parent_path());
    std::string error;
    bool is_made = workshop.make(file.stem(), sources, "", jobs, error);
    if (is_made) {
        print_step("self-check:", file);
        is_made = has_backend(file, error);
        if (!is_made) fs::remove(file, failed);
    }
    if (is_made)
        print_step("PSX_BIOS_MODULE_PUBLISHED", file);
    else
        fprintf(stderr, "translate: %s: %s\n", library.c_str(), error.c_str());
    return !is_made;
}

#include "translator/library.h"
#include "translator/workshop.h"

#include <cstdio>
#include <filesystem>

namespace fs = std::filesystem;

int compile_bios(const Image& image, const std::string& library, u32 jobs) {
    if (image.kind != Image::BIOS) {
        fprintf(stderr, "translate: only a BIOS image becomes a library of its own\n");
        return 2;
    }
    const fs::path file = fs::absolute(library);
    std::error_code failed;
    fs::create_directories(file.parent_path(), failed);
    Workshop workshop(file.parent_path());
    std::string error;
    if (workshop.make(file.stem(), write_bios_library(image, discover(image)), "", jobs, error)) return 0;
    fprintf(stderr, "translate: %s: %s\n", library.c_str(), error.c_str());
    return 1;
}

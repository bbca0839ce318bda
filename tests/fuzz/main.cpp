#include "platform/environment.h"
#include "tests/fuzz/fuzz.h"

#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <fstream>

static std::vector<FuzzTarget> all_targets() {
    std::vector<FuzzTarget> all;
    for (const FuzzTargets& targets : {DISC_TARGETS, FILE_TARGETS, MACHINE_TARGETS, MOD_TARGETS})
        all.insert(all.end(), targets.begin(), targets.end());
    return all;
}

static void write_seeds(const std::filesystem::path& folder) {
    for (const FuzzTarget& target : all_targets()) {
        std::filesystem::create_directories(folder / target.name);
        int number = 0;
        for (const std::string& seed : target.seeds())
            std::ofstream(folder / target.name / ("seed" + std::to_string(number++)), std::ios::binary) << seed;
    }
}

static FuzzTarget chosen_target() {
    for (const FuzzTarget& target : all_targets())
        if (!strcmp(env_text("FUZZ"), target.name)) return target;
    fprintf(stderr, "fuzz: FUZZ has to name a target:");
    for (const FuzzTarget& target : all_targets()) fprintf(stderr, " %s", target.name);
    fprintf(stderr, "\n");
    exit(2);
}

extern "C" int LLVMFuzzerInitialize(int* argc, char*** argv) {
    if (*argc != 3 || strcmp((*argv)[1], "--seeds")) return 0;
    write_seeds((*argv)[2]);
    exit(0);
}

extern "C" int LLVMFuzzerTestOneInput(const u8* data, size_t size) {
    static const FuzzTarget target = chosen_target();
    target.take({data, size});
    return 0;
}

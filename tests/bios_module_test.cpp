// Tests a BIOS image other than the program's own. The launcher translates it into a library, which later runs use.
#include "common/crc32.h"
#include "platform/process.h"
#include "runtime/host/program/launcher_adapter.h"
#include "runtime/include/bios_backend.h"
#include "tests/disc_rig.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/file.h>

namespace fs = std::filesystem;

namespace {

// The output of a run. `shown` is what the guest printed, with the cycle count and a digest of the machine. `about_bios` is the
// line about the BIOS's translated code.
struct Played {
    std::string shown, about_bios;
};

Played play(const fs::path& bios, const std::vector<std::string>& options, const std::vector<std::string>& environment = {}) {
    enum { RUN_TIMEOUT_MS = 900000 };
    ProcessStart start;
    start.arguments = {"bin/run_exe", "guest/test_events.exe", "--bios", bios, "--report"};
    start.arguments.insert(start.arguments.end(), options.begin(), options.end());
    start.environment = environment;
    Played played;
    std::istringstream lines(process_run(start, RUN_TIMEOUT_MS).output);
    for (std::string line; std::getline(lines, line);)
        if (line.rfind("bios: ", 0) == 0)
            played.about_bios = line;
        else if (line.rfind("overlays: ", 0) != 0)
            played.shown += line + "\n";
    return played;
}

// Registers the file as an image that the program knows. The file is a changed copy of our own kernel.
void make_known(const fs::path& file) {
    static PsxBiosImage s_image = *psx_bios_bundled()->image;
    static PsxBiosBackend s_backend = {};
    const std::string rom = read_all(file);
    s_image.crc32 = crc32_compute(rom.data(), rom.size());
    s_backend.image = &s_image;
    ASSERT_TRUE(psx_bios_register(&s_backend));
}

TEST(BiosModule, RunsAnotherImageLikeTheInterpreter) {
    const TempFolder folder;
    const fs::path bios = folder.path / "other.bin", cache = "bin/cache"; // the cache is beside the program
    // Parallel runs of this test share the cache folder, so they take turns.
    const int program = open("/proc/self/exe", O_RDONLY | O_CLOEXEC);
    ASSERT_EQ(flock(program, LOCK_EX), 0);
    fs::remove_all(cache);
    fs::copy_file("guest/openbios.bin", bios);
    std::fstream(bios, std::ios::in | std::ios::out | std::ios::binary).seekp(0x7FFF0).write("changed", 7);
    make_known(bios);

    TovelLauncherCBiosVerify answer;
    ASSERT_TRUE(ae_bios_verify(bios.c_str(), &answer));
    EXPECT_TRUE(answer.needs_build && !answer.accepted) << answer.message;
    char message[200];
    std::vector<float> steps;
    const LauncherProgressFn note = [](void* user, float fraction, const char*) {
        static_cast<std::vector<float>*>(user)->push_back(fraction);
    };
    ASSERT_TRUE(ae_bios_prepare(bios.c_str(), message, sizeof message, note, &steps)) << message;
    EXPECT_EQ(steps, (std::vector<float>{0.02f, 0.05f, 0.15f, 0.3f, 0.9f, 1}));
    ASSERT_TRUE(ae_bios_verify(bios.c_str(), &answer));
    EXPECT_TRUE(answer.accepted && !answer.needs_build) << answer.message;

    const std::string expected = play(bios, {"--interpret"}).shown;
    ASSERT_NE(expected.find("cycles="), std::string::npos) << expected;
    const std::vector<std::string> without_compiler = {"PATH=/nowhere"};
    const Played played = play(bios, {"--overlays", cache}, without_compiler);
    EXPECT_TRUE(played.shown.ends_with(expected)) << played.shown << "not\n" << expected; // the output begins with a warning
    EXPECT_GE(played.about_bios, "bios: 1");

    for (auto& file : fs::recursive_directory_iterator(cache))
        if (file.path().extension() == ".so") fs::resize_file(file.path(), 5000);
    EXPECT_NE(play(bios, {"--overlays", cache}, without_compiler).shown.find("the file is damaged"), std::string::npos);
    fs::remove_all(cache);
    if (const std::string tcc = find_program("tcc"); !tcc.empty()) { // tcc is the only compiler that the program can find
        fs::create_symlink(tcc, folder.path / "tcc");
        const Played small = play(bios, {"--overlays", cache}, {"PATH=" + folder.path.string()});
        EXPECT_TRUE(small.shown.ends_with(expected)) << small.shown << "not\n" << expected;
        EXPECT_GE(small.about_bios, "bios: 1");
        fs::remove_all(cache);
    }
    close(program);
}

} // namespace

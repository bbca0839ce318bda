// Our own guest software on the whole runtime: the kernel boots, a program runs on it and prints what it saw.
#include "platform/files.h"
#include "platform/process.h"

#include <gtest/gtest.h>

namespace {

enum { RUN_TIMEOUT_MS = 60000 };

ProcessResult run(std::vector<std::string> arguments) {
    ProcessStart start;
    start.arguments = std::move(arguments);
    start.errors = ProcessOutput::inherited;
    return process_run(start, RUN_TIMEOUT_MS);
}

ProcessResult run_guest(const std::string& name, const std::vector<std::string>& more = {}) {
    std::vector<std::string> arguments = {"bin/run_exe", "guest/test_" + name + ".exe", "--seconds", "60"};
    arguments.insert(arguments.end(), more.begin(), more.end());
    return run(std::move(arguments));
}

struct GuestProgram {
    const char* name;
    int exit_code; // what its main returns
    bool devices = false;
};

const char FRESH_CARD[] = "guest/fresh.mcd";
const std::vector<std::string> DEVICES = {
    "--disc", "guest/test_disc.iso", "--pad", "0: select + cross", "--card1", FRESH_CARD};

class GuestTest : public testing::TestWithParam<GuestProgram> {};

TEST_P(GuestTest, PrintsWhatItShould) {
    remove(FRESH_CARD);
    ProcessResult guest =
        run_guest(GetParam().name, GetParam().devices ? DEVICES : std::vector<std::string>());
    std::string wanted, error;
    std::string file = std::string("guest/test_") + GetParam().name + ".txt";
    ASSERT_EQ(read_text_file(file, wanted, 1 << 20, &error), FileRead::ok) << error;
    EXPECT_EQ(guest.output, wanted);
    EXPECT_EQ(guest.exit_code, GetParam().exit_code);
}

const GuestProgram PROGRAMS[] = {{"hello", 42},       {"library", 3},    {"heap", 0},       {"events", 0},
                                 {"threads", 0},      {"exceptions", 0}, {"timers", 0},     {"geometry", 0},
                                 {"devices", 0},      {"fonts", 0},      {"patches", 0},    {"disc", 0, true},
                                 {"loader", 42, true}, {"pads", 0, true}, {"cards", 0, true}};
INSTANTIATE_TEST_SUITE_P(Programs, GuestTest, testing::ValuesIn(PROGRAMS),
                         [](const auto& info) { return std::string(info.param.name); });

TEST(Processor, ComputesWhatOtherMachinesDo) {
    ProcessResult native = run({"guest/cpu_native"});
    ProcessResult emulated = run({"qemu-mipsel", "guest/cpu_linux"});
    ProcessResult guest = run_guest("cpu");
    ASSERT_EQ(native.exit_code, 0);
    ASSERT_EQ(emulated.exit_code, 0) << emulated.error;
    EXPECT_EQ(emulated.output, native.output);
    EXPECT_EQ(guest.output, native.output);
    EXPECT_EQ(guest.exit_code, 0);
}

} // namespace

// The built-in title, as a player starts it: the kernel boots its disc, the film begins, START leads to the title and
// on to the river.
#include "platform/process.h"
#include "tests/disc_rig.h"
#include "tools/make_disc/pack_folder.h"

#include <gtest/gtest.h>

namespace {

// Skips the film, opens the menu, sets sail.
const char SAIL[] = "180: start; 186:; 300: start; 306:; 330: cross; 336:";

std::string play(const std::string& image, const char* pad, const char* seconds) {
    enum { RUN_TIMEOUT_MS = 600000 };
    ProcessStart start;
    start.arguments = {"bin/run_exe", "--disc", image, "--pad", pad, "--seconds", seconds, "--report"};
    start.errors = ProcessOutput::inherited;
    return process_run(start, RUN_TIMEOUT_MS).output;
}

TEST(Title, SailsTheSameFromEveryKindOfImage) {
    TempFolder out;
    const std::string iso = out.path / "title.iso", chd = out.path / "title.chd";
    std::vector<std::string> warnings;
    const Disc disc = pack_folder("title/disc", warnings);
    write_iso(disc, iso);
    write_chd(disc, chd);
    const std::string first = play("title/title.cue", SAIL, "9");
    EXPECT_NE(first.find("\nriver\ncycles="), std::string::npos)
        << first; // ends with a digest of the machine
    EXPECT_EQ(play("title/title.cue", SAIL, "9"), first);
    EXPECT_EQ(play(iso, SAIL, "9"), first);
    EXPECT_EQ(play(chd, SAIL, "9"), first);
}

TEST(Title, PlaysByItselfWithoutALatePicture) {
    const std::string shown = play("title/title.cue", "0:", "40");
    EXPECT_NE(shown.find("film\nfilm: 196 pictures\ntitle\n0 late pictures\ndemo\n"), std::string::npos)
        << shown;
}

} // namespace

// Tests the plugins of a title. They are compiled into the program from a folder of their own, and register themselves.
#include "tests/mod_rig.h"
#include "tests/program_rig.h"

#include <gtest/gtest.h>
#include <regex>

namespace fs = std::filesystem;

namespace {

struct PluggedProgram : InstalledProgram {
    PluggedProgram() : InstalledProgram("bin/plugged_program") {
        folder.write("mods/installed/p/1.0.0/manifest.toml",
                     manifest_head("p") + feature("f", true) +
                         "[[option]]\nfeature = \"f\"\nid = \"name\"\nlabel = \"Name\"\ntype = \"choice\"\ndefault = \"you\"\n"
                         "choice = [{value = \"you\", label = \"You\"}]\n"
                         "[[plugin]]\nfeature = \"f\"\nid = \"test.everything\"\n"
                         "[[plugin]]\nfeature = \"f\"\nid = \"test.greeting\"\n");
    }
    std::string run(std::vector<std::string> arguments) const { return InstalledProgram::run(std::move(arguments)).output; }
};

TEST(TitlePlugins, RegisterThemselves) {
    const PluggedProgram program;
    const std::string audit = program.run({"--audit-mod-plugins", (program.folder.path / "mods").string()});
    EXPECT_NE(audit.find("1 manifest(s), 2 declared id(s)"), std::string::npos) << audit;
    EXPECT_EQ(audit.find("UNDECLARED (can never run): test."), std::string::npos) << audit;
    EXPECT_NE(program.run({"--audit-mod-plugins", (program.folder.path / "bios").string()})
                  .find("UNDECLARED (can never run): test.everything\n  UNDECLARED (can never run): test.greeting\n"),
              std::string::npos);
}

TEST(TitlePlugins, CanCallEveryFunction) {
    const std::string output = PluggedProgram().run({"--headless"});
    EXPECT_NE(output.find("hello, you\n"), std::string::npos) << output;
    EXPECT_NE(output.find("every function was called\n"), std::string::npos) << output;

    const fs::path sources = fs::path(__FILE__).parent_path();
    const std::string plugin = read_all(sources / "plugins/everything.c");
    for (const char* header :
         {"plugin_api.h", "plugin_menu.h", "plugin_motion.h", "plugin_pictures.h", "plugin_widescreen.h"}) {
        const std::string text = read_all(sources / "../runtime/include" / header);
        const std::regex declaration("\n[a-z][^\n]*?((psx|gpu|gte)_[a-z0-9_]+\\()");
        for (std::sregex_iterator at(text.begin(), text.end(), declaration), end; at != end; ++at)
            EXPECT_NE(plugin.find((*at)[1]), std::string::npos) << (*at)[1] << " isn't tried";
    }
}

TEST(TitlePlugins, LearnWhatTheTitleListsWhenTheyAreActivated) {
    const PluggedProgram program;
    EXPECT_NE(program.run({"--headless"}).find("the title lists 0 0\n"), std::string::npos);
    program.describe("[[draw_distance.clamp]]\naddress = '80010000'\nexpected = '24820005'\nreg = 4\nmax = 3\n"
                     "[[mod_immediate.sites]]\naddress = '80010000'\nexpected = '24820005'\ngroup = 0\nvalues = [7]\n");
    const std::string output = program.run({"--headless"});
    EXPECT_NE(output.find("the title lists 1 1\n"), std::string::npos) << output;
}

} // namespace

// The installed program as players have it, and the buttons that lead through its title.
#pragma once

#include "platform/environment.h"
#include "platform/process.h"
#include "tests/disc_rig.h"

// Buttons for run_exe --pad that skip the film, open the menu and set sail.
inline constexpr char SAIL[] = "180: start; 186:; 300: start; 306:; 330: cross; 336:";

// Returns a program's output up to the given text, or "" if the program ends or is silent for a minute before that.
inline std::string output_until(Process& program, const std::string& text) {
    std::string output;
    char piece[1000];
    while (output.find(text) == output.npos) {
        const int count = program.read(piece, sizeof piece, 60000);
        if (count <= 0) return "";
        output.append(piece, size_t(count));
    }
    return output;
}

// An installed program in a folder of its own, with a game that soon ends. A fake zenity immediately answers the program's
// messages.
struct InstalledProgram {
    TempFolder folder;
    std::filesystem::path program = folder.path / "psxtovel";

    explicit InstalledProgram(const char* built = "bin/psxtovel") {
        std::filesystem::copy_file(built, program);
        std::filesystem::create_directory(folder.path / "bios");
        std::filesystem::copy_file("bin/bios/openbios.bin", folder.path / "bios/openbios.bin");
        std::filesystem::copy_file("guest/test_disc.iso", folder.path / "game.iso");
        std::filesystem::copy_file("guest/test_hello.exe", folder.path / "HELLO.EXE");
        folder.write(".gitignore", "");
        // SDL asks zenity for its version first.
        std::filesystem::permissions(folder.write("reader/zenity", "#!/bin/sh\necho 4.0.1\n"), std::filesystem::perms::all);
        describe("");
    }
    // Writes game.toml with the required keys, followed by `rest`.
    void describe(const std::string& rest) const {
        folder.write("game.toml",
                     "[game]\nname = 'T'\nexe = 'HELLO.EXE'\ndisc = 'game.iso'\n[toveliler]\nseeds = 's'\n" + rest);
    }
    ProcessResult run(std::vector<std::string> arguments, std::vector<std::string> environment = {}) const {
        arguments.insert(arguments.begin(), program.string());
        ProcessStart start;
        start.arguments = std::move(arguments);
        start.folder = folder.path.string();
        start.environment = std::move(environment);
        start.environment.push_back("PATH=" + (folder.path / "reader").string() + ":" + env_text("PATH"));
        return process_run(start, 600000);
    }
};

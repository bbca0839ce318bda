// disc_program IMAGE FOLDER GAME_TOML: copies the game's program from a disc to a folder. Prints the program's name, then the
// path of the title's list of functions, if it has one. The disc must be the one that GAME_TOML describes, as for playing.
#include "common/text.h"
#include "config/game_config.h"
#include "config/values.h"
#include "platform/files.h"
#include "runtime/disc/disc_identity.h"
#include "runtime/disc/disc_path.h"
#include "runtime/media/boot_program.h"
#include "runtime/media/disc_choice.h"
#include "runtime/media/owner.h"

#include <cstdio>
#include <fmt/format.h>
#include <stdexcept>

using namespace PSXTovelV4;
namespace fs = std::filesystem;

template <typename... Parts> [[noreturn]] static void fail(fmt::format_string<Parts...> text, Parts&&... parts) {
    throw std::runtime_error(fmt::format(text, std::forward<Parts>(parts)...));
}

static void check_title(const GameConfig& title, const fs::path& image, const std::string& program) {
    const std::string expected = title.exe_path.filename();
    if (!same_in_any_case(program, expected))
        fail("the disc boots {}, but {} says exe = \"{}\"", program, title.config_path.string(), expected);
    const DiscIdentity disc = identify_for_title(title, image);
    if (!disc.serial_match) fail("the disc is {}, but {} is for {}", disc.serial, title.config_path.string(), id_of(title));
}

static std::string copy_program(const fs::path& image, const fs::path& folder, const GameConfig& title) {
    if (const DiscIdentity disc = identify_disc(image); !disc.opened) fail("{}: {}", image.string(), disc.message);
    const BootProgram program = find_boot_program(image, title.exe_path);
    if (program.file.empty()) fail("{}: this disc doesn't boot a program", image.string());
    const std::string name = program.file.substr(program.file.find_last_of("/\\") + 1);
    check_title(title, image, name);
    const std::vector<u8> bytes = read_boot_program(program);
    std::string error = "it can't be read";
    if (bytes.empty() || !write_file_atomic((folder / name).string(), bytes.data(), bytes.size(), &error))
        fail("{}: {}", name, error);
    return name;
}

int main(int argc, char** argv) {
    if (argc != 4) {
        fputs("disc_program IMAGE FOLDER GAME_TOML\n", stderr);
        return 2;
    }
    try {
        const GameConfig title = load_game_config(argv[3]);
        puts(copy_program(resolve_disc_path(argv[1]).mount_path, argv[2], title).c_str());
        if (file_exists(title.seeds_path)) puts(title.seeds_path.c_str());
    } catch (const std::exception& error) {
        fprintf(stderr, "%s\n", fault_with_line(error).c_str());
        return 1;
    }
}

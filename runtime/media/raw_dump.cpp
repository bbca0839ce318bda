#include "runtime/media/raw_dump.h"

#include "platform/drives.h"
#include "platform/files.h"
#include "platform/process.h"
#include "runtime/disc/disc_path.h"
#include "runtime/include/console.h"
#include "runtime/media/disc_choice.h"

#include <cstring>
#include <fmt/core.h>
#include <fstream>

namespace fs = std::filesystem;

static constexpr i64 DUMPED_SECTOR = RAW_SECTOR_SIZE + 96;

// Returns the file with the disc's data, or "" if the file doesn't have the size of a dump.
static std::string dumped_data(const fs::path& disc) {
    const std::string data = PSXTovelV4::resolve_disc_path(disc).data_path;
    const i64 size = drive_answers(data) ? file_size(data) : -1;
    return size > 0 && size % DUMPED_SECTOR == 0 ? data : "";
}

bool has_size_of_dump(const fs::path& disc) { return !dumped_data(disc).empty(); }

// The script is only looked for beside the program. A script in one of the folders above could be anyone's.
static fs::path converter() { return fs::path(program_folder()) / "tools/prepare_disc.py"; }
static fs::path prepared_folder() { return fs::path(program_folder()) / "disc/prepared"; }

bool dump_converter_exists() { return file_exists(converter()); }

std::string convert_dump(const char* dump, fs::path& made) {
    if (!file_exists(dump)) return "Source dump not found.";
    if (!dump_converter_exists()) return "tools/prepare_disc.py not found near the executable.";
    std::error_code error;
    fs::create_directories(prepared_folder(), error);
    const fs::path disc = normalize_disc_path_for_launch(dump); // the cue sheet lists the tracks
    ProcessStart start;
    start.arguments = {"python3", converter(), disc, "--out-dir", prepared_folder()};
    start.errors = ProcessOutput::inherited;
    std::string sheet, reason;
    const auto take = [&](const std::string& line) { sheet = line; };
    const int exit_code = process_run_lines(start, take, reason);
    if (exit_code < 0) return reason;
    if (exit_code) return fmt::format("prepare_disc.py failed (exit {}). Check the dump is 2448 bytes/sector.", exit_code);
    if (!file_exists(sheet)) return "prepare_disc finished but no .cue/.bin was written.";
    made = normalize_disc_path_for_launch(sheet);
    return "";
}

// Returns whether the image was made from this dump. Many dumps have the same name, so this also compares the first sectors,
// which contain the disc's name and date.
static bool is_made_of(const std::string& dump, const std::string& image) {
    constexpr int COMPARED = 32;
    std::error_code error;
    if (file_size(image) * DUMPED_SECTOR != file_size(dump) * RAW_SECTOR_SIZE) return false;
    if (fs::last_write_time(image, error) < fs::last_write_time(dump, error)) return false;
    std::ifstream from(dump, std::ios::binary), to(image, std::ios::binary);
    char dumped[DUMPED_SECTOR], made[RAW_SECTOR_SIZE];
    for (int i = 0; i < COMPARED && from.read(dumped, sizeof dumped); i++)
        if (!to.read(made, sizeof made) || memcmp(dumped, made, sizeof made)) return false;
    return true;
}

fs::path converted_dump(const fs::path& dump) {
    const std::string data = dumped_data(dump);
    if (data.empty()) return {};
    const std::string name = prepared_folder() / dump.stem();
    fs::path sheet = name + ".cue";
    for (int number = 2; file_exists(sheet); number++) { // the script numbers the sheets like this
        const std::string image = PSXTovelV4::resolve_disc_path(sheet).data_path;
        bool is_made = false;
        ask_drive(data, is_made, [=](bool& found) { found = is_made_of(data, image); });
        if (is_made) return sheet;
        sheet = fmt::format("{} ({}).cue", name, number);
    }
    return {};
}

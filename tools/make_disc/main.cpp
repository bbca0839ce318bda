// make_disc FOLDER OUT: packs a folder into a disc image.
#include "runtime/disc/cue_sheet.h"
#include "tools/make_disc/pack_folder.h"

#include <algorithm>
#include <cstdio>
#include <exception>
#include <sstream>
#include <stdexcept>

namespace fs = std::filesystem;
using PSXTovelV4::path_has_extension_ci;

namespace {

constexpr const char* USAGE = R"(make_disc [OPTION ...] FOLDER OUT

Packs a folder into a disc image. The extension of OUT selects the format:
  .cue   a cue sheet, with a .bin beside it
  .iso   the data track alone; 2048 bytes per sector, or whole sectors if it contains streams
  .chd   compressed

  --bins         for .cue: one .bin per track
  --codecs=LIST  for .chd: up to four of cdzl,cdlz,cdfl,cdzs; each part of the disc uses the one that suits it best.
                 "none" stores everything uncompressed. Default: cdzl,cdfl. With cdlz an image is smaller, but takes
                 eight times as long to read.

)";

struct Arguments {
    bool bins = false, help = false;
    ChdOptions chd;
    std::vector<std::string> paths;
};

Arguments parse(int argc, char** argv) {
    Arguments a;
    for (int i = 1; i < argc; i++) {
        const std::string word = argv[i];
        if (word == "--bins") {
            a.bins = true;
        } else if (word == "--help" || word == "-h") {
            a.help = true;
        } else if (word.starts_with("--codecs=")) {
            a.chd.codecs.clear();
            std::istringstream list(word.substr(9));
            for (std::string codec; std::getline(list, codec, ',');)
                if (codec != "none") a.chd.codecs.push_back(codec);
        } else if (word.starts_with("--")) {
            throw std::runtime_error("unknown option " + word);
        } else {
            a.paths.push_back(word);
        }
    }
    return a;
}

void make(const Arguments& a) {
    const fs::path folder = a.paths[0], out = a.paths[1];
    const bool cue = path_has_extension_ci(out, ".cue"), iso = path_has_extension_ci(out, ".iso");
    if (!cue && !iso && !path_has_extension_ci(out, ".chd"))
        throw std::runtime_error(out.string() + " must end in .cue, .iso or .chd");
    const fs::path inside = fs::weakly_canonical(out).lexically_relative(fs::weakly_canonical(folder));
    if (!inside.empty() && *inside.begin() != "..")
        throw std::runtime_error("the image can't be inside the folder that it is made from");

    std::vector<std::string> warnings;
    const Disc disc = pack_folder(folder, warnings);
    if (cue)
        write_cue(disc, out, a.bins);
    else if (!iso)
        write_chd(disc, out, a.chd);
    else if (!write_iso(disc, out))
        warnings.push_back("the image has 2352 bytes per sector, because streams need whole sectors");
    if (iso && disc.tracks.size() > 1) warnings.push_back("an .iso can't hold the audio tracks");
    for (const std::string& warning : warnings) std::fprintf(stderr, "make_disc: %s\n", warning.c_str());
    std::printf("%s: %zu track%s, %u sectors\n", out.c_str(), disc.tracks.size(), disc.tracks.size() == 1 ? "" : "s",
                disc.sector_count());
}

} // namespace

int main(int argc, char** argv) {
    try {
        const Arguments arguments = parse(argc, argv);
        if (arguments.help || arguments.paths.size() != 2) {
            std::fprintf(arguments.help ? stdout : stderr, "%s%s", USAGE, LAYOUT_HELP);
            return arguments.help ? 0 : 2;
        }
        make(arguments);
    } catch (const std::exception& error) {
        std::fprintf(stderr, "make_disc: %s\n", error.what());
        return 1;
    }
}

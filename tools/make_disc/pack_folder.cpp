#include "tools/make_disc/pack_folder.h"

#include "runtime/disc/cd_sector.h"
#include "runtime/disc/iso_reader.h"
#include "tools/make_disc/file_system.h"
#include "tools/make_disc/layout.h"
#include "tools/make_disc/streams.h"

#include <algorithm>
#include <cstring>
#include <memory>
#include <set>
#include <stdexcept>

namespace fs = std::filesystem;

const char* const LAYOUT_FILE = "disc.layout";

const char* const LAYOUT_HELP =
    R"(Everything in FOLDER is packed. An optional file in it, disc.layout, describes the rest, one item per line:

  volume NAME                       the volume's name; default: the folder's name
  boot FILE [ARGUMENT]              writes SYSTEM.CNF   tcb=4 event=10 stack=801FFF00 (hexadecimal)
  file FILE                         these files come first, in this order   sector=N sets the position
  stream FILE SOUND.wav ...         sounds that play while the drive reads, each in its own channel
                                    rate=37800 or 18900, channels=2 or 1, speed=2 or 1, number=1, sector=N
  movie FILE FOLDER                 the pictures in the folder, sorted by name
                                    sound=SOUND.wav fps=15 version=2 or 3, and all settings of stream
  audio SOUND.wav                   a CD audio track   pregap=150 (sectors)

FILE is a path on the disc, such as DATA/INTRO.STR. Sounds and pictures can be in the folder or elsewhere; those
used in disc.layout aren't packed as files, nor is anything whose name starts with a dot. Put names that contain
spaces in double quotes. # starts a comment.
)";

namespace {

constexpr u32 SAMPLES_PER_SECTOR = 588;

struct Plan {
    fs::path folder;
    std::string volume;
    std::string program;         // the program that the "boot" line names
    std::vector<DiscFile> files; // in the order of the layout, then the rest
    std::set<fs::path> sources;  // files and folders from which streams, movies and audio tracks are made
    struct AudioTrack {
        fs::path wav;
        u32 pregap;
    };
    std::vector<AudioTrack> audio;

    fs::path source(const std::string& name) {
        const fs::path path = (folder / name).lexically_normal();
        // Other files, such as pipes, may never end.
        if (fs::exists(path) && !fs::is_regular_file(path) && !fs::is_directory(path))
            throw std::runtime_error(path.string() + " isn't a regular file");
        sources.insert(path.has_filename() ? path : path.parent_path());
        return path;
    }
};

// Converts a path in the layout to a path on the disc.
std::string disc_path(const std::string& text) {
    std::string path;
    for (const fs::path& part : fs::path(text)) {
        if (!path.empty()) path += '/';
        path += disc_name(part.string());
    }
    return path;
}

u32 sector_setting(LayoutLine& line) { return static_cast<u32>(line.number("sector", 0, 0, 450000)); }

StreamOptions stream_options(LayoutLine& line) {
    StreamOptions options;
    options.rate = static_cast<u32>(line.number("rate", 37800, 18900, 37800));
    if (options.rate != 37800 && options.rate != 18900) line.fail("rate must be 37800 or 18900");
    options.channels = static_cast<int>(line.number("channels", 2, 1, 2));
    options.speed = static_cast<u32>(line.number("speed", 2, 1, 2));
    options.file = static_cast<u8>(line.number("number", 1, 0, 255));
    return options;
}

std::vector<fs::path> pictures_in(const fs::path& folder, const LayoutLine& line) {
    std::vector<fs::path> pictures;
    std::error_code error;
    for (fs::directory_iterator entry(folder, error), end; !error && entry != end; entry.increment(error))
        if (entry->is_regular_file() && !entry->path().filename().string().starts_with('.')) pictures.push_back(entry->path());
    if (pictures.empty()) line.fail("no pictures in " + folder.string());
    std::sort(pictures.begin(), pictures.end());
    return pictures;
}

// Returns a hexadecimal setting. Refuses invalid ones, because the kernel stops reading at the first wrong digit, which could
// leave the console without threads.
std::string hexadecimal(LayoutLine& line, const std::string& name, const std::string& otherwise) {
    const std::string value = line.text(name, otherwise);
    if (value.empty() || value.size() > 8 || value.find_first_not_of("0123456789ABCDEFabcdef") != std::string::npos)
        line.fail(name + "=" + value + " is invalid");
    return value;
}

void add_boot(Plan& plan, LayoutLine& line) {
    line.expect_words(1, 2);
    std::string path = plan.program = disc_path(line.words[0]);
    std::replace(path.begin(), path.end(), '/', '\\');
    const std::string argument = line.words.size() > 1 ? " " + line.words[1] : "";
    const std::string text = "BOOT = cdrom:\\" + path + ";1" + argument + "\r\nTCB = " + hexadecimal(line, "tcb", "4") +
                             "\r\nEVENT = " + hexadecimal(line, "event", "10") +
                             "\r\nSTACK = " + hexadecimal(line, "stack", "801FFF00") + "\r\n";
    DiscFile file;
    file.path = "SYSTEM.CNF";
    file.bytes.assign(text.begin(), text.end());
    plan.files.push_back(std::move(file));
}

void add_stream(Plan& plan, LayoutLine& line) {
    line.expect_words(2, 33);
    std::vector<Sound> sounds;
    for (size_t i = 1; i < line.words.size(); i++) sounds.push_back(read_wav(plan.source(line.words[i])));
    DiscFile file;
    file.path = disc_path(line.words[0]);
    file.sector = sector_setting(line);
    file.bodies = make_sound_stream(sounds, stream_options(line));
    plan.files.push_back(std::move(file));
}

void add_movie(Plan& plan, LayoutLine& line) {
    line.expect_words(2, 2);
    MovieOptions options;
    options.stream = stream_options(line);
    options.frames_per_second = line.number("fps", 15, 1, 60);
    options.version = static_cast<int>(line.number("version", 2, 2, 3));
    const std::string wav = line.text("sound");
    const Sound sound = wav.empty() ? Sound{} : read_wav(plan.source(wav));
    DiscFile file;
    file.path = disc_path(line.words[0]);
    file.sector = sector_setting(line);
    file.bodies = make_movie(pictures_in(plan.source(line.words[1]), line), wav.empty() ? nullptr : &sound, options);
    plan.files.push_back(std::move(file));
}

void apply(Plan& plan, LayoutLine& line) {
    if (line.keyword == "volume") {
        line.expect_words(1, 1);
        plan.volume = line.words[0];
    } else if (line.keyword == "boot") {
        add_boot(plan, line);
    } else if (line.keyword == "file") {
        line.expect_words(1, 1);
        DiscFile file;
        file.path = disc_path(line.words[0]);
        file.sector = sector_setting(line);
        plan.files.push_back(std::move(file)); // add_folder() fills in the file's content
    } else if (line.keyword == "stream") {
        add_stream(plan, line);
    } else if (line.keyword == "movie") {
        add_movie(plan, line);
    } else if (line.keyword == "audio") {
        line.expect_words(1, 1);
        plan.audio.push_back({plan.source(line.words[0]), static_cast<u32>(line.number("pregap", 150, 0, 4500))});
    } else {
        line.fail("unknown keyword \"" + line.keyword + "\"");
    }
    line.expect_no_more_settings();
}

bool has_content(const DiscFile& file) {
    return !file.host.empty() || !file.bytes.empty() || !file.bodies.empty() || file.path.ends_with('/');
}

// Adds a folder's files. Returns false if it has files, but none that belongs on the disc. The sources of streams, movies and
// audio tracks don't.
bool add_folder(Plan& plan, const fs::path& folder, const std::string& prefix) {
    std::vector<fs::path> entries;
    for (const fs::directory_entry& entry : fs::directory_iterator(folder)) entries.push_back(entry.path());
    std::sort(entries.begin(), entries.end());
    bool anything = entries.empty();
    for (const fs::path& entry : entries) {
        const std::string name = entry.filename().string();
        if (name.starts_with('.') || plan.sources.contains(entry.lexically_normal()) || (prefix.empty() && name == LAYOUT_FILE))
            continue;
        DiscFile file;
        file.path = prefix + disc_name(name);
        if (fs::is_directory(entry)) {
            file.path += '/';
            if (!add_folder(plan, entry, file.path)) continue;
        } else if (fs::is_regular_file(entry)) {
            file.host = entry;
        } else {
            continue;
        }
        anything = true;
        const auto named = std::find_if(plan.files.begin(), plan.files.end(),
                                        [&](const DiscFile& f) { return f.path == file.path && !has_content(f); });
        if (named != plan.files.end())
            named->host = file.host;
        else
            plan.files.push_back(std::move(file));
    }
    return anything;
}

void check_that_files_exist(const Plan& plan) {
    for (const DiscFile& file : plan.files)
        if (!has_content(file)) throw std::runtime_error("there is no file " + file.path);
    const auto is_program = [&](const DiscFile& file) { return file.path == plan.program; };
    if (!plan.program.empty() && std::none_of(plan.files.begin(), plan.files.end(), is_program))
        throw std::runtime_error("there is no file " + plan.program);
}

// Reads audio tracks. Keeps only one of them in memory, because writers read the disc from start to end.
struct AudioReader {
    fs::path loaded;
    std::vector<i16> samples;

    void read(const fs::path& wav, u32 sector, u8* out) {
        if (loaded != wav) {
            samples = convert_sound(read_wav(wav), 44100, 2).samples;
            loaded = wav;
        }
        const size_t begin = std::min(samples.size(), size_t(sector) * SAMPLES_PER_SECTOR * 2);
        const size_t count = std::min<size_t>(samples.size() - begin, SAMPLES_PER_SECTOR * 2);
        std::memset(out, 0, RAW_SECTOR_SIZE);
        std::memcpy(out, samples.data() + begin, count * sizeof(i16));
    }
};

} // namespace

Disc pack_folder(const fs::path& folder, std::vector<std::string>& warnings) {
    if (!fs::is_directory(folder)) throw std::runtime_error(folder.string() + " isn't a folder");
    Plan plan;
    plan.folder = fs::absolute(folder).lexically_normal();
    if (!plan.folder.has_filename()) plan.folder = plan.folder.parent_path();
    plan.volume = plan.folder.filename().string();
    for (LayoutLine& line : read_layout(plan.folder / LAYOUT_FILE)) apply(plan, line);
    add_folder(plan, plan.folder, "");
    check_that_files_exist(plan);
    const auto can_boot = [](const DiscFile& file) { return file.path == "SYSTEM.CNF" || file.path == "PSX.EXE"; };
    if (std::ranges::none_of(plan.files, can_boot))
        warnings.push_back("this disc isn't bootable: disc.layout has no \"boot\" line");

    std::string volume = disc_name(plan.volume);
    std::replace(volume.begin(), volume.end(), '.', '_');
    const auto data = std::make_shared<FileSystem>(volume, std::move(plan.files), warnings);
    Disc disc;
    disc.tracks.push_back({false, 0, data->sector_count()});
    for (const Plan::AudioTrack& track : plan.audio) {
        const Sound sound = read_wav(track.wav);
        const u64 samples = u64(sound.frames()) * 44100 / sound.rate;
        const u32 length = static_cast<u32>((samples + SAMPLES_PER_SECTOR - 1) / SAMPLES_PER_SECTOR);
        disc.tracks.push_back({true, track.pregap, track.pregap + std::max(length, 1u)});
    }
    if (disc.sector_count() > PS1::MAX_DISC_SECTORS)
        throw std::runtime_error("too much data for a disc: " + std::to_string(disc.sector_count()) + " sectors");
    disc.read = [data, audio = plan.audio, tracks = disc.tracks, reader = std::make_shared<AudioReader>()](u32 lba,
                                                                                                           u8* sector) {
        if (lba < tracks[0].count) return data->read(lba, sector);
        u32 at = lba - tracks[0].count;
        size_t track = 1;
        for (; at >= tracks[track].count; track++) at -= tracks[track].count;
        if (at < tracks[track].pregap)
            std::memset(sector, 0, RAW_SECTOR_SIZE);
        else
            reader->read(audio[track - 1].wav, at - tracks[track].pregap, sector);
    };
    return disc;
}

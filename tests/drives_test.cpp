// Plays a game from a drive that answers at once, late, not at all for a while, or with errors for the memory card's folder.
// The game loads, saves, and plays music and movies, and the player changes discs. The game must get the same data as from a
// drive that always answers, in the same order and at the same guest time. The program must also react to keys promptly.
//
// The host's time is simulated: it passes while the program waits, and with each frame. Every run plays the same hundred
// stories. After a change to discs, cards or drives, try a few thousand others:
//     bin/drives_test 1000 5000
#include "common/text.h"
#include "platform/drives.h"
#include "platform/fibers.h"
#include "platform/files.h"
#include "runtime/devices/memcard/memcard.h"
#include "runtime/devices/spu/spu.h"
#include "runtime/frame/pause.h"
#include "runtime/gpu/gpu.h"
#include "runtime/menu/disc_tray.h"
#include "runtime/reports/quit.h"
#include "runtime/window/window.h"
#include "tests/cdrom_rig.h"
#include "tests/sio_rig.h"
#include "tests/spu_rig.h"
#include "tools/make_disc/streams.h"

#include <cstdarg>
#include <fcntl.h>
#include <fmt/format.h>
#include <gtest/gtest.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <sys/time.h>
#include <sys/wait.h>

namespace fs = std::filesystem;
using drive::Bytes;

namespace {

constexpr u64 MS = 1000000, SECOND = 1000 * MS;
// How long the program keeps trying to write to a card that returns errors, and how long it may run after it was closed.
constexpr u64 PATIENCE = 15 * SECOND;

// --- Time, and the drive in it ---

struct Nap {
    u64 begin, end;  // the drive doesn't work between these times
    bool has_errors; // true if the drive answers with errors for the card, false if it doesn't answer
};
std::vector<Nap> g_naps;
std::string g_drive; // a folder that stands for the drive
u64 g_now;           // simulated time in ns, for the story's thread only; 0 for real time

const Nap* current_nap() {
    const auto nap = std::ranges::find_if(g_naps, [](const Nap& n) { return n.begin <= g_now && g_now < n.end; });
    return nap == g_naps.end() ? nullptr : &*nap;
}

// A request to the drive, which continues when the drive answers. In the program, each request has a thread of its own. Here,
// only one request runs at a time.
struct Asker {
    int id;
    std::function<void()> work;
    PsxFiber *own = nullptr, *others = nullptr;
    u64 wakes = 0;
    u64 steps = 0;
    bool is_done = false;

    void sleep_until(u64 time) {
        wakes = time;
        psx_fiber_switch(others);
    }
};
std::vector<std::shared_ptr<Asker>> g_askers;
Asker* g_asking;              // the running request; null while the program itself runs
thread_local bool t_is_story; // false if the current thread isn't part of the story

std::shared_ptr<Asker> find_asker(int id) {
    const auto found = std::ranges::find(g_askers, id, [](const auto& asker) { return asker->id; });
    return found == g_askers.end() ? nullptr : *found;
}

void go_on(std::shared_ptr<Asker> asker) {
    Asker* const before = std::exchange(g_asking, asker.get());
    asker->steps++;
    asker->others = psx_fiber_current();
    psx_fiber_switch(asker->own);
    g_asking = before;
    if (!asker->is_done) return;
    psx_fiber_destroy(asker->own);
    std::erase(g_askers, asker);
}

void pass_time(u64 until) {
    while (!g_askers.empty()) {
        const auto next = *std::ranges::min_element(g_askers, {}, [](const auto& asker) { return asker->wakes; });
        if (next->wakes > until) break;
        g_now = std::max(g_now, next->wakes);
        go_on(next);
    }
    g_now = std::max(g_now, until);
}

void sleep_until(u64 time) { g_asking ? g_asking->sleep_until(time) : pass_time(time); }

// Called before each file access: waits until the drive answers. Returns false if the access fails.
bool wait_for_drive(const std::string& path) {
    if (!t_is_story || !current_nap()) return true;
    std::error_code ignored;
    const fs::path file = fs::canonical(path, ignored);
    if (!file.native().starts_with(g_drive)) return true;
    while (const Nap* nap = current_nap()) {
        if (nap->has_errors) return file.parent_path() != g_drive || (errno = EIO, false);
        sleep_until(nap->end);
    }
    return true;
}
bool wait_for_drive(int file) {
    return !t_is_story || !current_nap() || wait_for_drive("/proc/self/fd/" + std::to_string(file));
}

} // namespace

void DriveQuestion::begin(std::function<void()> work) {
    constexpr size_t STACK = 1 << 20;
    static int s_count;
    const auto run = [](void* asker) {
        static_cast<Asker*>(asker)->work();
        static_cast<Asker*>(asker)->work = {};
        static_cast<Asker*>(asker)->is_done = true;
        static_cast<Asker*>(asker)->sleep_until(0);
    };
    const auto asker = std::make_shared<Asker>(Asker{++s_count, std::move(work)});
    asker->own = psx_fiber_create(STACK, run, asker.get());
    clock_ = asker->id;
    worked_ns_ = 0;
    g_askers.push_back(asker);
    g_now += MS; // the drive may fall asleep between two requests
    go_on(asker);
}
bool DriveQuestion::is_open() const { return find_asker(clock_) != nullptr; }
bool DriveQuestion::wait() {
    constexpr u64 STEP = 10 * MS;
    for (const u64 end = g_now + SECOND; is_open() && g_now < end;) sleep_until(std::min(end, g_now + STEP));
    return !is_open();
}
bool DriveQuestion::is_blocked() {
    const auto asker = find_asker(clock_);
    const u64 steps = asker ? asker->steps : 0;
    return std::exchange(worked_ns_, steps) == steps;
}
bool DriveQuestion::ask(std::function<void()> work) {
    begin(std::move(work));
    return wait();
}

extern "C" int clock_gettime(clockid_t clock, timespec* to) noexcept {
    if (clock != CLOCK_MONOTONIC || !t_is_story || !g_now) return int(syscall(SYS_clock_gettime, clock, to));
    return *to = {time_t(g_now / SECOND), long(g_now % SECOND)}, 0;
}
extern "C" int clock_nanosleep(clockid_t, int, const timespec* until, timespec*) {
    return sleep_until(u64(until->tv_sec) * SECOND + u64(until->tv_nsec)), 0;
}
extern "C" int open(const char* path, int flags, ...) {
    va_list more;
    va_start(more, flags);
    const mode_t mode = va_arg(more, mode_t);
    va_end(more);
    return wait_for_drive(path) ? int(syscall(SYS_openat, AT_FDCWD, path, flags, mode)) : -1;
}
extern "C" int stat(const char* path, struct stat* to) noexcept {
    return wait_for_drive(path) ? int(syscall(SYS_newfstatat, AT_FDCWD, path, to, 0)) : -1;
}
extern "C" ssize_t read(int file, void* to, size_t size) {
    return wait_for_drive(file) ? syscall(SYS_read, file, to, size) : -1;
}
extern "C" ssize_t pread(int file, void* to, size_t size, off_t at) {
    return wait_for_drive(file) ? syscall(SYS_pread64, file, to, size, at) : -1;
}
extern "C" ssize_t pwrite(int file, const void* from, size_t size, off_t at) {
    const bool answers = wait_for_drive(file);
    if (t_is_story) g_now += MS; // the drive may fall asleep right after a write
    return answers ? syscall(SYS_pwrite64, file, from, size, at) : -1;
}

namespace {

// --- Stories ---

constexpr const char* IMAGES[] = {"one.cue", "tracks.cue", "user data.iso", "packed.chd", "user data.chd", "elsewhere.cue"};
constexpr u32 DATA_LBA = 100, DATA_SECTORS = 400, FILM_LBA = 600, FILM_SECTORS = 300;

enum Kind { LOADS, LOADS_WHOLE_SECTORS, PLAYS_MUSIC, PLAYS_FILM, SAVES, CHANGES_DISC, KINDS };
constexpr const char* WORDS[KINDS] = {"loads", "loads whole sectors", "plays music", "plays a film", "saves", "changes discs"};

struct Event {
    Kind kind;
    u32 where, count;
    bool is_done; // false if a change of discs has failed
};

struct Story {
    const char* image;
    std::vector<Event> events;
    std::vector<Nap> naps;
};

Story make_story(int seed) {
    constexpr int LENGTH = 12, NAPS = 12;
    constexpr u64 LONG_MS[] = {50, 700, 1500, 3000, 8000, 30000};
    std::mt19937 random{u32(seed)};
    const auto below = [&](size_t n) { return u32(random() % n); };
    Story story = {IMAGES[size_t(seed) % std::size(IMAGES)], {}, {}};
    for (int i = 0; i < LENGTH; i++) story.events.push_back({Kind(below(KINDS)), below(250), 1 + below(50), true});
    for (u64 i = 0, at = SECOND; i < NAPS; i++) {
        const u64 begin = at + (300 + below(3000)) * MS;
        at = begin + LONG_MS[below(std::size(LONG_MS))] * MS;
        story.naps.push_back({begin, at, at - begin < PATIENCE && below(3) == 0});
    }
    return story;
}

std::string words(const Story& story) {
    std::string text = story.image;
    for (const Event& event : story.events)
        text += fmt::format("\nthe game {} {}, {}", WORDS[event.kind], event.where, event.count);
    for (const Nap& nap : story.naps)
        text += fmt::format("\n{} from {} to {} ms", nap.has_errors ? "errors" : "no answer", nap.begin / MS, nap.end / MS);
    return text;
}

// --- Discs ---

Disc make_disc(u32 number, bool has_film) {
    const std::string settings = number == 1 ? "BOOT = cdrom:\\SLUS_123.45;1\r\n" : "BOOT = cdrom:\\SLES_123.45;1\r\n";
    DiscFile data = memory_file("DATA.BIN", noise(DATA_SECTORS * 2048, number)), film;
    data.sector = DATA_LBA;
    film.path = "FILM.STR";
    film.sector = FILM_LBA;
    for (u32 i = 0; i < FILM_SECTORS; i++) {
        u8 body[SECTOR_BODY_SIZE];
        const bool is_audio = i % 8 == 7;
        const Bytes content = noise(FORM2_SIZE, number * 1000 + i);
        is_audio ? make_form2_body(body, {1, 0, 0x64, 1}, content.data())
                 : make_form1_body(body, {1, 0, 0x48, 0}, content.data());
        film.bodies.insert(film.bodies.end(), body, body + sizeof body);
    }
    std::vector<DiscFile> files = {memory_file("SYSTEM.CNF", {settings.begin(), settings.end()}), data};
    if (has_film) files.push_back(film);
    std::vector<std::string> warnings;
    const auto system = std::make_shared<FileSystem>("DISC", files, warnings);
    Disc disc = small_disc();
    const u32 before = disc.tracks[0].count;
    disc.tracks[0].count = system->sector_count();
    disc.read = [system, small = disc.read, before](u32 lba, u8* sector) {
        lba < system->sector_count() ? system->read(lba, sector) : small(lba - system->sector_count() + before, sector);
    };
    return disc;
}

// Writes an image that stores only the user data of the data track's sectors, as some images do.
void write_user_chd(const Disc& disc, const fs::path& path) {
    Disc cut = disc;
    cut.read = [&](u32 lba, u8* sector) {
        disc.read(lba, sector);
        if (lba < disc.tracks[0].count) std::copy_n(sector + 24, 2048, sector);
    };
    write_chd(cut, path, {{}, 8});
    std::string image = read_all(path);
    image.replace(image.find("MODE2_RAW"), 9, "MODE1    ");
    std::ofstream(path, std::ios::binary) << image;
}

void write_images(const fs::path& folder) {
    for (const u32 number : {1, 2}) {
        const fs::path drive = folder / "drive" / std::to_string(number), here = folder / "here" / std::to_string(number);
        for (const fs::path& made : {drive, here}) fs::create_directories(made);
        const Disc with_film = make_disc(number, true), without = make_disc(number, false);
        write_cue(with_film, drive / "one.cue");
        write_cue(with_film, drive / "tracks.cue", true);
        write_iso(without, drive / "user data.iso");
        write_chd(with_film, drive / "packed.chd");
        write_user_chd(without, drive / "user data.chd");
        fs::copy_file(drive / "one.cue", here / "elsewhere.cue");
        fs::create_symlink(drive / "one.bin", here / "one.bin");
    }
}

// --- The player ---

fs::path g_folder;
char* g_fault; // shared with the process that plays the story
const Event* g_event;
u64 g_last_heard;

[[noreturn]] void fail(const std::string& fault) {
    snprintf(g_fault, 400, "%s, while the game %s", fault.c_str(), g_event ? WORDS[g_event->kind] : "starts");
    _exit(0);
}

void check_key_latency() {
    constexpr u64 LONGEST = 2 * SECOND + SECOND / 10;
    if (g_now - g_last_heard > LONGEST && !session_quit_requested())
        fail(fmt::format("no key was heard for {} ms", (g_now - g_last_heard) / MS));
    g_last_heard = g_now;
}

// --- The game ---

using Heard = std::vector<std::string>;
Heard g_heard;
PsxSha256Ctx g_sound;

void note(const drive::Said& said) { g_heard.push_back(testing::PrintToString(said)); }
void note(const Bytes& bytes) { g_heard.push_back(sha256_text(bytes)); }

void tell_drive(u8 command, const Bytes& parameters = {}) {
    drive::send(command, parameters);
    note(drive::listen());
}

void load(const Event& event, u8 mode, u32 lba, u32 bytes) {
    tell_drive(drive::SET_MODE, {mode});
    tell_drive(drive::SET_LOCATION, drive::disc_time(lba));
    tell_drive(drive::READ);
    for (u32 i = 0; i < event.count; i++) {
        note(drive::listen());
        note(drive::take_sector(bytes));
    }
    tell_drive(drive::PAUSE);
    note(drive::listen());
}

void play_music(const Event& event) {
    tell_drive(drive::SET_MODE, {drive::REPORT});
    tell_drive(drive::PLAY, {u8(2 + event.where % 2)});
    for (u32 i = 0; i < event.count / 4; i++) note(drive::listen());
    tell_drive(drive::PAUSE);
    note(drive::listen());
}

bool save(const Event& event) {
    bool is_whole = true;
    for (u32 frame = 64 + event.where; frame < 64 + event.where + event.count / 4; frame++) {
        const Bytes answers = port::exchange(port::write_command(frame, u8(event.count))).answers;
        note(answers);
        const bool is_saved = answers.back() == 'G';
        is_whole &= is_saved;
        std::vector<u8> card;
        t_is_story = false; // the test itself reads the card here
        read_file(g_drive + "/card1.mcd", card, CARD_BYTES);
        t_is_story = true;
        const bool is_there = card.size() == CARD_BYTES && card[frame * CARD_FRAME_BYTES + 5] == u8(event.count);
        if (is_saved && !is_there) fail(fmt::format("frame {} was told to be saved, but isn't", frame));
        note(port::exchange(port::read_command(frame)).answers);
    }
    return is_whole;
}

// The player tries to change discs a few times. That may fail while the drive doesn't answer, but must have no other effect.
void change_disc(Event& event) {
    const int disc = 3 - cdrom_disc_selected();
    if (!event.is_done) return;
    event.is_done = false;
    for (u32 tries = 0; tries < 1 + event.count % 5 && !event.is_done; tries++) {
        check_key_latency();
        event.is_done = psx_disc_tray_cycle(disc, DISC_TRAY_MENU) == DISC_TRAY_OK;
        check_key_latency();
        pass_time(g_now + SECOND);
    }
    if (!event.is_done) return;
    note(drive::listen());
    psx_advance_cycles(3 * CYCLES_PER_SECOND);
    for (const u8 question : {drive::GET_STATUS, drive::GET_ID, drive::GET_LAST_TRACK}) tell_drive(question);
    note(drive::listen());
}

void play(Event& event) {
    g_event = &event;
    switch (event.kind) {
    case LOADS: return load(event, drive::DOUBLE_SPEED, DATA_LBA + event.where, 2048);
    case LOADS_WHOLE_SECTORS: return load(event, drive::DOUBLE_SPEED | drive::WHOLE_SECTOR, DATA_LBA + event.where, 2060);
    case PLAYS_MUSIC: return play_music(event);
    case PLAYS_FILM:
        tell_drive(drive::SET_FILTER, {1, 0});
        return load(event, drive::DOUBLE_SPEED | drive::SOUND | drive::FILTER, FILM_LBA + event.where, 2048);
    case SAVES: save(event); return;
    default: return change_disc(event);
    }
}

// Plays a story. Returns everything that the game got from the drive and its cards, and a digest of the sound.
Heard play(Story& story, const std::vector<Nap>& naps) {
    g_naps.clear();
    pass_time(g_now + 1000 * SECOND); // lets the requests of the previous run finish
    g_naps = naps;
    g_now = g_last_heard = SECOND;
    g_event = nullptr;
    g_heard.clear();
    psx_sha256_init(&g_sound);
    std::string discs[2];
    for (const int i : {0, 1}) {
        const fs::path file = std::to_string(i + 1) + "/" + story.image;
        discs[i] = fs::exists(g_folder / "here" / file) ? g_folder / "here" / file : g_folder / "drive" / file;
    }
    const char* const paths[] = {discs[0].c_str(), discs[1].c_str()};
    drive::power_on(discs[0]);
    cdrom_disc_roster_set(paths, 2, 1);
    Bytes card(CARD_BYTES);
    memcard_format(card.data());
    write_file_fast(g_drive + "/card1.mcd", card.data(), card.size());
    const MemcardChoice cards[] = {{nullptr, true}, {nullptr, false}};
    memcard_init_slots(g_drive.c_str(), cards);
    gpu_set_vblank_callback([] {
        check_key_latency();
        pass_time(g_now + SECOND / 60);
    });
    for (u32 volume : {spu_rig::MAIN_LEFT, spu_rig::MAIN_RIGHT}) spu_write(volume, 0x3FFF);
    for (u32 volume : {spu_rig::CD_LEFT, spu_rig::CD_RIGHT}) spu_write(volume, 0x7FFF);
    spu_write(spu_rig::CONTROL, 0xC001);
    spu_set_pcm_overlay(
        [](i16* frames, int count) { psx_sha256_update(&g_sound, reinterpret_cast<u8*>(frames), size_t(count) * 4); });
    for (Event& event : story.events) play(event);
    psx_advance_cycles(CYCLES_PER_SECOND);
    spu_catch_up();
    Bytes sound(32);
    psx_sha256_final(&g_sound, sound.data());
    note(sound);
    return g_heard;
}

// Closes the program while the game saves and the drive sleeps. The drive gets some time to wake up. After that, the program
// ends in any case.
void close_program(const Story& story) {
    constexpr u64 REST = 2 * SECOND;
    constexpr Event SAVE = {SAVES, 10, 24, true};
    const u64 begin = g_now, nap = story.naps[0].end - story.naps[0].begin;
    g_event = &SAVE;
    port::exchange(port::read_command(0));                          // games read a card before they save
    const u64 asleep = begin + story.naps[0].begin % (SECOND / 10); // the drive may fall asleep in the middle of a frame
    g_naps = {{asleep, asleep + nap, story.naps[0].has_errors}};
    session_quit("test");
    const bool is_saved = save(SAVE);
    if (nap < PATIENCE && !is_saved) fail("the program was closed and didn't wait for the drive");
    if (g_now - begin > PATIENCE + REST) fail("the program was closed and didn't end");
}

[[noreturn]] void tell_here(Story story) {
    constexpr itimerval ENDLESS = {{}, {100, 0}}; // seconds of CPU time; with sanitizers, a story may need 10
    signal(SIGVTALRM, [](int) { fail("the program goes round in circles"); });
    setitimer(ITIMER_VIRTUAL, &ENDLESS, nullptr);
    t_is_story = true;
    psx_fiber_convert_thread();
    drives_must_answer();
    g_headless = true;
    g_cdrom_wait_for_file = host_pause_loops;
    g_memcard_wait_for_drive = host_wait_for_card;
    g_host_pause_round = check_key_latency;
    const Heard late = play(story, story.naps), in_time = play(story, {});
    for (size_t i = 0; i < std::max(late.size(), in_time.size()); i++)
        if (i >= late.size() || i >= in_time.size() || late[i] != in_time[i])
            fail(fmt::format("the game heard {} instead of {} ({} of {})", i < late.size() ? late[i] : "nothing",
                             i < in_time.size() ? in_time[i] : "nothing", i, in_time.size()));
    close_program(story);
    _exit(0);
}

// Plays a story in a process of its own. Returns what went wrong, or "" if everything was right.
std::string play_story(const Story& story) {
    *g_fault = 0;
    const pid_t program = fork();
    if (program == 0) tell_here(story);
    int end = 0;
    waitpid(program, &end, 0);
    return *g_fault ? g_fault : end ? fmt::format("the program crashed: {}", end) : "";
}

int g_first = 1, g_last = 100; // first and last story; can be set on the command line

TEST(Drives, SlowOnesDontChangeTheGame) {
    const TempFolder folder;
    g_folder = fs::canonical(folder.path);
    g_drive = g_folder / "drive";
    g_fault = static_cast<char*>(mmap(nullptr, 400, PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0));
    write_images(g_folder);
    for (int seed = g_first; seed <= g_last; seed++) {
        const Story story = make_story(seed);
        const std::string fault = play_story(story);
        EXPECT_EQ(fault, "") << "story " << seed << ": " << words(story);
    }
}

} // namespace

int main(int argc, char** argv) {
    testing::InitGoogleTest(&argc, argv);
    if (argc == 3) g_first = std::atoi(argv[1]), g_last = std::atoi(argv[2]);
    return RUN_ALL_TESTS();
}

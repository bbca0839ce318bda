// Tests that saved games survive whatever happens to them.
//
// A game saves in several ways. Meanwhile, the player saves and loads states and rewinds, another game writes to the same card,
// the drive is full or disconnected, and the program is closed or killed. All of this happens in random order and at random
// times. A model knows what must be on the cards. If a story fails, it is reduced to the events that matter.
//
// Every run plays the same hundred stories. After a change to cards or states, try a few thousand others:
//     bin/saves_test 1000 5000
#include "openbios_symbols.h"
#include "platform/files.h"
#include "platform/shared_files.h"
#include "runtime/core/dispatch.h"
#include "runtime/core/run_loop.h"
#include "runtime/devices/memcard/memcard.h"
#include "runtime/devices/sio/pads.h"
#include "runtime/devices/sio/sio_debug.h"
#include "runtime/diagnostics/guest_tty.h"
#include "runtime/disc/exe_file.h"
#include "runtime/frame/frame.h"
#include "runtime/frame/state_hooks.h"
#include "runtime/gpu/gpu.h"
#include "runtime/host/machine.h"
#include "runtime/host/program/start_steps.h"
#include "runtime/host/run_exit.h"
#include "runtime/memory/memory.h"
#include "runtime/reports/quit.h"
#include "runtime/state/rewind.h"
#include "tests/temp_folder.h"

#include <array>
#include <atomic>
#include <cerrno>
#include <csignal>
#include <cstring>
#include <fcntl.h>
#include <fmt/format.h>
#include <gtest/gtest.h>
#include <random>
#include <semaphore.h>
#include <set>
#include <sys/file.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

namespace fs = std::filesystem;

namespace {

// --- Stories ---

// The ways in which guest/tests/many_saves.c can save. Each has a save of its own.
enum Way { BY_ANOTHER_GAME, AT_ONCE, SLOWLY, IN_TWO_BLOCKS, AS_A_NEW_FILE, ON_BOTH_CARDS, BY_FRAMES, WAYS, LOAD = 0x80 };
constexpr struct {
    const char *name, *file;
} WAY[WAYS] = {{"by another game", "OTHER"}, {"at once", "ONCE"},       {"slowly", "SLOWLY"},   {"in two blocks", "TWO"},
               {"as a new file", "ANEW"},    {"on both cards", "BOTH"}, {"by frames", "FRAMES"}};

enum Kind {
    GAME_SAVES,
    GAME_LOADS,
    KEEP_STATE,
    LOAD_STATE,
    REWIND,
    OTHER_GAME_SAVES,
    PUT_COPY_BACK,
    PUT_COPY_IN_PLACE,
    DRIVE_GOES,
    DRIVE_RETURNS,
    DISK_IS_FULL,
    DISK_IS_READ_ONLY,
    CARDS_ARE_HELD,
    DISK_IS_WELL,
    CLOSE,
    EXCHANGE_CARD,
    KILL,
    KILL_IN_WRITING,
    KINDS
};
constexpr struct {
    int likely;
    const char* words;
} KIND[KINDS] = {
    {36, "the game saves {number} {way}"},
    {6, "the game loads what it saved {way}"},
    {14, "a state is kept in slot {slot}"},
    {18, "the state in slot {slot} is loaded"},
    {12, "the player goes {steps} moments back"},
    {6, "another game saves {number} on the first card"},
    {5, "a copy of the first card, from before the latest save, replaces it"},
    {3, "a copy of the first card, from before the latest save, is written over it"},
    {4, "the drive is unmounted"},
    {6, "the drive is mounted again"},
    {3, "the disk is full"},
    {3, "the disk can't be written"},
    {1, "another program holds the cards"},
    {7, "the disk is well again"},
    {9, "the program is closed and started again"},
    {3, "the program is closed, and started with another first card"},
    {3, "the program is killed and started again"},
    {3, "the program is killed {steps} writes later and started again"},
};

struct Event {
    Kind kind;
    int number; // identifies a save within the story
    Way way;
    int slot, steps;
    // Frames since the previous event, or 0 to wait until the game and the program are idle.
    int wait;
};
using Story = std::vector<Event>;

std::string words(const Event& event) {
    const std::string what =
        fmt::format(fmt::runtime(KIND[event.kind].words), fmt::arg("number", event.number),
                    fmt::arg("way", WAY[event.way].name), fmt::arg("slot", event.slot + 1), fmt::arg("steps", event.steps));
    return (event.wait ? fmt::format("{} frames later ", event.wait) : "then ") + what + "\n";
}

// The game in a story only uses two of these ways, so that it returns to the same saves.
Story make_story(int seed) {
    constexpr int LENGTH = 14;
    std::mt19937 random{u32(seed)};
    const auto below = [&](int n) { return int(random() % u32(n)); };
    int all = 0;
    for (const auto& kind : KIND) all += kind.likely;
    const int ways[] = {1 + below(WAYS - 1), 1 + below(WAYS - 1)};
    Story story;
    for (int number = 1; number <= LENGTH; number++) {
        int kind = 0, at = below(all);
        while (at >= KIND[kind].likely) at -= KIND[kind++].likely;
        if (number > 1 && below(6) == 0) kind = story.back().kind; // repeated, as players do to be safe
        Event event = {Kind(kind), number, Way(ways[below(2)]), below(2), 1 + below(6), 1 + below(20)};
        if (below(3) == 0) event.wait = 0;
        story.push_back(event);
    }
    return story;
}

// --- What is on a card ---

// The content of a save: the number that fills each of its frames. A save has four frames in each of up to two blocks. All
// numbers are 0 if there is no save.
using Frames = std::array<u8, 8>;
using Content = std::array<Frames, WAYS>;

constexpr u8 FIRST = 0x51, UNEVEN = 0xFE, NEVER_WRITTEN = 0xFF;
constexpr u32 BLOCKS = 15, BLOCK_FRAMES = 64, SAVE_FRAMES = 4;

u8* frame_of(std::vector<u8>& card, u32 frame) { return &card[frame * CARD_FRAME_BYTES]; }

u32 find_block(std::vector<u8>& card, const char* name) {
    for (u32 block = 1; block <= BLOCKS; block++) {
        const u8* entry = frame_of(card, block);
        if (entry[0] == FIRST && !strcmp(reinterpret_cast<const char*>(entry + 10), name)) return block;
    }
    return 0;
}

bool is_whole(const Frames& save) { return std::ranges::count(save, save[0]) == i64(save.size()); }
std::string text(const Frames& save) {
    return is_whole(save) ? std::to_string(save[0]) : fmt::format("{}", fmt::join(save, "+"));
}

Content read_content(const fs::path& file) {
    std::vector<u8> card;
    Content content = {};
    if (read_file(file, card, 1 << 20) != FileRead::ok || card.size() < CARD_BYTES) return content;
    for (int way = 0; way < WAYS; way++) {
        Frames& save = content[way];
        u32 block = find_block(card, WAY[way].file);
        const bool is_unnamed = !block && way == AS_A_NEW_FILE;
        if (is_unnamed) block = find_block(card, "NEW"); // the game looks there, too
        if (!block) continue;
        const u32 next = way == IN_TWO_BLOCKS ? frame_of(card, block)[8] + 1u : block;
        for (u32 i = 0; i < save.size(); i++) {
            const u8* frame = frame_of(card, (i < SAVE_FRAMES ? block : next) * BLOCK_FRAMES + i % SAVE_FRAMES);
            save[i] = std::count(frame, frame + CARD_FRAME_BYTES, frame[0]) == i64(CARD_FRAME_BYTES) ? frame[0] : UNEVEN;
        }
        if (is_unnamed && (!is_whole(save) || save[0] == NEVER_WRITTEN)) save = {}; // the file's first save was never completed
    }
    return content;
}

// --- The world, which outlives the program ---

enum Disk { WELL, FULL, READ_ONLY, HELD };

// What the game was told to do. `buttons` becomes 0 once that is done.
struct Task {
    u32 buttons;
    bool has_begun;     // has accessed its card
    bool was_disturbed; // something has happened that may make the save fail
    bool was_exchanged; // the card was exchanged, so the save may be on either one
    // Set if the task comes from a loaded state, whose guest may have finished it just before.
    bool may_be_done;

    int way() const { return int(buttons >> 8); }
    int number() const { return int(buttons & 0xFF); }
    bool saves() const { return buttons && !(way() & LOAD); }
};

struct StateSlot {
    bool is_kept, is_being_written;
    bool may_be_newer; // the program was killed while it wrote this state
    u32 stamp;         // STAMP of the state's guest
};

constexpr int CARDS = 3, SLOTS = 2;
constexpr const char* CARD_FILES[CARDS] = {"card1.mcd", "card2.mcd", "other.mcd"};

enum Program { PLAYER, OTHER, PROGRAMS }; // OTHER runs another game, on the first of the cards

struct World {
    size_t next; // number of the next event
    bool is_over;
    Content cards[CARDS], copy;
    int first_card;
    bool was_exchanged; // whether the player has ever exchanged the card
    Task tasks[PROGRAMS];
    sem_t turns[PROGRAMS]; // only one program runs at a time
    StateSlot slots[SLOTS];
    Disk disk;
    bool is_away;    // the drive with cards and states is disconnected
    int writes_left; // writes until the program is killed; 0 if it won't be
    u32 writes;
    char fault[400];

    bool is_well() const { return !is_away && disk == WELL; }
    const Task* who_writes(int card, int way) const {
        const Program program = way == BY_ANOTHER_GAME ? OTHER : PLAYER;
        const bool is_there = program == OTHER ? card == 0 : card == first_card || (way == ON_BOTH_CARDS && card == 1);
        return is_there && tasks[program].saves() && tasks[program].way() == way ? &tasks[program] : nullptr;
    }
};
World* g_world; // shared by all programs
Program g_program;
Task& task() { return g_world->tasks[g_program]; }

fs::path g_folder, g_drive, g_mount_point;

fs::path card_path(int card) { return g_drive / CARD_FILES[card]; }

void mount(bool is_there) {
    fs::remove(g_folder / "drive");
    fs::create_directory_symlink(is_there ? g_drive : g_mount_point, g_folder / "drive");
    g_world->is_away = !is_there;
}

// --- What the model expects of the program ---

[[noreturn]] void fail(const std::string& fault) {
    snprintf(g_world->fault, sizeof g_world->fault, "%s", fault.c_str());
    sem_post(&g_world->turns[PLAYER]);
    _exit(0);
}

// Checks the cards. Between two saves, nothing may have changed. During a save, only what it writes may have changed.
void look_at_cards() {
    const World& world = *g_world;
    for (int card = 0; card < CARDS; card++) {
        const Content now = read_content(card_path(card));
        for (int way = 0; way < WAYS; way++) {
            const Frames &save = now[way], &before = world.cards[card][way];
            if (save == before) continue;
            const Task* const writer = world.who_writes(card, way);
            bool fits = writer;
            if (writer && before[0]) {
                fits &= way != AS_A_NEW_FILE || is_whole(save);
                for (size_t i = 0; i < save.size(); i++) fits &= save[i] == before[i] || save[i] == writer->number();
            }
            if (!fits)
                fail(fmt::format("{}: what was saved {} is {} instead of {}", CARD_FILES[card], WAY[way].name, text(save),
                                 text(before)));
        }
    }
    if (read_content(g_drive / "copy") != world.copy) fail("the copy of a card has changed");
}

void take_cards_as_they_are() {
    for (int card = 0; card < CARDS; card++) g_world->cards[card] = read_content(card_path(card));
}

// Checks that a save that is being written is whole, or the same as before.
void expect_whole_save(const char* after) {
    const int way = task().way();
    for (int card = 0; card < CARDS && task().saves() && !task().was_disturbed; card++) {
        const Frames save = read_content(card_path(card))[way];
        if (g_world->who_writes(card, way) && !is_whole(save) && save != g_world->cards[card][way])
            fail(fmt::format("{}: save {} was cut short by {}: {}", CARD_FILES[card], task().number(), after, text(save)));
    }
}

void game_has_found(int way, int number) {
    const Frames& save = g_world->cards[g_world->first_card][way];
    const int expected = is_whole(save) ? save[0] : -1;
    const bool is_known = !g_world->is_away && !task().was_exchanged && (save[0] || way != AS_A_NEW_FILE);
    if (number != expected && is_known)
        fail(fmt::format("the game finds {} {} instead of {}", number, WAY[way].name, expected));
    if (!task().saves()) task() = {};
}

void game_has_saved(int way, int number, bool well) {
    for (int card = 0; card < CARDS && well; card++) {
        const Frames save = read_content(card_path(card))[way], &before = g_world->cards[card][way];
        const bool is_there = is_whole(save) && save[0] == number;
        if (!is_there && g_world->who_writes(card, way) && !(task().was_exchanged && save == before))
            fail(fmt::format("{}: save {} was told to be there, but it's {}", CARD_FILES[card], number, text(save)));
    }
    if (!task().saves() || number != task().number()) return; // a loaded state's guest has finished its own save
    if (!well && !task().was_disturbed) fail(fmt::format("save {} failed without a reason", number));
    take_cards_as_they_are();
    task() = {};
}

// --- The program ---

enum : u32 { STAMP = 0x80180000, TASK = STAMP + 4 }; // memory that the game doesn't use

const Story* g_story;
int g_frames; // frames since the last event
u32 g_stamp, g_moved_before, g_unanswered_before, g_writes_seen;
bool g_is_rewinding, g_is_state_disturbed;

u32 frames_moved() { return sio_debug_stats().card_reads_done + sio_debug_stats().card_writes; }
// Returns the number of requests that no card has answered. A card that is inserted while the game saves may take a while to
// answer.
u32 unanswered() { return sio_debug_stats().card_probes - sio_debug_stats().card_answers; }

void begin_task(u32 buttons) {
    task() = {};
    task().buttons = buttons;
    g_moved_before = frames_moved();
    g_unanswered_before = unanswered();
    sio_set_pad_state_slot(0, u16(~buttons));
}

void guest_was_replaced() {
    expect_whole_save("a state");
    look_at_cards();
    take_cards_as_they_are();
    begin_task(psx_read_word(TASK));
    task().was_disturbed = true; // the card may already contain this very save
    task().may_be_done = true;
}

void state_is_done(bool is_load, int slot, const char* failure) {
    StateSlot& kept = g_world->slots[slot];
    g_is_state_disturbed |= !g_world->is_well();
    if (!is_load) kept.is_being_written = false;
    if (failure && !g_is_state_disturbed && (!is_load || kept.is_kept))
        fail(fmt::format("the state in slot {} can't be {}: {}", slot + 1, is_load ? "loaded" : "kept", failure));
    if (failure) return;
    if (!is_load && !fs::exists(g_drive / fs::path(savestate_slot_path(slot)).lexically_relative(g_folder / "drive")))
        fail(fmt::format("the state in slot {} was told to be there, but isn't", slot + 1));
    const u32 stamp = psx_read_word(STAMP);
    if (is_load && stamp != kept.stamp && !kept.may_be_newer) fail(fmt::format("slot {} has another state", slot + 1));
    kept = {true, false, false, stamp};
}

const StateHooks STATE_HOOKS = {state_is_done, state_is_done,
                                [] {
                                    FRONTEND_STATE_HOOKS.loaded();
                                    guest_was_replaced();
                                },
                                [] {
                                    FRONTEND_STATE_HOOKS.rb_snap_loaded();
                                    g_is_rewinding = false;
                                    guest_was_replaced();
                                }};

void rewind(int steps) {
    if (!psx_rewind_snap_count()) return;
    u64 now = 1000;
    const auto press = [&](bool left, bool accept) {
        psx_rewind_nav_held(left, false, accept, false, now += 20);
        psx_rewind_nav_held(false, false, false, false, now += 20);
    };
    psx_rewind_toggle();
    press(false, false);
    for (int i = 0; i < steps; i++) press(true, false);
    press(false, true);
    g_is_rewinding = true;
}

void give_turn(Program program) {
    sem_post(&g_world->turns[program]);
    sem_wait(&g_world->turns[g_program]);
    if (*g_world->fault) _exit(0);
}

void put_copy_back(bool in_place) {
    if (!g_world->is_well()) return;
    std::vector<u8> copy;
    read_file(g_drive / "copy", copy, 1 << 20);
    const fs::path card = card_path(g_world->first_card);
    if (in_place)
        std::ofstream(card, std::ios::in | std::ios::binary)
            .write(reinterpret_cast<const char*>(copy.data()), i64(copy.size()));
    else
        write_file_fast(card, copy.data(), copy.size());
    g_world->cards[g_world->first_card] = g_world->copy;
    g_world->was_exchanged = true;
    for (Task& task : g_world->tasks) task.was_exchanged = true;
}

// Copies or links the first card's file, because some players keep it under a second name.
void copy_first_card(bool by_link) {
    const fs::path card = card_path(g_world->first_card), copy = g_drive / "copy";
    fs::remove(copy);
    if (!fs::exists(card))
        memcard_format_file(copy.c_str());
    else if (by_link)
        fs::create_hard_link(card, copy);
    else
        fs::copy_file(card, copy);
    g_world->copy = read_content(copy);
}

void happen(const Event& event) {
    World& world = *g_world;
    switch (event.kind) {
    case GAME_SAVES:
        if (world.is_well() && !world.writes_left) copy_first_card(event.number % 2);
        return begin_task(u32(event.way) << 8 | u32(event.number));
    case GAME_LOADS: return begin_task(u32(event.way | LOAD) << 8 | u32(event.number));
    case KEEP_STATE:
        g_is_state_disturbed = !world.is_well();
        world.slots[event.slot].is_being_written = savestate_request_save(event.slot);
        return;
    case LOAD_STATE:
        g_is_state_disturbed = !world.is_well();
        savestate_request_load(event.slot);
        return;
    case REWIND: return rewind(event.steps);
    case OTHER_GAME_SAVES:
        if (world.is_well()) world.tasks[OTHER].buttons = u32(event.number);
        return;
    case PUT_COPY_BACK: return put_copy_back(false);
    case PUT_COPY_IN_PLACE: return put_copy_back(true);
    case DRIVE_GOES: return mount(false);
    case DRIVE_RETURNS: return mount(true);
    case DISK_IS_FULL: world.disk = FULL; return;
    case DISK_IS_READ_ONLY: world.disk = READ_ONLY; return;
    case CARDS_ARE_HELD: world.disk = HELD; return;
    case DISK_IS_WELL: world.disk = WELL; return;
    case KILL: _exit(0);
    case KILL_IN_WRITING: world.writes_left = event.steps; return;
    default: return session_quit("test");
    }
}

void go_on_with_story() {
    constexpr int LONGEST = 4000, SOON = 200;
    if (g_frames > SOON && task().may_be_done && !task().has_begun) task() = {};
    if (++g_frames > LONGEST) fail("the game doesn't answer any more");
    const bool is_at_rest = !task().buttons && !savestate_pending() && !g_is_rewinding;
    if (g_world->next == g_story->size()) {
        if (!is_at_rest || g_world->tasks[OTHER].buttons) return;
        g_world->is_over = true;
        session_quit("test");
        return;
    }
    const Event& event = (*g_story)[g_world->next];
    const bool needs_rest = event.kind == GAME_SAVES || event.kind == GAME_LOADS || event.kind == REWIND || !event.wait;
    if (event.kind == OTHER_GAME_SAVES && g_world->tasks[OTHER].buttons) return;
    if (g_frames < event.wait || g_is_rewinding || (needs_rest && !is_at_rest)) return;
    g_frames = 0;
    g_world->next++;
    happen(event);
}

FILE* g_console;
char* g_said;
size_t g_said_size, g_heard;

void listen_to_game() {
    fflush(g_console);
    while (const void* end = memchr(g_said + g_heard, '\n', g_said_size - g_heard)) {
        char what[16];
        int way, number;
        if (sscanf(g_said + g_heard, "%15s %d %d", what, &way, &number) != 3) fail("the game says something else");
        g_heard = size_t(static_cast<const char*>(end) + 1 - g_said);
        look_at_cards();
        !strcmp(what, "found") ? game_has_found(way, number) : game_has_saved(way, number, !strcmp(what, "saved"));
    }
}

void each_frame() {
    if (g_program == OTHER) give_turn(PLAYER);
    g_is_state_disturbed |= !g_world->is_well();
    savestate_finish();   // waits for the state's file, so that saving always takes the same time
    sdl_vblank_present(); // doesn't return if the program may end
    Task& now = task();
    now.was_exchanged |= g_world->was_exchanged && unanswered() != g_unanswered_before;
    now.was_disturbed |= now.was_exchanged || !g_world->is_well();
    now.has_begun |= frames_moved() != g_moved_before;
    listen_to_game();
    if (std::exchange(g_writes_seen, g_world->writes) != g_world->writes) look_at_cards();
    if (g_program == PLAYER && !session_quit_requested()) go_on_with_story();
    if (g_program == PLAYER && g_world->tasks[OTHER].buttons) give_turn(OTHER);
    psx_host_write_word(STAMP, ++g_stamp);
    // TASK is 0 once the game has begun its task, because the guest of a loaded state then continues by itself.
    psx_host_write_word(TASK, now.has_begun ? 0 : now.buttons);
    sio_set_pad_state_slot(0, u16(~now.buttons));
}

CPUState* g_cpu;
ExeHeader g_game;

// Called between two runs of the program. The first one may have been killed.
void go_on_after_last_program() {
    World& world = *g_world;
    if (world.next) look_at_cards();
    take_cards_as_they_are();
    task() = {};
    for (StateSlot& slot : world.slots) slot.may_be_newer |= std::exchange(slot.is_being_written, false);
    if (world.next && (*g_story)[world.next - 1].kind == EXCHANGE_CARD) world.first_card ^= 2;
    copy_first_card(world.next % 2);
}

void start_program() {
    static char name[] = "psxtovel", *arguments[] = {name, nullptr};
    const fs::path drive = g_folder / "drive";
    Start start;
    start.argv = arguments;
    start.args.headless = true;
    start.owner.is_bundled = true;
    start.cpu = g_cpu;
    start.state_folder = g_program == OTHER ? g_folder / "other" : drive;
    start.settings.memcard_card1.value = drive / CARD_FILES[g_program == OTHER ? 0 : g_world->first_card];
    start.settings.memcard_card2.value = drive / CARD_FILES[1];
    start.settings.memcard_enable1.value = true;
    start.settings.memcard_enable2.value = g_program == PLAYER;
    constexpr StartStep STEPS[] = {plug_in_pads_and_cards, open_session, prepare_savestates};
    if (run_steps(start, STEPS) != GO_ON) fail("the program doesn't start");
    psx_rewind_set_enabled(g_program == PLAYER);
    g_state_hooks = &STATE_HOOKS;
    gpu_set_vblank_callback(each_frame);
    sio_set_pad_state_slot(0, PAD_NO_BUTTONS);
}

[[noreturn]] void run_program(Program program) {
    g_program = program;
    program == OTHER ? (void)sem_wait(&g_world->turns[OTHER]) : go_on_after_last_program();
    const int nowhere = open("/dev/null", O_WRONLY);
    for (const int stream : {STDOUT_FILENO, STDERR_FILENO}) dup2(nowhere, stream);
    g_console = open_memstream(&g_said, &g_said_size);
    psx_guest_tty_redirect(g_console);
    start_program();
    psx_scheduler_resume_at(g_game.entry);
    psx_scheduler_run(g_cpu);
    listen_to_game();
    signal(SIGALRM, SIG_IGN); // it would end a program that closes slowly, as on a busy machine
    shutdown_runtime();

    look_at_cards();
    expect_whole_save("the end of the program");
    if (task().saves() && task().has_begun && !task().was_disturbed)
        fail(fmt::format("save {} was dropped when the program was closed", task().number()));
    for (const StateSlot& slot : g_world->slots)
        if (slot.is_being_written && !g_is_state_disturbed) fail("a state was dropped when the program was closed");
    _exit(0);
}

// --- Telling stories ---

// Boots the console and loads the game into its memory. Every program in a story starts as a copy of this state.
void boot() {
    std::vector<u8> file;
    ASSERT_EQ(read_file("guest/test_many_saves.exe", file, 1 << 20), FileRead::ok);
    g_cpu = machine_init("guest/openbios.bin", &g_translated_code);
    psx_set_stop_address(
        0, OPENBIOS_boot_file_step, [](CPUState*, void*) { psx_stop_guest(); }, nullptr);
    psx_scheduler_run(g_cpu);
    psx_set_stop_address(0, 0, nullptr, nullptr);
    ASSERT_EQ(read_exe_header(file, g_psx_ram_size, g_game), nullptr);
    psx_host_write_block(g_game.load_address, file.data() + EXE_HEADER_BYTES, g_game.size);
    psx_program_loaded(g_game.load_address, file.data() + EXE_HEADER_BYTES, g_game.size);
    g_cpu->gpr[28] = g_game.gp;
    g_cpu->gpr[29] = g_cpu->gpr[30] = 0x801FFF00;
}

// Runs the player's program until it ends or is killed.
void run_player() {
    World& world = *g_world;
    mount(true);
    const pid_t program = fork();
    if (program == 0) run_program(PLAYER);
    int end = 0;
    waitpid(program, &end, 0);
    world.disk = WELL;
    world.writes_left = 0;
    if (end && !*world.fault) snprintf(world.fault, sizeof world.fault, "the program crashed: %d", end);
}

// Returns what went wrong, or "" if nothing did.
std::string play_story(const Story& story) {
    *g_world = {};
    for (sem_t& turn : g_world->turns) sem_init(&turn, 1, 0);
    g_story = &story;
    for (const fs::path& folder : {g_drive, g_mount_point}) {
        fs::remove_all(folder);
        fs::create_directories(folder);
    }
    const pid_t other = fork();
    if (other == 0) run_program(OTHER);
    while (!g_world->is_over && !*g_world->fault) run_player();
    kill(other, SIGKILL);
    waitpid(other, nullptr, 0);
    return g_world->fault;
}

std::string without_numbers(std::string fault) {
    std::erase_if(fault, [](char c) { return (c >= '0' && c <= '9') || c == '+'; });
    return fault;
}

// Removes as many events as possible without changing how the story fails.
Story shortened(Story story, const std::string& fault) {
    for (size_t length = story.size() / 2; length > 0; length /= 2)
        for (size_t at = 0; at < story.size();) {
            Story rest = story;
            rest.erase(rest.begin() + long(at), rest.begin() + long(std::min(at + length, rest.size())));
            if (without_numbers(play_story(rest)) == without_numbers(fault))
                story = rest;
            else
                at += length;
        }
    return story;
}

int g_first = 1, g_last = 100; // seeds of the stories; the command line can name others

TEST(Saves, SurviveWhateverHappens) {
    const TempFolder folder;
    g_folder = folder.path;
    g_mount_point = folder.path / "mount point";
    g_drive = "/dev/shm" / folder.path.filename(); // on another drive
    g_world = static_cast<World*>(mmap(nullptr, sizeof(World), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0));
    boot();
    std::set<std::string> known;
    for (int seed = g_first; seed <= g_last && !HasFatalFailure(); seed++) {
        const Story story = make_story(seed);
        const std::string fault = play_story(story);
        if (fault.empty() || !known.insert(without_numbers(fault)).second) continue;
        const Story rest = shortened(story, fault);
        std::string events;
        for (const Event& event : rest) events += words(event);
        ADD_FAILURE() << "story " << seed << ": " << fault << "\n" << events << play_story(rest);
    }
    fs::remove_all(g_drive);
}

bool is_disk_failing(int file, bool in_place) {
    struct stat info;
    return g_world && (g_world->disk == READ_ONLY || (g_world->disk == FULL && !in_place)) && fstat(file, &info) == 0 &&
           S_ISREG(info.st_mode);
}

void count_write() { // called on several threads
    if (!g_world) return;
    ++std::atomic_ref(g_world->writes);
    const std::atomic_ref left(g_world->writes_left);
    if (g_program != OTHER && left && --left == 0) _exit(0);
}

} // namespace

// --- Disks that can't be written, and programs that are killed meanwhile ---

extern "C" ssize_t write(int file, const void* from, size_t size) {
    constexpr size_t LEFT = 1000; // bytes that still fit on a full disk
    const bool fails = is_disk_failing(file, false);
    if (fails && (g_world->disk == READ_ONLY || size <= LEFT)) return errno = g_world->disk == FULL ? ENOSPC : EROFS, -1;
    count_write();
    return syscall(SYS_write, file, from, fails ? LEFT : size);
}
extern "C" ssize_t pwrite(int file, const void* from, size_t size, off_t at) {
    if (is_disk_failing(file, true)) return errno = EROFS, -1;
    count_write();
    return syscall(SYS_pwrite64, file, from, size, at);
}
extern "C" int rename(const char* from, const char* to) {
    count_write();
    return int(syscall(SYS_renameat, AT_FDCWD, from, AT_FDCWD, to));
}
extern "C" int flock(int file, int operation) {
    if (g_world && g_world->disk == HELD) return errno = EWOULDBLOCK, -1;
    return int(syscall(SYS_flock, file, operation));
}

int main(int argc, char** argv) {
    testing::InitGoogleTest(&argc, argv);
    if (argc == 3) g_first = std::atoi(argv[1]), g_last = std::atoi(argv[2]);
    return RUN_ALL_TESTS();
}

// Fuzz targets for external input to the running machine: savestates and debugger requests.
#include "runtime/debug_server/commands.h"
#include "runtime/state/sections.h"
#include "tests/fuzz/fuzz.h"
#include "tests/state_rig.h"

static CPUState* cpu() {
    static CPUState* const cpu = busy::power_on();
    return cpu;
}

// --- Savestates: the first byte chooses a section of a good state that the others replace; or they are a whole file ---

static const StateBytes& good_state() {
    static const StateBytes good = [] {
        if (!busy::load(cpu(), busy::first_state())) abort();
        return busy::save(cpu());
    }();
    return good;
}

// Calls take(tag, head, content) for each section.
template <typename Take> static void for_each_section(Take take) {
    constexpr size_t FILE_HEADER = 36, SECTION_HEADER = 16;
    const StateBytes& state = good_state();
    for (size_t at = FILE_HEADER; at < state.size();) {
        const std::span<const u8> head(&state[at], SECTION_HEADER);
        const std::span<const u8> content(&state[at] + SECTION_HEADER, load_le64(&head[8]));
        take(load_le32(&head[0]), head, content);
        at += SECTION_HEADER + content.size();
    }
}

static std::vector<std::string> state_seeds() {
    constexpr size_t TOO_LONG = 0x10000; // leaves out large memories, in which any content is valid
    std::vector<std::string> seeds;
    for_each_section([&](u32 tag, std::span<const u8>, std::span<const u8> content) {
        if (content.size() < TOO_LONG) seeds.push_back(char(tag) + as_string(content));
    });
    seeds.push_back(std::string(1, 0) + as_string({good_state().data(), 600}));
    return seeds;
}

static void take_state(std::span<const u8> input) {
    if (input.empty()) return;
    const u32 chosen = input[0] % 32;
    const std::span<const u8> replacement = input.subspan(1);
    StateBytes state;
    const auto add = [&](std::span<const u8> bytes) { state.insert(state.end(), bytes.begin(), bytes.end()); };
    if (chosen == 0) {
        add(replacement);
    } else {
        add({good_state().data(), 36});
        for_each_section([&](u32 tag, std::span<const u8> head, std::span<const u8> content) {
            if (tag == chosen) content = replacement;
            add(head);
            store_le64(&state[state.size() - 8], content.size());
            add(content);
        });
    }
    if (busy::load(cpu(), state)) busy::let_devices_work();
}

// --- Requests ---

static std::vector<std::string> request_seeds() {
    std::vector<std::string> seeds;
#define FAMILY(name) name##_COMMANDS,
    for (const DebugFamily& family : {DEBUG_FAMILIES(FAMILY)})
#undef FAMILY
        for (const DebugCommand& command : family)
            seeds.push_back(std::string(R"({"cmd":")") + command.name +
                            R"(","id":1,"addr":"80010000","len":4,"count":2,"slot":0,"frame":1,"hex":"00ff","val":"1"})");
    return seeds;
}

static void take_request(std::span<const u8> input) {
    const std::string line = as_string(input);
    char name[64];
    const bool names_file = line.find("\"path\"") != line.npos; // some commands write to any path
    if (names_file || !json_get_str(line.c_str(), "cmd", name, sizeof name)) return;
    const DebugCommand* command = find_debug_command(name);
    if (!command) return;
    static const TempFolder folder;
    static const std::filesystem::path home = std::filesystem::current_path(); // the folder where libFuzzer finds its inputs
    std::filesystem::current_path(folder.path);
    static DebugReply reply;
    reply.begin(1);
    command->run({line.c_str(), cpu(), 0x80010000}, reply);
    reply.finish();
    std::filesystem::current_path(home);
}

static const FuzzTarget s_targets[] = {{"state", state_seeds, take_state}, {"request", request_seeds, take_request}};
const FuzzTargets MACHINE_TARGETS = s_targets;

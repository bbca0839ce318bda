#include "launcher/online/moderation.h"

#include "common/log.h"
#include "common/text.h"
#include "platform/files.h"

#include <algorithm>
#include <cstring>

constexpr size_t MOST_ENTRIES = 512, LONGEST_ID = 39, LONGEST_LABEL = 63;

static struct {
    std::vector<ModerationEntry> entries;
    std::string path;
    bool may_write = false; // false if the file couldn't be read, and so mustn't be overwritten
} s_list;

// --- Reading ---

// Returns whether this can be an account's id, and can be stored in the file.
static bool is_account_id(const std::string& id) {
    const auto breaks_lines = [](unsigned char c) { return c < 0x20 || c == 0x7F || c == '=' || c == ';'; };
    return !id.empty() && id.size() <= LONGEST_ID && !strchr("#[ ", id[0]) && id.back() != ' ' &&
           std::none_of(id.begin(), id.end(), breaks_lines);
}

// Returns a name in a form that fits the file. Names come from other players, so this keeps them on one line, and never cuts
// within a UTF-8 sequence.
static std::string label_of(std::string name) {
    for (char& c : name)
        if (u8(c) < 0x20 || c == 0x7F) c = ' ';
    size_t length = std::min(name.size(), LONGEST_LABEL);
    while (length && length < name.size() && (name[length] & 0xC0) == 0x80) length--;
    return trimmed(name.substr(0, length));
}

static void read_entries(const std::string& text) {
    int level = MODERATION_NONE;
    for (size_t at = 0; at < text.size() && s_list.entries.size() < MOST_ENTRIES;) {
        const size_t end = std::min(text.find('\n', at), text.size());
        const std::string line = trimmed(text.substr(at, end - at));
        at = end + 1;
        if (line.empty() || line[0] == '#' || line[0] == ';') continue;
        if (line[0] == '[') {
            level = line == "[ignored]" ? MODERATION_IGNORED : line == "[blocked]" ? MODERATION_BLOCKED : MODERATION_NONE;
            continue;
        }
        const size_t equals = std::min(line.find('='), line.size());
        const std::string id = trimmed(line.substr(0, equals));
        if (level == MODERATION_NONE || !is_account_id(id)) continue;
        s_list.entries.push_back({id, label_of(line.substr(std::min(equals + 1, line.size()))), level});
    }
}

bool tovel_moderation_load(const std::string& folder) {
    constexpr u64 LARGEST = 1 << 20;
    s_list = {};
    s_list.path = (folder.empty() ? "." : folder) + "/moderation.ini";
    std::string text, error;
    const FileRead read = read_text_file(s_list.path, text, LARGEST, &error);
    s_list.may_write = read != FileRead::failed;
    if (read == FileRead::failed) log_warn("%s: %s", s_list.path.c_str(), error.c_str());
    read_entries(text);
    return read == FileRead::ok;
}

// --- Writing ---

static constexpr char HEAD[] = R"(# Players you have chosen not to hear from, or not to meet.
#
# The key on the left is an opaque account id from the lobby server.
# The name on the right is only a LABEL, so this file is readable --
# it is never matched on, and it is whatever the player was last
# called. Renaming does not escape this list, and nobody inherits an
# entry by taking a name.
#
#   [ignored]  their chat is hidden
#   [blocked]  hidden everywhere, and the matchmaker is asked not to
#              pair you
#
# Written by the launcher; safe to edit by hand while it is closed.
)";

bool tovel_moderation_save() {
    if (!s_list.may_write) return false;
    std::string text = HEAD;
    for (const int level : {MODERATION_IGNORED, MODERATION_BLOCKED}) {
        std::string section;
        for (const ModerationEntry& entry : s_list.entries)
            if (entry.level == level) section += entry.id + " = " + entry.label + "\n";
        if (!section.empty()) text += (level == MODERATION_IGNORED ? "\n[ignored]\n" : "\n[blocked]\n") + section;
    }
    return write_file_atomic(s_list.path, text.data(), text.size());
}

// --- The list ---

static auto find(const std::string& id) { return std::ranges::find(s_list.entries, id, &ModerationEntry::id); }

int tovel_moderation_level(const std::string& id) {
    const auto entry = find(id);
    return entry == s_list.entries.end() ? int(MODERATION_NONE) : entry->level;
}
bool tovel_moderation_is_ignored(const std::string& id) { return tovel_moderation_level(id) != MODERATION_NONE; }
bool tovel_moderation_is_blocked(const std::string& id) { return tovel_moderation_level(id) == MODERATION_BLOCKED; }
const std::vector<ModerationEntry>& tovel_moderation_entries() { return s_list.entries; }

void tovel_moderation_set(const std::string& id, const std::string& label, int level) {
    const auto entry = find(id);
    if (entry == s_list.entries.end()) {
        const bool fits = is_account_id(id) && s_list.entries.size() < MOST_ENTRIES;
        if (level == MODERATION_NONE || !fits) return;
        s_list.entries.push_back({id, label_of(label), level});
    } else if (level == MODERATION_NONE) {
        s_list.entries.erase(entry);
    } else {
        entry->level = level;
        if (!label.empty()) entry->label = label_of(label);
    }
    if (!tovel_moderation_save()) log_warn("%s couldn't be written", s_list.path.c_str());
}

std::string tovel_moderation_blocked_list() {
    std::string list;
    for (const ModerationEntry& entry : s_list.entries)
        if (entry.level == MODERATION_BLOCKED) list += (list.empty() ? "" : ";") + entry.id;
    return list;
}

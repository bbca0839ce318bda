// The accounts of the lobby server that the player ignores or blocks. They are kept in moderation.ini. Accounts are identified
// by their id, and names are only labels. Call these functions only on the launcher's own thread.
#pragma once

#include "common/types.h"

#include <string>
#include <vector>

enum ModerationLevel { MODERATION_NONE, MODERATION_IGNORED, MODERATION_BLOCKED };

struct ModerationEntry {
    std::string id, label;
    int level;
};

bool tovel_moderation_load(const std::string& folder); // returns false if there is no file, or if it can't be read
bool tovel_moderation_save();                          // returns false if it can't be written, or hasn't been read
int tovel_moderation_level(const std::string& id);
bool tovel_moderation_is_ignored(const std::string& id); // returns true for blocked accounts, too
bool tovel_moderation_is_blocked(const std::string& id);
// Sets an account's level and saves. MODERATION_NONE removes the account from the list. An empty label keeps the old one.
void tovel_moderation_set(const std::string& id, const std::string& label, int level);
const std::vector<ModerationEntry>& tovel_moderation_entries();
std::string tovel_moderation_blocked_list(); // returns the ids, joined by ";"

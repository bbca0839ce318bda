// Whom the player doesn't want to hear from, or not to meet: accounts of the lobby server, kept in moderation.ini. Names
// are only labels; an account is known by its id. One thread: the launcher's own.
#pragma once

#include "common/types.h"

#include <string>
#include <vector>

enum ModerationLevel { MODERATION_NONE, MODERATION_IGNORED, MODERATION_BLOCKED };

struct ModerationEntry {
    std::string id, label;
    int level;
};

bool tovel_moderation_load(const std::string& folder); // false: there is no file, or it can't be read
bool tovel_moderation_save();                          // false: it can't be written, or wasn't read before
int tovel_moderation_level(const std::string& id);
bool tovel_moderation_is_ignored(const std::string& id); // whoever is blocked is ignored as well
bool tovel_moderation_is_blocked(const std::string& id);
// MODERATION_NONE takes the account off the list. An empty label leaves the one from before. Saves.
void tovel_moderation_set(const std::string& id, const std::string& label, int level);
const std::vector<ModerationEntry>& tovel_moderation_entries();
std::string tovel_moderation_blocked_list(); // ids joined by ";"

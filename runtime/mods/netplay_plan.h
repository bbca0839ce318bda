// Mods during netplay. All machines have to change the game in the same way. Players who join a session therefore use the
// host's selection, and get their own back afterwards.
#pragma once

#include <filesystem>
#include <string>

namespace PSXTovelV4 {

// Sets whether players agree on mods in the lobby. If they don't, a session only runs mods that don't affect the other
// players. The title decides this.
void mod_runtime_set_netplay_content_negotiation(bool on);
bool mod_runtime_netplay_content_negotiation();

// --- Before and after a session ---
// Commits the host's plan from the lobby. Without a lobby, commits the player's own plan, and the other players' plans need the
// same fingerprint. Returns false on failure. `error` says why, and the player's selection hasn't changed.
bool mod_runtime_commit_for_netplay(const std::filesystem::path& disc, std::string* error);
// Commits only those mods that change nothing but this player's picture, sound or input. The other players
// don't need to have them.
bool mod_runtime_commit_netplay_view(const std::filesystem::path& disc, std::string* error);
void mod_runtime_clear_for_netplay(); // turns off all mods
// Restores the player's own selection. This program needn't call it, because it restarts after a session. It is for programs
// that go on.
void mod_runtime_end_netplay();

// --- The fingerprint that all players have to share: a SHA-256 as text; empty: nothing was agreed on ---
void mod_runtime_set_session_plan_fp(const std::string& fingerprint);
std::string mod_runtime_session_plan_fp();
bool mod_runtime_verify_session_plan_fp(std::string* error);
// Returns the fingerprint of the current selection's plan, or "" if other players can't have the same plan. Reads the whole disc
// if its digest isn't known yet.
std::string mod_runtime_plan_fingerprint_portable();

} // namespace PSXTovelV4

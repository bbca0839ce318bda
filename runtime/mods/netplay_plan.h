// Mods during netplay: every machine has to change the game in the same way. Players who join use the host's selection for the
// session, and get their own back afterwards.
#pragma once

#include <filesystem>
#include <string>

namespace PSXTovelV4 {

// Whether players agree on mods in the lobby. If not, a session only runs mods that don't affect other players. The title
// decides.
void mod_runtime_set_netplay_content_negotiation(bool on);
bool mod_runtime_netplay_content_negotiation();

// --- Before and after a session ---
// Commits the host's plan from the lobby or, without a lobby, the player's own, whose fingerprint the others have to match.
// False: `error` says why, and nothing has changed.
bool mod_runtime_commit_for_netplay(const std::filesystem::path& disc, std::string* error);
// Commits only mods, if any, that change nothing but this player's picture, sound or pad: the others needn't have them.
bool mod_runtime_commit_netplay_view(const std::filesystem::path& disc, std::string* error);
void mod_runtime_clear_for_netplay(); // no mods at all
void mod_runtime_end_netplay();       // the player's own selection again

// --- The fingerprint that all players have to share: a SHA-256 as text; empty: nothing was agreed on ---
void mod_runtime_set_session_plan_fp(const std::string& fingerprint);
std::string mod_runtime_session_plan_fp();
bool mod_runtime_verify_session_plan_fp(std::string* error);
// The fingerprint of the current selection's plan; empty if others couldn't have the same.
std::string mod_runtime_plan_fingerprint_portable();

} // namespace PSXTovelV4

// Mods in games over the net: every machine has to change the game alike. Who joins takes the host's choice for as long as
// the session lasts; his own selection waits meanwhile.
#pragma once

#include <filesystem>
#include <string>

namespace PSXTovelV4 {

// Whether players agree on mods before a session; otherwise there are none in it. The title says so.
void mod_runtime_set_netplay_content_negotiation(bool on);
bool mod_runtime_netplay_content_negotiation();

// --- Before and after a session ---
// The host's plan as the lobby tells it, or with no lobby the player's own, whose fingerprint the others must have too.
// False: `error` says why, and everything is as it was.
bool mod_runtime_commit_for_netplay(const std::filesystem::path& disc, std::string* error);
// What changes only this player's picture, sound or pad; the others needn't have it. Without any there are no mods.
bool mod_runtime_commit_netplay_view(const std::filesystem::path& disc, std::string* error);
void mod_runtime_clear_for_netplay(); // no mods at all
void mod_runtime_end_netplay();       // the player's own selection again

// --- What all must have alike: a SHA-256 as text; empty: nothing was agreed on ---
void mod_runtime_set_session_plan_fp(const std::string& fingerprint);
std::string mod_runtime_session_plan_fp();
bool mod_runtime_verify_session_plan_fp(std::string* error);
// Of what the present selection comes to; empty when others couldn't have the same.
std::string mod_runtime_plan_fingerprint_portable();

} // namespace PSXTovelV4

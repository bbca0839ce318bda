#include "launcher/netplay_handoff.h"

#include "common/json.h"
#include "common/log.h"
#include "launcher/mod_provider.h"
#include "launcher/netplay_layer.h"
#include "launcher/text.h"
#include "platform/environment.h"
#include "platform/files.h"

#include <cstdlib>
#include <fmt/core.h>

// Settles the match that the file describes. Returns "" on success, or else why there is no match.
static std::string settle(const std::string& file, const TovelLauncherCGameInfo* info, const char* rom_path,
                          TovelLauncherCNetplayLaunch& launch) {
    constexpr u64 LARGEST_RECORD = 4 << 20;
    const TovelLauncherCNetplayCallbacks* net = info ? info->netplay : nullptr;
    if (!net || !net->launch_record_parse || !net->launch_record_settle)
        return "this build of the game cannot start a match it did not negotiate itself; update the game";
    std::string record;
    if (file_size(file) == 0 || file_size(file) > i64(LARGEST_RECORD))
        return fmt::format("the launch record {} is empty or too large", file);
    if (read_text_file(file, record, LARGEST_RECORD) != FileRead::ok)
        return fmt::format("cannot read the launch record {}", file);

    char reason[512] = "";
    if (net->launch_record_parse(net->user_data, record.c_str(), reason, sizeof reason) != 0)
        return text_or(reason, "the game refused the launch record");
    if (net->launch_record_settle(net->user_data, &launch) != 0) {
        const char* error = net->launch_record_error ? net->launch_record_error(net->user_data) : nullptr;
        return fmt::format("the game could not settle the match{}{}", has_text(error) ? ": " : "", text_or(error, ""));
    }
    const TovelLauncherCModProvider* mods = info->mod_provider;
    const bool cleared = !mods || (mods->commit_netplay && mods->commit_netplay(mods->user_data, text_or(rom_path, "")));
    return cleared ? "" : "the game's mods could not be cleared for the match";
}

int netplay_handoff(TovelLauncherCSettings* settings, const TovelLauncherCGameInfo* info, const char* rom_path, char* out_path,
                    size_t out_size) {
    const std::string file = env_text("TOVEL_NETPLAY_LAUNCH");
    setenv("TOVEL_NETPLAY_LAUNCH", "", 1); // a restarted game mustn't start the match again
    TovelLauncherCNetplayLaunch launch = {};
    const std::string refusal = settle(file, info, rom_path, launch);
    char status[2048];
    JsonText json(status, sizeof status);
    json.raw(refusal.empty() ? "{\"ok\":true" : "{\"ok\":false,\"why\":");
    if (!refusal.empty()) json.string(refusal.c_str());
    json.raw("}\n");
    write_file_atomic(file + ".status", status, json.length());
    if (!refusal.empty()) {
        log_plain_error("netplay handoff: %s", refusal.c_str());
        return LAUNCHER_CLOSED;
    }
    if (settings) settings->netplay_launch = launch;
    if (out_path && out_size) copy_text(out_path, out_size, rom_path);
    log_plain_error("netplay handoff: %s -> session %u, slot %d", file.c_str(), launch.session, launch.slot);
    return LAUNCHER_PLAY;
}

// Reports the keys of game.toml that have no effect in this program. Files that were written for other programs may have them,
// and their author gets a warning.
#include "config/game_config_local.h"

namespace PSXTovelV4 {

void report_idle_keys(const Table& root) {
    const auto mark = [](const Table& table, std::initializer_list<const char*> keys) {
        for (const char* key : keys) table.idle(key);
    };
    mark(root, {"data_shards", "kadenzo_timing"});
    if (root.has("runtime")) mark(root.table("runtime"), {"debug_port", "offer_turbo_loads"});
    if (root.has("video")) mark(root.table("video"), {"offer_frame_interpolation", "offer_skip_fmv"});
    if (root.has("controller")) mark(root.table("controller"), {"lock_device", "multitap", "multitap_port", "multitap_analog"});
    if (!root.has("widescreen")) return;
    const Table wide = root.table("widescreen");
    mark(wide, {"offer", "offer_ultrawide", "adaptive_view"});
    if (wide.has("cull")) mark(wide.table("cull"), {"a1_sites", "nclip_keep_sites", "nclip_exact_sites", "auto_backdrop"});
    if (wide.has("bg2d")) mark(wide.table("bg2d"), {"bufbase_site"});
    if (wide.has("backdrop")) mark(wide.table("backdrop"), {"unsquash_funcs"});
}

} // namespace PSXTovelV4

// Checks the texture packs that the player has chosen for a mod, and lets plugins switch them on.
#include "common/log.h"
#include "platform/drives.h"
#include "runtime/include/plugin_api.h"
#include "runtime/mods/mod_runtime_local.h"
#include "runtime/mods/mod_video.h"
#include "runtime/window/osd.h"
#include "textures/textures.h"

namespace PSXTovelV4 {

// Returns whether a texture pack can be used. Checking a pack takes a while, so the launcher's pages get the last result unless
// `again` is true. The pictures of a large pack are checked in the background, and the result is updated afterwards.
TexturePackStatus texture_pack_status(const std::string& folder, const std::string& game_id, bool again) {
    static std::map<std::pair<std::string, std::string>, TexturePackStatus> s_found;
    const auto [place, is_new] = s_found.try_emplace({folder, game_id});
    TexturePackStatus& status = place->second;
    if (is_new || again || (status.unfinished && !gpu_hd_textures_is_validating())) {
        status.fits = gpu_hd_textures_validate_install(folder, game_id, &status.root, &status.message);
        status.unfinished = gpu_hd_textures_is_validating();
    }
    return status;
}

bool texture_packs_fit(const std::string& id, const std::string& feature, const TexturePackChange& change, std::string* error) {
    const ModPackageManager& catalog = mods().catalog();
    const ModPackage* package = catalog.selected_package(id);
    if (!package || (!change.shown && catalog.feature_option_value(id, feature, "replacements") == "false")) return true;
    for (const ModResource& resource : package->resources) {
        if (resource.feature != feature || resource.texture_game_id.empty()) continue;
        if (!change.resource.empty() && change.resource != resource.id) continue;
        const std::string folder =
            change.resource.empty() ? catalog.feature_resource_path(id, feature, resource.id).string() : change.folder;
        if (!folder.empty() && !drive_answers(folder)) return set_error(error, "The texture pack's drive isn't responding");
        const TexturePackStatus status = texture_pack_status(folder, resource.texture_game_id, true);
        if (!status.fits) return set_error(error, status.message);
    }
    return true;
}

} // namespace PSXTovelV4

// --- For plugins ---

static constexpr int MESSAGE_MS = 10000;

// Returns the folder of the pack itself. The player may have chosen a folder above it.
static std::string pack_in(const std::string& chosen, const char* resource) {
    using namespace PSXTovelV4;
    const ModResolution::Plugin* plugin = mods().scope.plugin;
    const ModPackage* package = plugin ? mods().catalog().selected_package(plugin->package) : nullptr;
    const ModResource* found = package ? find_resource(*package, plugin->feature, resource) : nullptr;
    std::string root;
    if (found && !found->texture_game_id.empty()) root = texture_pack_status(chosen, found->texture_game_id, false).root;
    return root.empty() ? gpu_hd_textures_find_pack(chosen, mods().game.id) : root;
}

static int refuse(const std::string& why) {
    log_error("HD textures: %s", why.c_str());
    host_osd_warn(("Texture pack off: " + why).c_str(), MESSAGE_MS);
    return 0;
}

int psx_mod_set_hd_texture_pack(const char* resource, int replacements, int dump) {
    g_mods_want_opengl = true;
    char chosen[4096];
    if (!psx_mod_current_resource_path(resource, chosen, sizeof chosen)) return refuse("no folder selected");
    if (!drive_answers(chosen)) return refuse("its drive isn't responding");
    const std::string folder = pack_in(chosen, resource);
    std::string message;
    if (!gpu_hd_textures_configure(folder, replacements != 0, dump != 0, &message)) return refuse(message);
    log_info("HD textures: %s (replacements %s, dumping %s)", folder.c_str(), replacements ? "on" : "off", dump ? "on" : "off");
    GpuHdTextureDiag pack;
    gpu_hd_textures_get_diag(&pack);
    if (replacements && !dump && !pack.replacement_count)
        host_osd_warn("The texture pack is empty. Change it in the launcher, under Mods.", MESSAGE_MS);
    return 1;
}

int psx_mod_set_hd_texture_dump(int on) {
    GpuHdTextureDiag session;
    gpu_hd_textures_get_diag(&session);
    if (session.root.empty()) return 0;
    gpu_hd_textures_set_dump_enabled(on != 0);
    return 1;
}

int psx_mod_reload_hd_texture_pack() {
    std::string message;
    if (gpu_hd_textures_reload(&message)) return 1;
    log_error("HD textures: %s", message.c_str());
    return 0;
}

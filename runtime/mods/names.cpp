// Makes messages about mods readable for players. Ids are replaced with names, and the messages get advice on what to do.
#include "runtime/mods/mod_runtime_local.h"

#include <algorithm>

namespace PSXTovelV4 {

static bool is_of_id(char c) { return isalnum(u8(c)) || c == '.' || c == '_' || c == '-' || c == '/'; }

static void replace_id(std::string& text, const std::string& id, const std::string& name) {
    for (size_t at = 0; (at = text.find(id, at)) != std::string::npos;) {
        const size_t end = at + id.size();
        const bool is_whole = (!at || !is_of_id(text[at - 1])) && (end == text.size() || !is_of_id(text[end]));
        if (is_whole) text.replace(at, id.size(), name);
        at += is_whole ? name.size() : id.size();
    }
}

std::string mod_feature_title(const std::string& id, const std::string& feature_id) {
    const ModPackage* package = mods().catalog().selected_package(id);
    const ModFeature* feature = package ? find_feature(*package, feature_id) : nullptr;
    if (!feature) return id + "/" + feature_id;
    return feature->name == package->name ? feature->name : feature->name + " (" + package->name + ")";
}

static void explain_wrong_disc(std::string& text) {
    const std::string reason = "package does not target this game/image: ";
    for (size_t at = 0; (at = text.find(reason, at)) != std::string::npos;) {
        text.erase(at, reason.size());
        text.insert(std::min(text.find('\n', at), text.size()),
                    " isn't for this disc. Disable its features, or select the disc it was made for.");
    }
}

// Rewrites "A collides at main_exe:0x80010000-0x80010001 with B". The address is of no use to players.
static void explain_conflict(std::string& text) {
    for (const std::string reason : {" collides at ", " has an incompatible guard at ", " conflicts with "})
        for (size_t at = 0; (at = text.find(reason, at)) != std::string::npos;) {
            const size_t other = text.find(" with ", at);
            if (other == std::string::npos) break;
            text.replace(at, other - at, " can't be on together");
            text.insert(std::min(text.find('\n', at), text.size()), ". Turn one of them off.");
        }
}

// Damaged archives have many messages, such as "ZIP end record is missing". The player's first question is what to do.
static void explain_damaged_archive(std::string& text) {
    if (text.starts_with("ZIP ")) text = "The file is damaged or isn't a mod. Try to download it again. (" + text + ")";
}

std::string mod_runtime_with_names(std::string text) {
    for (const auto& [id, versions] : mods().catalog().packages) {
        const ModPackage* package = mods().catalog().selected_package(id);
        if (!package || text.find(id) == std::string::npos) continue;
        for (const ModFeature& feature : package->features)
            replace_id(text, id + "/" + feature.id, mod_feature_title(id, feature.id));
        const bool may_be_a_word = std::ranges::all_of(id, [](char c) { return c >= 'a' && c <= 'z'; });
        if (!may_be_a_word) replace_id(text, id, package->name);
    }
    explain_wrong_disc(text);
    explain_conflict(text);
    explain_damaged_archive(text);
    return text;
}

} // namespace PSXTovelV4

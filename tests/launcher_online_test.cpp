// Tests the online pages in the way that a player uses them, with a session layer that has no network. Also tests the list of
// ignored and blocked people, and emoji.
#include "common/png.h"
#include "launcher/mod_provider.h"
#include "launcher/online/moderation.h"
#include "platform/files.h"
#include "tests/disc_rig.h"
#include "tests/display_rig.h"
#include "tests/launcher_rig.h"
#include "tests/session_layer.h"

#include <filesystem>
#include <gtest/gtest.h>

namespace fs = std::filesystem;

namespace {

const fs::path& folder() {
    static const TempFolder folder;
    return folder.path;
}

// --- People ---

std::string moderation_file() {
    std::string text;
    read_text_file(folder() / "moderation.ini", text, 1 << 20);
    return text;
}

void write_text(const fs::path& path, const std::string& text) {
    fs::create_directories(path.parent_path());
    ASSERT_TRUE(write_file_atomic(path, text.data(), text.size()));
}

TEST(Moderation, ReadsFilesEditedByHand) {
    write_text(folder() / "moderation.ini", "early = Nobody\n[Ignored]\nx = Wrong section\n[ignored]\n; note\n  a1 = Ann \r\n" +
                                                std::string(39, 'l') + " = Long\n" + std::string(40, 'm') +
                                                " = Too long\n= None\n[blocked]\nb1\n");
    EXPECT_TRUE(tovel_moderation_load(folder()));
    ASSERT_EQ(tovel_moderation_entries().size(), 3u);
    EXPECT_EQ(tovel_moderation_entries()[0].label, "Ann");
    EXPECT_EQ(tovel_moderation_level("a1"), MODERATION_IGNORED);
    EXPECT_TRUE(tovel_moderation_is_ignored("b1"));
    EXPECT_TRUE(tovel_moderation_is_blocked("b1"));
    EXPECT_FALSE(tovel_moderation_is_ignored("x"));
}

TEST(Moderation, IdentifiesPlayersByAccount) {
    fs::remove(folder() / "moderation.ini");
    EXPECT_FALSE(tovel_moderation_load(folder()));
    tovel_moderation_set("a1", "Ann\n[blocked]\nb2 = x",
                         MODERATION_IGNORED); // a name that would add lines to the file
    tovel_moderation_set("b1", "Ben", MODERATION_BLOCKED);
    tovel_moderation_set("c1", "Cid", MODERATION_BLOCKED);
    tovel_moderation_set("a=b", "Odd", MODERATION_BLOCKED);
    EXPECT_EQ(tovel_moderation_blocked_list(), "b1;c1");
    EXPECT_NE(moderation_file().find("\n[ignored]\na1 = Ann [blocked] b2 = x\n\n[blocked]\nb1 = Ben\nc1 = Cid\n"),
              std::string::npos)
        << moderation_file();
    tovel_moderation_set("b1", "", MODERATION_NONE);
    ASSERT_TRUE(tovel_moderation_load(folder()));
    EXPECT_EQ(tovel_moderation_blocked_list(), "c1");
}

// --- Emoji ---

TEST(Emoji, AreFoundAsWholeSequences) {
    const struct {
        const char *text, *found; // `found` is "" if the text has no emoji
    } cases[] = {
        {"go #\u20E3 now", "#\u20E3"},
        {"# 1 *", ""},
        {"ok 👍🏽🏽", "👍🏽"},
        {"\U0001F3F4\U000E0067\U000E0062\U000E007F!", "\U0001F3F4\U000E0067\U000E0062\U000E007F"},
        {"\U0001F3F4\U000E0067\U000E0062!", "\U0001F3F4"},
        {"the 👨‍👩‍👧‍👦 family", "👨‍👩‍👧‍👦"},
        {"😀\u200D", "😀"},
        {"\u2764", ""},
        {"\u2764\uFE0F", "\u2764\uFE0F"},
        {"🇩🇪🇸🇪", "🇩🇪"},
        {"\xF0\x9F\x98 \xFF😀", "😀"},
        {"", ""},
    };
    for (const auto& c : cases) {
        size_t start = 0, length = 0;
        const bool any = tovel_emoji_scan(c.text, 0, start, length);
        EXPECT_EQ(any ? std::string(c.text).substr(start, length) : "", c.found) << c.text;
    }
}

TEST(Emoji, FlagsComeFromTheSheet) {
    const auto sheet = [](u32 width, u32 height) {
        const fs::path path = folder() / "flags.png";
        std::vector<u8> pixels(size_t(width) * height * 4);
        const u32 cell = width / 26, left = 4 * cell, top = 3 * cell; // position of the German flag
        for (u32 y = 0; y < cell; y++)
            for (u32 x = 0; x < cell; x++) {
                u8* pixel = &pixels[((top + y) * width + left + x) * 4];
                pixel[0] = x % 2 ? 200 : 100;
                pixel[3] = 255;
            }
        EXPECT_TRUE(png_write(path.c_str(), width, height, 4, pixels.data(), PngData::compressed));
        return path;
    };
    EXPECT_FALSE(tovel_emoji_flags_load(nullptr));
    EXPECT_FALSE(tovel_emoji_flags_load(sheet(500, 520).c_str()));
    EXPECT_FALSE(tovel_emoji_flags_has('D', 'E'));
    ASSERT_TRUE(tovel_emoji_flags_load(sheet(520, 520).c_str()));
    EXPECT_TRUE(tovel_emoji_flags_has('d', 'E'));
    EXPECT_FALSE(tovel_emoji_flags_has('S', 'E'));
    EXPECT_FALSE(tovel_emoji_flags_has('$', 'E'));
    TovelEmojiImage flag;
    ASSERT_TRUE(tovel_emoji_render("🇩🇪", 10, flag));
    EXPECT_EQ(flag.width, 10);
    EXPECT_EQ(flag.pixels[0], 150); // each pixel is the average of two columns
    EXPECT_EQ(flag.pixels[3], 255);
}

TEST(Emoji, OfSeveralCharactersAreOnePicture) {
    TovelEmojiImage one, other;
    ASSERT_TRUE(tovel_emoji_render("🏴", 20, one));
    for (const char* sequence : {"👨‍👩‍👧‍👦", "👍🏽", "🏴󠁧󠁢󠁥󠁮󠁧󠁿"}) {
        ASSERT_TRUE(tovel_emoji_render(sequence, 20, other));
        EXPECT_EQ(other.width, one.width) << sequence;
        EXPECT_NE(other.pixels, one.pixels) << sequence;
    }
}

// --- The pages ---

int verify_disc(const char*, TovelLauncherCDiscVerify* out) {
    copy_text(out->serial, "SLZZ-09017"), copy_text(out->fingerprint, "ab");
    out->identified = out->fingerprint_ok = 1;
    out->verdict = DISC_VERDICT_VERIFIED;
    return 1;
}

struct Window {
    SessionLayer layer;
    TovelLauncherCGameInfo info = {};
    TovelLauncherCSettings settings = {};
    std::string config = folder() / "config.ini", binds = folder() / "keybinds.ini";

    Window() {
        write_text(folder() / "game.cue", "x");
        fs::remove_all(folder() / "saves");
        fs::current_path(folder());
        info.title = "Our Game";
        info.region_label = "PAL";
        info.system_name = "PLAYSTATION";
        info.system_id = "psx";
        info.media_noun = "Disc";
        info.config_ini_path = config.c_str();
        info.binds_path = binds.c_str();
        info.disc_verify = verify_disc;
        info.netplay_offered = 1;
        info.netplay = &layer.table;
        settings.netplay_mode = 2;
        copy_text(settings.player_name, "Ada");
    }
    int play(const std::string& script) {
        return play_launcher(script + "; quit", info, settings, (folder() / "game.cue").c_str());
    }
};

TEST(OnlinePages, HostALobbyAndStartTheMatch) {
    Window window;
    EXPECT_EQ(window.play("view:netplay; wait:6; press:Host Lobby; wait:5; key:Return; wait:2; press:Create Lobby; wait:6; "
                          "press:PLAY; wait:10"),
              LAUNCHER_PLAY);
    EXPECT_TRUE(window.layer.was_called("host Ada's Lobby online 2"));
    EXPECT_TRUE(window.layer.was_called("delay 7")); // the delay is chosen for a player who is 100 ms away
    EXPECT_EQ(window.settings.netplay_launch.session, 77u);
    std::string kept;
    ASSERT_EQ(read_text_file(folder() / "saves/netplay/network settings", kept, 1000), FileRead::ok);
    EXPECT_NE(kept.find("preferred_ip=192.168.1.20\n"), std::string::npos) << kept;
}

TEST(OnlinePages, JoinWithAPasswordAndTalk) {
    Window window;
    window.play("view:netplay; wait:6; press:Join; wait:5; text:wrong; wait:2; key:Return; wait:4; quit");
    EXPECT_FALSE(window.layer.in_room);
    window.play("view:netplay; wait:6; press:Join; wait:5; text:secret; wait:2; key:Return; wait:6; "
                "press:Message the lobby…; wait:3; text:  Hello 😀🫿 ; wait:3; key:Return; wait:4; key:Return; wait:3");
    EXPECT_TRUE(window.layer.was_called("join two"));
    ASSERT_EQ(window.layer.room_chat.size(), 2u);
    EXPECT_STREQ(window.layer.room_chat[1].text, "Hello 😀🫿"); // no font has the second emoji
}

bool s_mod_enabled;
TovelLauncherCModProvider one_mod() {
    s_mod_enabled = false;
    TovelLauncherCModProvider mods = {};
    mods.feature_count = [](void*) { return 1; };
    mods.feature_get = [](void*, int, TovelLauncherCModFeature* out) {
        copy_text(out->id, "f"), copy_text(out->name, "Night"), copy_text(out->package_name, "Skies");
        out->enabled = s_mod_enabled;
        return 1;
    };
    mods.feature_enable = [](void*, const char*, const char*, int on) { return s_mod_enabled = on, 1; };
    return mods;
}

TEST(OnlinePages, HostsPickTheModsOfARoom) {
    static bool s_told;
    TovelLauncherCModProvider mods = one_mod();
    Window window;
    window.info.mod_provider = &mods;
    window.layer.enter_room(true);
    window.layer.table.plan_changed = [](void*) { return s_told = true, 0; };
    window.play("wait:6; press:Mods; wait:6; tick:Night (Skies); wait:5; press:Close; wait:3; press:Mods: Night");
    EXPECT_TRUE(s_mod_enabled);
    EXPECT_TRUE(s_told);

    mods.feature_enable = [](void*, const char*, const char*, int) { return 0; };
    mods.error = [](void*) { return "Another mod needs it."; };
    window.play("wait:6; press:Mods; wait:6; tick:Night (Skies); wait:5; press:Another mod needs it.; wait:3");
}

TEST(OnlinePages, RefuseAMatchWithoutTheGame) {
    Window window;
    window.info.disc_verify = [](const char*, TovelLauncherCDiscVerify* out) {
        out->verdict = DISC_VERDICT_REJECTED;
        return 1;
    };
    window.layer.enter_room(false);
    window.layer.launches = true;
    EXPECT_EQ(window.play("wait:6"), LAUNCHER_CLOSED);
    EXPECT_FALSE(window.layer.launches); // the launcher has acknowledged the request to start
    EXPECT_EQ(window.settings.netplay_launch.session, 0u);
}

TEST(OnlinePages, ApplyModsAgainOnlyWhenTheyChange) {
    static int s_commits;
    TovelLauncherCModProvider mods = one_mod();
    mods.commit_netplay = [](void*, const char*) { return s_commits++, int(s_mod_enabled); };
    Window window;
    window.info.mod_provider = &mods;
    window.layer.enter_room(true);
    window.layer.launches = true;
    EXPECT_EQ(window.play("wait:10; press:Mods; wait:6; tick:Night (Skies); wait:5"), LAUNCHER_PLAY);
    EXPECT_EQ(s_commits, 2);
}

TEST(OnlinePages, SayWhyTheServerRefuses) {
    static const char* s_reason; // the server's reason; empty until it refuses
    s_reason = "";
    Window window;
    auto& layer = window.layer.table;
    layer.signin_offered = [](void*) { return 1; };
    layer.auth_state = [](void*) { return 0; };
    layer.signin_begin = [](void*) { return s_reason = "Accounts sleep", 1; };
    layer.queue_join = [](void*, const char*) { return s_reason = "Queues sleep", 1; };
    layer.signin_error = layer.matchmaking_error = [](void*) { return s_reason; };
    window.play("view:netplay_mode; wait:6; press:Ada; wait:5; press:Sign in with Discord; wait:3; press:Accounts sleep; "
                "wait:3; press:Cancel; wait:3; view:netplay; wait:6; press:Automatch; wait:5; press:Queues sleep; wait:3");
}

// The session layer already reports the room while the match is still pending.
TEST(OnlinePages, OfferAPendingMatchOnEveryPage) {
    Window window;
    window.layer.match_state = 2;
    window.layer.table.match_answer = [](void* user, int) {
        SessionLayer& layer = *static_cast<SessionLayer*>(user);
        layer.enter_room(true);
        return layer.match_state = 3, 0;
    };
    window.layer.table.poll = [](void* user) {
        SessionLayer& layer = *static_cast<SessionLayer*>(user);
        if (layer.in_room) layer.match_state = 0;
    };
    EXPECT_EQ(window.play("view:netplay_mode; wait:6; press:Accept; wait:8; press:PLAY; wait:6"), LAUNCHER_PLAY);
}

TEST(OnlinePages, OpenAfterAMatch) {
    Window window;
    window.info.match_end = "the other player has left";
    window.play("wait:6; press:Online Netplay; wait:6");
    EXPECT_TRUE(window.layer.connected);
}

TEST(OnlinePages, StayClosedWithoutASessionLayer) {
    Window window;
    window.info.netplay = nullptr;
    EXPECT_EQ(window.play("view:netplay; wait:3; view:lobby; wait:3; view:netplay_mode; wait:3"), LAUNCHER_CLOSED);
    EXPECT_TRUE(window.layer.calls.empty());
}

} // namespace

int main(int argc, char** argv) {
    need_display(argc, argv);
    testing::InitGoogleTest(&argc, argv);
    return RUN_ALL_TESTS();
}

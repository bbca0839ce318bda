// Tests memory cards and their files.
#include "platform/files.h"
#include "platform/shared_files.h"
#include "runtime/devices/memcard/memcard.h"
#include "tests/temp_folder.h"

#include <atomic>
#include <cerrno>
#include <cstdarg>
#include <cstring>
#include <fcntl.h>
#include <filesystem>
#include <gtest/gtest.h>
#include <mutex>
#include <set>
#include <sys/file.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <thread>
#include <unistd.h>

// The inodes of files that were synced and would therefore survive a power cut.
static std::mutex s_on_disk_lock;
static std::set<ino_t> s_on_disk;
extern "C" int fsync(int file) {
    struct stat status = {};
    fstat(file, &status);
    const std::lock_guard guard(s_on_disk_lock);
    s_on_disk.insert(status.st_ino);
    return int(syscall(SYS_fsync, file));
}
static bool is_on_disk(const std::string& path) {
    struct stat status = {};
    if (stat(path.c_str(), &status)) return false;
    const std::lock_guard guard(s_on_disk_lock);
    return s_on_disk.contains(status.st_ino);
}

// The number of times that opening a card's file still fails, as if a network drive had dropped out for a moment.
static std::atomic<int> s_opens_to_fail;
extern "C" int open(const char* path, int flags, ...) {
    va_list more;
    va_start(more, flags);
    const mode_t mode = va_arg(more, mode_t);
    va_end(more);
    if (s_opens_to_fail > 0 && strstr(path, ".mcd")) return s_opens_to_fail--, errno = EIO, -1;
    return int(syscall(SYS_openat, AT_FDCWD, path, flags, mode));
}

// Whether cards' files are read-only. The mode of a file wouldn't keep a test from writing that runs as root.
static bool s_are_protected;
extern "C" int access(const char* path, int mode) {
    if (s_are_protected && (mode & W_OK) && strstr(path, ".mcd")) return errno = EACCES, -1;
    return int(syscall(SYS_faccessat, AT_FDCWD, path, mode));
}

namespace {

namespace fs = std::filesystem;

struct CardFiles : testing::Test {
    TempFolder temporary;
    std::string folder = temporary.path;
    std::string file = folder + "/card1.mcd";

    void TearDown() override { memcard_set_extension_codec({}); }

    void insert() {
        const MemcardChoice only_first[] = {{nullptr, true}, {nullptr, false}};
        memcard_init_slots(folder.c_str(), only_first);
    }
    void put(const std::vector<u8>& content) { ASSERT_TRUE(write_file_atomic(file, content.data(), content.size())); }
    std::vector<u8> content() {
        std::vector<u8> bytes;
        read_file(file, bytes, 1 << 20);
        return bytes;
    }
    i32 save(u32 frame, u8 value) {
        u8 data[CARD_FRAME_BYTES];
        memset(data, value, sizeof data);
        EXPECT_EQ(memcard_write_sector(0, frame, data), 0);
        memcard_flush(0);
        return memcard_last_flush_result(0);
    }
};

TEST_F(CardFiles, AreCreatedIfMissing) {
    insert();
    EXPECT_TRUE(memcard_is_present(0));
    EXPECT_FALSE(memcard_is_present(1));
    MemcardSummary summary;
    EXPECT_EQ(memcard_summary_path(file.c_str(), &summary), 0);
    EXPECT_TRUE(summary.exists && summary.valid);
    EXPECT_EQ(summary.used_blocks, 0);
    EXPECT_EQ(summary.file_size, i64(CARD_BYTES));
    EXPECT_GT(summary.modified, 0);

    EXPECT_EQ(save(3, 0x51), 0); // writes the directory entry of the third block
    memcard_summary_path(file.c_str(), &summary);
    EXPECT_EQ(summary.used_blocks, 1);
    EXPECT_TRUE(summary.block_used[2]);

    fs::resize_file(file, 2 * CARD_BYTES + 1); // a file with this much extra data has an unknown format, so it is never written
    memcard_summary_path(file.c_str(), &summary);
    EXPECT_TRUE(summary.valid && summary.problem);
}

TEST_F(CardFiles, ThatArentCardsAreNeverChanged) {
    const struct {
        const char* what;
        void (*make)(const std::string& path);
        bool (*is_there)(const std::string& path);
    } cases[] = {
        {"half a card", [](const std::string& path) { write_file_atomic(path, path.data(), path.size()); },
         [](const std::string& path) { return file_size(path) == i64(path.size()); }},
        {"a card behind another program's header",
         [](const std::string& path) {
             std::vector<u8> bytes(64 + CARD_BYTES);
             memcard_format(bytes.data() + 64);
             write_file_atomic(path, bytes.data(), bytes.size());
         },
         [](const std::string& path) { return file_size(path) == 64 + i64(CARD_BYTES); }},
        {"a folder", [](const std::string& path) { fs::create_directory(path); },
         [](const std::string& path) { return fs::is_directory(path); }},
        {"a link to itself", [](const std::string& path) { fs::create_symlink(path, path); },
         [](const std::string& path) { return fs::is_symlink(fs::symlink_status(path)); }},
        {"a link to nowhere", [](const std::string& path) { fs::create_symlink("nowhere", path); },
         [](const std::string& path) { return fs::is_symlink(fs::symlink_status(path)); }},
    };
    for (const auto& c : cases) {
        fs::remove_all(file);
        c.make(file);
        MemcardSummary summary;
        memcard_summary_path(file.c_str(), &summary);
        insert();
        EXPECT_FALSE(memcard_is_present(0)) << c.what;
        EXPECT_STREQ(memcard_problem(0), summary.problem) << c.what;
        u8 frame[CARD_FRAME_BYTES] = {};
        EXPECT_EQ(memcard_write_sector(0, 0, frame), -1) << c.what;
        memcard_flush_all();
        EXPECT_TRUE(c.is_there(file)) << c.what;
    }
}

TEST_F(CardFiles, CanBeReadOnly) {
    insert();
    EXPECT_EQ(memcard_problem(0), nullptr);
    s_are_protected = true;
    insert();
    MemcardSummary summary;
    memcard_summary_path(file.c_str(), &summary);
    EXPECT_TRUE(memcard_is_present(0));
    EXPECT_STREQ(memcard_problem(0), "File is read-only");
    EXPECT_STREQ(summary.problem, "File is read-only");
    s_are_protected = false;
}

TEST_F(CardFiles, KeepDataAfterTheCard) {
    std::vector<u8> before(CARD_BYTES + 10, 7);
    put(before);
    insert();
    EXPECT_EQ(save(0, 1), CARD_FLUSH_OK);
    std::fill_n(before.begin(), CARD_FRAME_BYTES, 1);
    EXPECT_EQ(content(), before);

    put(std::vector<u8>(2 * CARD_BYTES + 1, 7)); // too much data after the card
    insert();
    EXPECT_TRUE(memcard_is_present(0));
    EXPECT_EQ(save(0, 1), CARD_FLUSH_REFUSED);
    EXPECT_EQ(content(), std::vector<u8>(2 * CARD_BYTES + 1, 7));
    MemcardSummary summary;
    memcard_summary_path(file.c_str(), &summary);
    EXPECT_TRUE(summary.exists);
}

TEST_F(CardFiles, AreWrittenLaterIfWritingFails) {
    insert();
    fs::rename(folder, folder + "_away");
    EXPECT_EQ(save(100, 1), CARD_FLUSH_FAILED);
    fs::create_directory(folder); // a new folder with the same name, but without the card
    EXPECT_EQ(save(100, 2), CARD_FLUSH_FAILED);
    EXPECT_TRUE(fs::is_empty(folder));
    fs::rename(folder + "_away", folder);
    EXPECT_EQ(content()[100 * 128], 0xFF);
    memcard_flush_all();
    EXPECT_EQ(memcard_last_flush_result(0), CARD_FLUSH_OK);
    EXPECT_EQ(content()[100 * 128], 2);
}

TEST_F(CardFiles, SurviveAPowerCut) {
    s_on_disk.clear();
    put(std::vector<u8>(CARD_BYTES));
    EXPECT_TRUE(is_on_disk(file));
    insert();
    s_on_disk.clear();
    EXPECT_EQ(save(100, 1), CARD_FLUSH_OK);
    for (int i = 0; i < 6000 && !is_on_disk(file); i++) std::this_thread::sleep_for(std::chrono::milliseconds(10));
    EXPECT_TRUE(is_on_disk(file)); // the file is synced while the game continues
}

TEST_F(CardFiles, ExtensionCodecHandlesDataAfterTheCard) {
    insert();
    const MemcardExtensionCodec codec = {
        [](int, const u8*, const u8* bytes, u32 length) { return length == 0 || bytes[0] == 'x' ? 0 : -1; },
        [](int, const u8*, u8* out, u32) { return out[0] = 'x', 1u; }};
    memcard_set_extension_codec(codec);
    EXPECT_EQ(save(0, 1), CARD_FLUSH_REFUSED) << "the card was read without it";
    insert();
    EXPECT_EQ(save(0, 1), CARD_FLUSH_OK);
    EXPECT_EQ(content().size(), CARD_BYTES + 1);
    put(std::vector<u8>(CARD_BYTES + 1, 'y'));
    insert();
    EXPECT_EQ(save(0, 1), CARD_FLUSH_REFUSED);
}

TEST_F(CardFiles, MoveOnlyToFoldersWithoutCards) {
    insert();
    save(100, 1);
    const std::string other = folder + "/other";
    EXPECT_EQ(memcard_rebind_dir(other.c_str()), 0);
    EXPECT_EQ(file_size(other + "/card1.mcd"), i64(CARD_BYTES));
    EXPECT_EQ(save(100, 2), CARD_FLUSH_OK);
    EXPECT_EQ(memcard_rebind_dir(folder.c_str()), -1);
    EXPECT_EQ(content()[100 * 128], 1);
}

// --- Cards that other programs write, too ---

// Changes one frame of the file as another program would do it, either in place or by replacing the file.
void change(const std::string& file, u32 frame, bool in_place) {
    std::vector<u8> bytes;
    ASSERT_EQ(read_file(file, bytes, 1 << 20), FileRead::ok);
    std::fill_n(bytes.begin() + frame * CARD_FRAME_BYTES, CARD_FRAME_BYTES, 0x77);
    SharedFile known = {file, {}};
    read_shared_file(known, 1 << 20);
    if (in_place)
        ASSERT_EQ(write_shared_file(known, bytes), SharedWrite::ok);
    else
        ASSERT_TRUE(write_file_fast(file, bytes.data(), bytes.size()));
}

TEST_F(CardFiles, KeepChangesByOtherPrograms) {
    enum { KNOWN = 1, UNKNOWN = 900, OWN = 100 };
    for (const bool in_place : {true, false}) {
        fs::remove(file);
        insert();
        u8 frame[CARD_FRAME_BYTES];
        memcard_read_sector(0, KNOWN, frame);
        EXPECT_EQ(save(OWN, 1), CARD_FLUSH_OK);
        EXPECT_FALSE(memcard_check_exchanged(0));

        change(file, UNKNOWN, in_place); // this change doesn't matter, because the guest has never read that frame
        EXPECT_EQ(save(OWN, 2), CARD_FLUSH_OK);
        EXPECT_FALSE(memcard_check_exchanged(0));
        EXPECT_EQ(content()[UNKNOWN * 128], 0x77);
        EXPECT_EQ(content()[OWN * 128], 2);

        change(file, KNOWN, in_place);
        EXPECT_EQ(save(OWN, 3), CARD_FLUSH_EXCHANGED);
        EXPECT_EQ(content()[OWN * 128], 2);
        EXPECT_TRUE(memcard_check_exchanged(0));
        memcard_read_sector(0, KNOWN, frame);
        EXPECT_EQ(frame[0], 0x77);
        EXPECT_EQ(save(OWN, 3), CARD_FLUSH_OK);
        EXPECT_EQ(content()[KNOWN * 128], 0x77);
    }
}

// A network drive can report an error even though it has written the data.
TEST_F(CardFiles, KeepTheCardAfterAWriteThatOnlySeemedToFail) {
    insert();
    EXPECT_EQ(save(100, 1), CARD_FLUSH_OK);
    const std::vector<u8> frame(CARD_FRAME_BYTES, 2);
    memcard_write_sector(0, 100, frame.data());
    std::vector<u8> written = content();
    std::ranges::copy(frame, written.begin() + 100 * CARD_FRAME_BYTES);
    put(written);
    memcard_flush(0);
    EXPECT_EQ(memcard_last_flush_result(0), CARD_FLUSH_OK);
    EXPECT_FALSE(memcard_check_exchanged(0));
}

TEST_F(CardFiles, KeepChangesByOtherProgramsIfOpeningFails) {
    enum { UNKNOWN = 900, OWN = 100 };
    insert();
    change(file, UNKNOWN, true);
    s_opens_to_fail = 2;
    EXPECT_EQ(save(OWN, 1), CARD_FLUSH_FAILED);
    EXPECT_EQ(save(OWN, 1), CARD_FLUSH_OK);
    EXPECT_EQ(content()[UNKNOWN * 128], 0x77);
    EXPECT_EQ(content()[OWN * 128], 1);
}

// On some file systems, timestamps may stay the same for several seconds.
TEST_F(CardFiles, AreComparedByContentRatherThanTime) {
    insert();
    SharedFile old = {file, {}}, now = {file, {}};
    read_shared_file(old, 1 << 20);
    change(file, 100, true);
    read_shared_file(now, 1 << 20);
    const std::vector<u8> changed = std::exchange(now.content, old.content); // as if the times hadn't changed
    EXPECT_TRUE(is_shared_file_changed(now));
    EXPECT_EQ(write_shared_file(now, old.content), SharedWrite::changed);
    EXPECT_EQ(content(), changed);
}

TEST_F(CardFiles, ThatAreLockedDontBlock) {
    insert();
    const int other = open(file.c_str(), O_RDONLY);
    ASSERT_EQ(flock(other, LOCK_EX), 0);
    EXPECT_EQ(save(100, 1), CARD_FLUSH_FAILED);
    EXPECT_EQ(save(101, 1), CARD_FLUSH_FAILED);
    close(other);
    EXPECT_EQ(save(102, 1), CARD_FLUSH_OK);
    for (const u32 frame : {100u, 101u, 102u}) EXPECT_EQ(content()[frame * CARD_FRAME_BYTES], 1) << frame;
}

TEST_F(CardFiles, MayBeInBothSlots) {
    const MemcardChoice twice[] = {{file.c_str(), true}, {file.c_str(), true}};
    memcard_init_slots(folder.c_str(), twice);
    u8 frame[CARD_FRAME_BYTES];
    memcard_read_sector(1, 100, frame);
    EXPECT_EQ(save(100, 1), CARD_FLUSH_OK);
    EXPECT_TRUE(memcard_check_exchanged(1));
    memcard_read_sector(1, 100, frame);
    EXPECT_EQ(frame[0], 1);
}

TEST_F(CardFiles, AreComparedWithLoadedStates) {
    insert();
    save(100, 1);
    std::vector<u8> state(memcard_snapshot_bytes());
    memcard_snapshot_write(state.data());
    const auto is_exchanged = [&] {
        memcard_snapshot_read(state.data(), u32(state.size()));
        return memcard_check_exchanged(0);
    };
    EXPECT_FALSE(is_exchanged());
    save(100, 2);
    EXPECT_TRUE(is_exchanged());
    save(100, 1);
    EXPECT_FALSE(is_exchanged());
    memcard_snapshot_missing();
    memcard_snapshot_write(state.data()); // the state was saved before the guest noticed the exchange
    EXPECT_TRUE(is_exchanged());
}

} // namespace

// The content of memory cards and the files that hold it, independent of the slots.
#include "runtime/devices/memcard/memcard_local.h"

#include <cerrno>
#include <chrono>
#include <cstring>
#include <filesystem>
#include <unistd.h>

// Numbers of frames in the first block: the directory entries of the 15 blocks, the list of broken frames, and a copy of the
// header in frame 0.
constexpr u32 DIRECTORY = 1, BROKEN_LIST = 16, BROKEN_LIST_END = 36, HEADER_COPY = 63, FIRST_BLOCK = 64;

void memcard_format(u8 out[CARD_BYTES]) {
    auto frame = [&](u32 number) { return out + number * CARD_FRAME_BYTES; };
    memset(out, 0, FIRST_BLOCK * CARD_FRAME_BYTES);
    memset(frame(FIRST_BLOCK), 0xFF, CARD_BYTES - FIRST_BLOCK * CARD_FRAME_BYTES);
    for (u32 number : {0u, HEADER_COPY}) {
        memcpy(frame(number), "MC", 2);
        frame(number)[127] = 'M' ^ 'C';
    }
    for (u32 number = DIRECTORY; number < BROKEN_LIST; number++) {
        frame(number)[0] = frame(number)[127] = 0xA0; // marks the entry as free
        memset(frame(number) + 8, 0xFF, 2);           // no next block
    }
    for (u32 number = BROKEN_LIST; number < BROKEN_LIST_END; number++) {
        memset(frame(number), 0xFF, 4); // no broken frame
        memset(frame(number) + 8, 0xFF, 2);
    }
}

int memcard_format_file(const char* path) {
    std::vector<u8> card(CARD_BYTES);
    memcard_format(card.data());
    return write_file_atomic(path, card.data(), card.size()) ? 0 : -1;
}

static i64 modification_time(const char* path) {
    std::error_code error;
    const auto time = std::filesystem::last_write_time(path, error);
    if (error) return 0;
    const auto since_1970 = std::chrono::file_clock::to_sys(time).time_since_epoch();
    return std::chrono::duration_cast<std::chrono::seconds>(since_1970).count();
}

// Returns whether the file has a header before the card, as some programs write it. If the header were taken for the card, the
// card would look unformatted, and the game would offer to format it.
static bool begins_with_a_header(const std::vector<u8>& file) {
    const u8* card = file.data() + file.size() - CARD_BYTES;
    return card != file.data() && !memcmp(card, "MC", 2) && memcmp(file.data(), "MC", 2) != 0;
}

bool card_is_protected(const std::string& path) {
    return access(path.c_str(), R_OK | W_OK) != 0 && (errno == EACCES || errno == EPERM || errno == EROFS);
}

const char* card_problem(const std::vector<u8>& file) {
    if (file.size() < CARD_BYTES) return "Not a memory card (too short)";
    return begins_with_a_header(file) ? "Unsupported format: export it as .mcr" : nullptr;
}

const char* missing_card_problem(const std::string& path) {
    std::error_code error;
    const std::filesystem::path file = path, folder = file.has_parent_path() ? file.parent_path() : ".";
    if (is_symlink(file, error)) return "Broken link";
    if (!is_directory(folder, error)) return "Folder not found";
    return folder_is_writable(folder) ? nullptr : "Folder is read-only";
}

int memcard_summary_path(const char* path, MemcardSummary* out) {
    if (!out) return -1;
    *out = {};
    out->total_blocks = 15;
    if (!path || !*path) return 0;
    std::vector<u8> file;
    const FileRead result = read_file(path, file, MAX_CARD_FILE_BYTES);
    out->problem = result == FileRead::ok       ? card_problem(file)
                   : result == FileRead::failed ? CARD_UNREADABLE
                                                : missing_card_problem(path);
    if (result != FileRead::ok) return 0;
    out->exists = 1;
    out->file_size = i64(file.size());
    out->modified = modification_time(path);
    out->valid = file.size() >= CARD_BYTES && !memcmp(file.data(), "MC", 2);
    for (u32 block = 0; out->valid && block < 15; block++) {
        out->block_used[block] = file[(DIRECTORY + block) * CARD_FRAME_BYTES] >> 4 == 5;
        out->used_blocks += out->block_used[block];
    }
    const bool is_too_long = file.size() > 2 * CARD_BYTES;
    if (!out->problem && out->valid && is_too_long) out->problem = "Can't be saved (too long)";
    if (!out->problem && card_is_protected(path)) out->problem = CARD_PROTECTED;
    if (!out->problem && !out->valid) out->problem = is_too_long ? "Not a memory card" : "Not formatted";
    return 0;
}

// Handles battery saves, and passwords that are stored in them.
#include "launcher/consoles/consoles.h"
#include "launcher/model/model.h"
#include "launcher/text.h"
#include "platform/files.h"

#include <algorithm>
#include <filesystem>
#include <fmt/core.h>
#include <vector>

namespace fs = std::filesystem;

constexpr u64 LARGEST_SAVE = 16 << 20;

static bool copy_file(const std::string& from, const std::string& to) {
    std::vector<u8> data;
    return read_file(from, data, LARGEST_SAVE) == FileRead::ok && write_file_atomic(to, data.data(), data.size());
}

static bool keep_backup(const std::string& save) { return !file_exists(save) || copy_file(save, save + ".bak"); }

void launcher_model_import_sram(LauncherModel* model, const char* from) {
    const std::string save = text_or(model->info.battery_save_path, "");
    if (!save.empty() && has_text(from) && keep_backup(save)) copy_file(from, save);
}

void launcher_model_clear_sram(LauncherModel* model) {
    const std::string save = text_or(model->info.battery_save_path, "");
    std::error_code error;
    if (file_exists(save) && keep_backup(save)) fs::remove(save, error);
}

// --- Twelve digits of 1 to 8 in a record of the save ---

static constexpr u8 TAG[8] = "PASSWRD";
enum { VERSION_AT = 8, DIGITS_AT = 9, DIGITS = 12, CHECK_AT = 21, RECORD_SIZE = 22 };

static u8 check_byte(const u8* digits) {
    u32 hash = digits[0] ^ 0x9A;
    for (int i = 1; i < DIGITS; i++) hash = (hash * 33) ^ digits[i];
    return u8(hash);
}

static size_t record_offset(const LauncherModel* model) { return size_t(std::max(model->info.password_record_offset, 0)); }

static std::string digits_in(const std::vector<u8>& save, size_t offset) {
    if (save.size() < offset + RECORD_SIZE) return "";
    const u8* record = &save[offset];
    const u8* digits = record + DIGITS_AT;
    const bool valid = !memcmp(record, TAG, sizeof TAG) && record[VERSION_AT] == 1 && record[CHECK_AT] == check_byte(digits);
    std::string text;
    for (int i = 0; valid && i < DIGITS; i++) {
        if (digits[i] < 1 || digits[i] > 8) return "";
        text += fmt::format("{}{}", i && i % 4 == 0 ? "-" : "", digits[i]);
    }
    return text;
}

void launcher_model_password_reload(LauncherModel* model) {
    model->password.clear();
    std::vector<u8> save;
    if (has_text(model->info.password_save_path)) {
        read_file(model->info.password_save_path, save, LARGEST_SAVE);
        model->password = digits_in(save, record_offset(model));
    } else if (has_text(model->info.password_text_path)) {
        read_text_file(model->info.password_text_path, model->password, LARGEST_SAVE);
        model->password.resize(std::min(model->password.find_first_of("\r\n"), model->password.size()));
    }
}

static bool parse_digits(const char* text, u8 digits[DIGITS]) {
    int count = 0;
    for (; *text; text++) {
        if (strchr("\t\n\r -", *text)) continue;
        if (*text < '1' || *text > '8' || count == DIGITS) return false;
        digits[count++] = u8(*text - '0');
    }
    return count == DIGITS;
}

static void write_digits(const LauncherModel* model, const u8* digits) {
    const char* path = model->info.password_save_path;
    const size_t offset = record_offset(model);
    const size_t usual_size = model->info.password_save_size > 0 ? size_t(model->info.password_save_size) : 2048;
    std::vector<u8> save;
    if (read_file(path, save, LARGEST_SAVE) == FileRead::failed) return;
    save.resize(std::max({save.size(), usual_size, offset + RECORD_SIZE}));
    u8* record = &save[offset];
    memcpy(record, TAG, sizeof TAG);
    record[VERSION_AT] = 1;
    memcpy(record + DIGITS_AT, digits, DIGITS);
    record[CHECK_AT] = check_byte(digits);
    write_file_atomic(path, save.data(), save.size());
}

void launcher_model_password_commit(LauncherModel* model, const char* text) {
    u8 digits[DIGITS];
    if (has_text(model->info.password_save_path)) {
        if (!parse_digits(text_or(text, ""), digits)) return;
        write_digits(model, digits);
    } else if (has_text(model->info.password_text_path)) {
        const std::string line = std::string(text_or(text, "")) + "\n";
        write_file_atomic(model->info.password_text_path, line.data(), line.size());
    }
    launcher_model_password_reload(model);
}

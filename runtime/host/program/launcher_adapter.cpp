#include "runtime/host/program/launcher_adapter.h"

#include "config/game_config.h"
#include "config/host_paths.h"
#include "launcher/text.h"
#include "platform/drives.h"
#include "platform/files.h"
#include "runtime/devices/memcard/memcard.h"
#include "runtime/disc/disc_identity.h"
#include "runtime/disc/disc_path.h"
#include "runtime/host/program/regional.h"
#include "runtime/media/bios_choice.h"
#include "runtime/media/disc_choice.h"
#include "runtime/media/owner.h"
#include "runtime/media/raw_dump.h"
#include "runtime/window/message_boxes.h"

#include <atomic>
#include <fmt/core.h>

namespace fs = std::filesystem;

LauncherAdapter g_launcher_adapter;

// --- Discs ---

static bool has_checksum(const PSXTovelV4::GameConfig& title) { return title.has_disc_crc || !title.disc_sha1.empty(); }

static bool is_as_expected(const PSXTovelV4::DiscIdentity& disc) {
    return (disc.crc_match || !disc.crc_check_requested) && disc.sha1_match;
}

static int disc_verdict(const PSXTovelV4::DiscIdentity& disc) {
    if (!disc.opened || !disc.iso_found || !disc.serial_match) return DISC_VERDICT_REJECTED;
    if (!disc.cut.empty() || !disc.missing.empty()) return DISC_VERDICT_INCOMPLETE;
    return disc.crc_computed && !is_as_expected(disc) ? DISC_VERDICT_WARNINGS : DISC_VERDICT_VERIFIED;
}

static std::string disc_message(const PSXTovelV4::DiscIdentity& disc, int verdict) {
    if (!disc.cut.empty()) return disc.cut + " The game will stop when it gets there. Copy the image again.";
    if (verdict == DISC_VERDICT_VERIFIED || verdict == DISC_VERDICT_INCOMPLETE)
        return disc.netplay_ok ? disc.missing : disc.netplay_message;
    if (verdict == DISC_VERDICT_WARNINGS)
        return fmt::format("This is {}, but not the expected edition. It may not work.", g_title_name);
    if (!disc.opened || !disc.iso_found) return disc.message.empty() ? "This isn't a PlayStation disc image." : disc.message;
    return fmt::format("This disc belongs to another game{}. {} needs {}. To play this disc, run psxtovel --disc FILE.",
                       disc.serial.empty() ? "" : " (" + disc.serial + ")", g_title_name, id_of(*g_launcher_adapter.title));
}

// Checks whether the disc is the title's. If `with_checksum` is set, the whole image is read as well. `has_matched` is set to
// true if that was completed and the disc is the title's.
static TovelLauncherCDiscVerify judge_disc(const std::string& path, bool with_checksum, std::stop_token stop = {},
                                           bool* has_matched = nullptr) {
    const PSXTovelV4::GameConfig& title = *g_launcher_adapter.title;
    const bool over_net = g_launcher_adapter.over_net;
    const PSXTovelV4::DiscIdentity disc = identify_for_title(title, path, over_net, with_checksum, std::move(stop));
    if (has_matched) *has_matched = disc.crc_computed && is_as_expected(disc);
    TovelLauncherCDiscVerify answer = {};
    copy_text(answer.serial,
              (disc.serial.empty() && disc.serial_match ? expected_serial_for_disc(path, title) : disc.serial).c_str());
    copy_text(answer.region, (disc.region.empty() && disc.serial_match ? title.region : disc.region).c_str());
    answer.identified = disc.iso_found;
    answer.fingerprint_ok = disc.netplay_ok;
    answer.verdict = disc_verdict(disc);
    answer.is_raw_dump = !disc.iso_found && has_size_of_dump(path);
    copy_text(answer.message, disc_message(disc, answer.verdict).c_str());
    answer.disc_number = roster_index_for_disc(title, normalize_disc_path_for_launch(path)) + 1;
    if (!over_net) return answer;
    answer.track_count = disc.track_count;
    copy_text(answer.fingerprint, disc.toc_fingerprint.c_str());
    return answer;
}

static bool judge_regional(const char* path, TovelLauncherCDiscVerify& out) {
    const int region = PSXTovelV4::regional::picked(path);
    if (!region) return false;
    out.regional_handoff = region == 1;
    out.verdict = region == 1 ? DISC_VERDICT_VERIFIED : DISC_VERDICT_REJECTED;
    return true;
}

int ae_disc_verify(const char* path, TovelLauncherCDiscVerify* out) {
    if (!has_text(path) || !out) return 0;
    *out = {};
    if (!judge_regional(path, *out)) *out = judge_disc(path, has_checksum(*g_launcher_adapter.title));
    return 1;
}

// --- Discs, examined in the background ---

// The result of an examination in the background. The window can't wait for a drive that doesn't answer.
struct Examination {
    TovelLauncherCDiscVerify answer;
    std::atomic<bool> done;
};
static struct {
    std::shared_ptr<Examination> last;
    std::stop_source stop;
    DriveQuestion question;
} s_examination;

// Returns the file that remembers the last disc whose checksum matched. That disc isn't read again until its file changes.
static std::string examined_file() { return program_folder() + "/disc_examined.cfg"; }

static std::string examined_disc(const std::string& path) {
    const fs::path image = PSXTovelV4::resolve_disc_path(path).data_path;
    std::error_code error;
    const u64 size = fs::file_size(image, error);
    const i64 time = fs::last_write_time(image, error).time_since_epoch().count();
    const PSXTovelV4::GameConfig& title = *g_launcher_adapter.title;
    return fmt::format("{}\nsize={} time={} crc32={:08X} sha1={}\n", image.string(), size, time, title.disc_crc,
                       title.disc_sha1);
}

static void stop_examination() {
    s_examination.stop.request_stop();
    s_examination.question.wait();
    s_examination.last = nullptr;
}

int ae_disc_recognize(const char* path, TovelLauncherCDiscVerify* out) {
    if (!has_text(path) || !out) return 0;
    stop_examination();
    *out = {};
    if (judge_regional(path, *out)) return 1;
    *out = judge_disc(path, false);
    if (!has_checksum(*g_launcher_adapter.title) || out->verdict != DISC_VERDICT_VERIFIED) return 1;
    constexpr u64 LONGEST = 1 << 16;
    const std::string examined = examined_disc(path);
    if (std::string last; read_text_file(examined_file(), last, LONGEST) == FileRead::ok && last == examined) return 1;
    s_examination.last = std::make_shared<Examination>();
    s_examination.stop = {};
    s_examination.question.begin(
        [disc = std::string(path), examined, examination = s_examination.last, stop = s_examination.stop.get_token()] {
            bool has_matched = false;
            examination->answer = judge_disc(disc, true, stop, &has_matched);
            if (has_matched) write_file_atomic(examined_file(), examined.data(), examined.size());
            examination->done = true;
        });
    return 1;
}

int ae_disc_examined(TovelLauncherCDiscVerify* out) {
    const bool has_answer = out && s_examination.last && s_examination.last->done;
    if (has_answer) {
        out->verdict = s_examination.last->answer.verdict;
        copy_text(out->message, s_examination.last->answer.message);
    }
    if (has_answer || !out) stop_examination();
    return has_answer;
}

// --- BIOS images ---

static constexpr char BIOS_LABEL[] = "SCPH1001.BIN";

static std::string bios_message(const char* path, TovelLauncherCBiosVerify& answer) {
    constexpr i64 BIOS_BYTES = 524288;
    const std::string file = resolve_bios_path(path, g_launcher_adapter.argv0.c_str());
    const i64 size = drive_answers(file) ? file_size(file) : -1;
    if (size < 0) return "BIOS file not found.";
    if (size != BIOS_BYTES) return fmt::format("BIOS must be exactly {} bytes (got {}). Use {}.", BIOS_BYTES, size, BIOS_LABEL);
    u32 crc = 0;
    u64 read = 0;
    const PsxBiosBackend* backend = bios_backend_for_file(file, &crc, &read);
    if (read != u64(BIOS_BYTES)) return "Failed to read BIOS file.";
    answer.needs_build = backend && !backend->tables && psx_bios_module_supported() &&
                         !psx_bios_module_is_cached(bios_module_source(file, backend, g_launcher_adapter.argv0.c_str()));
    if (answer.needs_build)
        return fmt::format("{} (CRC OK). Prepare it once for this build (about a minute); then it is ready every launch.",
                           backend->image->image_id);
    answer.accepted = backend != nullptr;
    if (backend) return fmt::format("{} (CRC OK, ready).", backend->image->image_id);
    answer.crc_mismatch = 1;
    return "This BIOS is not compiled into this build and cannot be added to it. Use one this build accepts, or clear the "
           "field for OpenBIOS.";
}

int ae_bios_verify(const char* path, TovelLauncherCBiosVerify* out) {
    if (!out) return 0;
    *out = {};
    if (has_text(path)) {
        copy_text(out->message, bios_message(path, *out).c_str());
        return 1;
    }
    out->accepted = g_own_bios_allowed && psx_bios_bundled();
    copy_text(out->message,
              out->accepted ? "Using bundled OpenBIOS." : fmt::format("PlayStation BIOS required ({}).", BIOS_LABEL).c_str());
    return 1;
}

int ae_bios_prepare(const char* path, char* message, size_t message_size, LauncherProgressFn progress, void* user) {
    const char* argv0 = g_launcher_adapter.argv0.c_str();
    const fs::path file = resolve_bios_path(has_text(path) ? path : "", argv0);
    const PsxBiosBackend* backend = bios_backend_for_file(file);
    std::string error = file.empty() ? "No BIOS selected." : "no shipped profile matches this image (size/CRC)";
    const auto tell = [&](float fraction, const char* text) {
        if (progress) progress(user, fraction, text);
    };
    const bool is_made = backend && psx_bios_module_make(bios_module_source(file, backend, argv0), error, tell);
    if (message && message_size) copy_text(message, message_size, is_made ? "" : error.c_str());
    return is_made;
}

// --- Memory cards ---

int ae_memcard_inspect(const char* path, TovelLauncherCMemcard* out) {
    MemcardSummary card = {};
    if (!has_text(path) || !out) return 0;
    if (!ask_drive(path, card,
                   [file = std::string(path)](MemcardSummary& found) { memcard_summary_path(file.c_str(), &found); }))
        card.problem = "Drive not responding";
    out->formatted = card.valid;
    out->used_blocks = card.used_blocks;
    memcpy(out->block_used, card.block_used, sizeof out->block_used);
    copy_text(out->problem, card.problem);
    return 1;
}

// --- Raw dumps ---

int ae_prepare_disc(const char* source, char* out, size_t out_size, char* message, size_t message_size) {
    if (!has_text(source) || !out || !out_size) return 0;
    fs::path made;
    std::string problem = convert_dump(source, made);
    if (made.native().size() >= out_size) {
        problem = "The converted disc's path is too long for the launcher: " + made.string();
        made.clear();
    }
    copy_text(out, out_size, made.c_str());
    if (message && message_size) copy_text(message, message_size, problem.c_str());
    return problem.empty();
}

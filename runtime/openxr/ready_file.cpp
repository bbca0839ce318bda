#include "runtime/openxr/ready_file.h"

#include "common/log.h"
#include "platform/clock.h"
#include "platform/environment.h"
#include "platform/files.h"
#include "runtime/openxr/openxr.h"
#include "runtime/state/savestate.h"

#include <filesystem>
#include <fmt/format.h>

static struct {
    int slot = -1;     // slot that is being loaded, or -1
    u32 loads_before;  // saves and loads that had finished when this load was requested
    const char* error; // null if nothing has failed so far
} s_load;

void openxr_ready_record_load_request(int slot, const char* error) {
    s_load = {error ? -1 : slot, savestate_get_status().generation, error};
}

static std::string wanted_path() {
    const char* path = env_text("PSX_OPENXR_READY_FILE");
    if (!*path) return "";
    std::error_code error;
    const bool exists = std::filesystem::exists(path, error);
    if (!exists && !error) return path;
    log_error("refusing %s OpenXR readiness path '%s'", exists ? "existing" : "unreadable", path);
    return "";
}

// Returns the number of pictures that were shown before the last load or before the current session. They don't count.
static u64 pictures_before(const OpenXrStats& xr) {
    static u64 s_before, s_session;
    const SavestateStatus state = savestate_get_status();
    const bool is_over =
        s_load.slot >= 0 && state.generation != s_load.loads_before && state.last_was_load && state.last_slot == s_load.slot;
    if (is_over && !state.last_ok) s_load.error = "state_load_failed";
    if (is_over) s_load.slot = -1;
    if (is_over || xr.session_generation != s_session) s_before = xr.submitted;
    s_session = xr.session_generation;
    return s_before;
}

static std::string receipt(u64 frame, const OpenXrStats& xr) {
    return fmt::format(R"({{"schema":2,"ready":{:d},"error":"{}","frame":{},"openxr":{{"session_generation":{},)"
                       R"("submitted_session_generation":{},"running":{},"tracking":{},"submitted":{},"empty":{},)"
                       R"("failures":{}}},"savestate":{{{}}}}})"
                       "\n",
                       !s_load.error, s_load.error ? s_load.error : "", frame, xr.session_generation,
                       xr.submitted_session_generation, xr.running, xr.tracking, xr.submitted, xr.empty, xr.failures,
                       savestate_status_json());
}

void openxr_ready_report_tick(u64 frame) {
    static std::string s_path = wanted_path();
    static u64 s_retry_ms;
    if (s_path.empty()) return;
    OpenXrStats xr;
    psx_openxr_stats(&xr);
    const bool shows = xr.submitted > pictures_before(xr) && xr.running && xr.tracking &&
                       xr.session_generation == xr.submitted_session_generation;
    const bool is_ready = shows && s_load.slot < 0;
    if ((!is_ready && !s_load.error) || psx_host_mono_ms() < s_retry_ms) return;
    const std::string text = receipt(frame, xr);
    std::string error;
    if (write_file_atomic(s_path, text.data(), text.size(), &error)) return s_path.clear();
    log_error("cannot publish OpenXR startup receipt '%s': %s", s_path.c_str(), error.c_str());
    s_retry_ms = psx_host_mono_ms() + 1000;
}

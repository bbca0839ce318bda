// Reads the title's field of view from its configuration file.
#include "common/log.h"
#include "common/toml_text.h"
#include "platform/files.h"
#include "runtime/gte/gte.h"

#include <cmath>
#include <stdexcept>

namespace {

double read_fov_scale(const std::filesystem::path& file) {
    std::string text, fault;
    if (read_text_file(file, text, 1 << 20, &fault) != FileRead::ok) throw std::runtime_error(fault);
    const toml::value root = parse_toml(text, file.string());
    if (!root.contains("video") || !root.at("video").is_table()) return 1.0;
    const toml::value& video = root.at("video");
    if (!video.contains("fov_scale")) return 1.0;

    const toml::value& entry = video.at("fov_scale");
    if (!entry.is_floating() && !entry.is_integer()) throw std::runtime_error("must be a number");
    const double scale = entry.is_floating() ? entry.as_floating() : double(entry.as_integer());
    if (!std::isfinite(scale) || scale <= 0 || scale > 8) throw std::runtime_error("must be > 0 and <= 8");
    return scale;
}

} // namespace

double psx_projection_scale_load_config(const std::filesystem::path& file) {
    try {
        return read_fov_scale(file);
    } catch (const std::exception& error) {
        log_warn("[video] fov_scale ignored (%s); using 1.0 (faithful)", error.what());
        return 1.0;
    }
}

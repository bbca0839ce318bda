#include "config/game_options.h"

#include "common/log.h"
#include "config/config_local.h"
#include "config/values.h"

namespace PSXTovelV4 {

static GameOption read_option(const Table& row) {
    GameOption option;
    option.name = row.get<std::string>("name");
    option.addr = parse_hex(row.get<std::string>("addr"), fmt::format("game_options [[option]] '{}' addr", option.name));
    const i64 size = row.get<i64>("size");
    if (size != 1 && size != 2) fail("game_options [[option]] '{}' size must be 1 or 2: {}", option.name, size);
    option.size = u32(size);
    if (row.has("init_store_pc"))
        option.init_store_pc =
            parse_hex(row.get<std::string>("init_store_pc"), fmt::format("game_options '{}' init_store_pc", option.name));
    option.has_range = row.read("max", option.max);
    if (!option.has_range) {
        if (row.has("min")) row.report_invalid("min", "used together with max");
        return option;
    }
    row.read("min", option.min);
    if (option.max < option.min) fail("game_options '{}' max ({}) < min ({})", option.name, option.max, option.min);
    return option;
}

std::vector<GameOption> load_game_options(const std::filesystem::path& path) {
    std::vector<GameOption> options;
    std::error_code ignored;
    if (!std::filesystem::exists(path, ignored)) return options;
    const toml::value document = read_config_file(path, "{} no longer exists");
    const auto remarks = read_document(document, [&](const Table& root) {
        for (const Table& row : root.rows("option")) options.push_back(read_option(row));
    });
    for (const std::string& remark : remarks) log_warn("%s: %s", path.c_str(), remark.c_str());
    return options;
}

} // namespace PSXTovelV4

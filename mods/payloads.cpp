#include "mods/payloads.h"

namespace PSXTovelV4 {

namespace fs = std::filesystem;

ModPayloads::Bytes ModPayloads::get(const fs::path& file, u64 offset, const std::string& sha256,
                                    const std::function<Bytes()>& load) {
    std::error_code unsized, undated;
    const u64 size = fs::file_size(file, unsized);
    const fs::file_time_type changed = fs::last_write_time(file, undated);
    if (unsized || undated) return load(); // load() reports the error
    Entry& entry = entries_[{file, offset, sha256}];
    if (!entry.bytes || entry.file_size != size || entry.changed != changed) entry = {size, changed, load()};
    return entry.bytes;
}

void ModPayloads::drop_unused() {
    std::erase_if(entries_, [](const auto& entry) { return entry.second.bytes.use_count() <= 1; });
}

} // namespace PSXTovelV4

// Caches the file contents that plans use. Each file is read and checked once, and again only after it has changed.
#pragma once

#include "common/types.h"

#include <filesystem>
#include <functional>
#include <map>
#include <memory>
#include <string>
#include <tuple>
#include <vector>

namespace PSXTovelV4 {

class ModPayloads {
public:
    using Bytes = std::shared_ptr<const std::vector<u8>>;

    // Returns the part of the file that begins at `offset` and has this digest. If it isn't cached, calls `load`, which reads
    // and checks it, and returns null on failure.
    Bytes get(const std::filesystem::path& file, u64 offset, const std::string& sha256, const std::function<Bytes()>& load);
    void drop_unused(); // frees payloads that no plan uses anymore

private:
    struct Entry {
        u64 file_size = 0;
        std::filesystem::file_time_type changed = {};
        Bytes bytes = nullptr;
    };
    std::map<std::tuple<std::filesystem::path, u64, std::string>, Entry> entries_;
};

} // namespace PSXTovelV4

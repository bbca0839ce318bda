// Recognizes archives, so that players can be told to unpack them first.
#pragma once

#include "common/types.h"

#include <span>
#include <string_view>

// Returns the archive's format, such as "ZIP", or null if the file isn't an archive. `file` only
// has to contain the first bytes.
inline const char* archive_kind(std::span<const u8> file) {
    static constexpr struct {
        std::string_view start;
        const char* kind;
    } archives[] = {{"PK\3\4", "ZIP"}, {"PK\5\6", "ZIP"},       {"PK\7\x8", "ZIP"},
                    {"Rar!", "RAR"},   {"7z\xBC\xAF", "7-Zip"}, {"\x1F\x8B", "gzip"}};
    const std::string_view bytes = {reinterpret_cast<const char*>(file.data()), file.size()};
    for (const auto& archive : archives)
        if (bytes.starts_with(archive.start)) return archive.kind;
    return nullptr;
}

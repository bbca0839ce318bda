// Computes the SHA-256 of a whole file.
#pragma once

#include "common/types.h"

#include <filesystem>

enum PsxFileHashResult { FILE_HASH_OK, FILE_HASH_NOT_OPENED, FILE_HASH_READ_ERROR };

// Computes the SHA-256 of the file's content. `digest` is written only if the result is FILE_HASH_OK.
PsxFileHashResult psx_sha256_file(const std::filesystem::path& path, u8 digest[32]);

#include "common/file_hash.h"

#include "common/sha256.h"
#include "platform/files.h"

#include <cstdio>
#include <memory>

PsxFileHashResult psx_sha256_file(const std::filesystem::path& path, u8 digest[32]) {
    constexpr size_t PIECE = 1 << 16;
    if (!is_file_or_drive(path)) return FILE_HASH_NOT_OPENED;
    const std::unique_ptr<FILE, int (*)(FILE*)> file(fopen(path.c_str(), "rb"), fclose);
    if (!file) return FILE_HASH_NOT_OPENED;
    setvbuf(file.get(), nullptr, _IONBF, 0);
    const auto piece = std::make_unique_for_overwrite<u8[]>(PIECE);
    PsxSha256Ctx hash;
    psx_sha256_init(&hash);
    while (const size_t count = fread(piece.get(), 1, PIECE, file.get())) psx_sha256_update(&hash, piece.get(), count);
    if (ferror(file.get())) return FILE_HASH_READ_ERROR;
    psx_sha256_final(&hash, digest);
    return FILE_HASH_OK;
}

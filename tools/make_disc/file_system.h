// The file system of the data track. Each file is placed where the layout says.
#pragma once

#include "common/types.h"

#include <filesystem>
#include <fstream>
#include <set>
#include <string>
#include <vector>

// A file on the disc. Its content is in a file of the host, in `bytes`, or in finished sector bodies.
struct DiscFile {
    std::string path; // such as "DATA/LEVEL1.BIN"; "DATA/" only makes the directory
    std::filesystem::path host;
    std::vector<u8> bytes;
    std::vector<u8> bodies; // sector bodies of streams and movies
    u32 sector = 0;         // sector at which the file begins; 0 for the next free one

    u64 size = 0; // set by the file system

    u32 sector_count() const;
};

class FileSystem {
public:
    // Places the files. Files without a sector of their own follow each other in the given order. Throws std::runtime_error if
    // the files can't be placed. `warnings` receives messages about things that only the console's own kernel can't handle.
    FileSystem(const std::string& volume, std::vector<DiscFile> files, std::vector<std::string>& warnings);

    u32 sector_count() const { return sector_count_; }
    void read(u32 lba, u8* sector);

private:
    struct Directory {
        std::string name, path;
        size_t parent = 0;
        std::vector<size_t> directories, files;
        u32 sector = 0, size = 0;
    };

    void make_directories();
    void check_names(std::vector<std::string>& warnings) const;
    std::vector<u8> directory_records(const Directory& directory) const;
    void place_files(u32 first_free);
    void write_path_tables();
    void write_volume_descriptor(const std::string& volume);
    u8* system_block(u32 lba);
    const DiscFile* file_at(u32 lba) const;
    void read_file(const DiscFile& file, u64 offset, u8* data);

    std::vector<DiscFile> files_;
    std::vector<size_t> by_place_; // files in the order of their sectors
    std::vector<Directory> directories_;
    std::vector<u8> system_; // user data from the volume descriptor to the last directory
    std::set<u32> ends_;     // last sectors of tables and directories
    u32 path_table_size_ = 0, path_table_sectors_ = 0;
    u32 sector_count_ = 0;
    const DiscFile* open_ = nullptr; // the file that stream_ reads
    std::ifstream stream_;
};

// Converts a host file's name to the one on the disc: capital letters, and '_' for characters that aren't allowed.
std::string disc_name(const std::string& host_name);

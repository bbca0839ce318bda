// Reads a disc image of any kind: a cue sheet with its track files, a single image file, a CHD image.
// A reader belongs to one thread at a time; other threads open readers of their own.
#pragma once

#include "common/types.h"
#include "runtime/include/console.h"

#include <fstream>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

namespace PSXTovelV4 {
struct CueSheet;
}

namespace PS1 {

// Disc times end at 99:59:74, so no sector after that can be addressed.
constexpr u32 MAX_DISC_SECTORS = 100 * 60 * 75;

struct CDTrack {
    i32 number;
    bool audio;
    u32 start_lba;  // index 1
    u32 pregap_lba; // where the track begins; equals start_lba when it has no pregap
};

struct ISOFileEntry {
    std::string name; // without the version: "SYSTEM.CNF"
    u32 lba;
    u32 size;
    bool directory;
    bool stream = false;   // it holds sound outside the 2048 bytes of user data
    bool cd_audio = false; // it represents an audio track
};

struct ISOExtent {
    u32 lba;
    u32 size;
};

// Looks up a file in the file system that `read` provides, 2048 bytes at a time. Either slash separates folders; upper and
// lower case are equal, and names are without their version: "DATA/MOVIE.STR".
using DiscSectorReader = std::function<bool(u32 lba, u8* user_data)>;
std::optional<ISOFileEntry> find_disc_file(const DiscSectorReader& read, const std::string& path);

struct CHDState;

class ISOReader {
public:
    ISOReader();
    ~ISOReader();
    ISOReader(const ISOReader&) = delete;
    ISOReader& operator=(const ISOReader&) = delete;

    // False when the image can't be mounted; the reader is closed then.
    bool Open(const std::string& path);
    void Close();
    bool IsOpen() const { return open_; }
    // Call after a failed read: reopens the files, which is necessary once an unplugged drive has come back. Returns the first
    // file that can't be reached or has changed; "" if all are there.
    std::string Reopen();
    // The file that holds the beginning of the disc.
    std::string GetBinPath() const { return path_; }

    // 2048 user bytes, or the whole 2352-byte sector. Silence that no file holds reads as zeros.
    bool ReadSector(u32 lba, u8* buffer);
    bool ReadRawSector(u32 lba, u8* buffer);
    bool HasRawSector(u32 lba) const; // else the image keeps only its user data

    // The table of contents; tracks are named by their number, from 1.
    u32 GetSectorCount() const;
    u32 MissingSectors() const; // that the disc has after the image's last one: the copy is incomplete
    i32 TrackCount() const { return static_cast<i32>(tracks_.size()); }
    u32 TrackStartLBA(int track) const;
    u32 TrackPregapLBA(int track) const;
    bool TrackIsAudio(int track) const;

    // The file system, with paths as find_disc_file takes them.
    std::string GetVolumeID() const { return volume_id_; }
    ISOExtent GetRootDirectory() const { return root_; }
    bool FindFile(const std::string& path, ISOFileEntry& entry);
    u64 ReadFile(const std::string& path, void* buffer, u64 maximum);
    u64 GetFileSize(const std::string& path);
    std::vector<ISOFileEntry> ListFiles(const std::string& directory = {});
    std::vector<ISOFileEntry> ListFilesByLBA(u32 lba, u32 size);

    // Stores in `raw` whether the image's first file holds whole sectors. Returns false if that can't be determined.
    static bool FirstFileIsRaw(const std::string& path, bool* raw);

private:
    // An open track file, and where its part of the disc begins.
    struct BinSegment {
        std::string path;
        std::ifstream stream;
        i64 size;
        u32 start_lba;
        u32 sector_count;
        bool raw;
    };
    // A run of consecutive sectors in a file, or a gap.
    struct BinSpan {
        u32 start_lba;
        u32 count;
        i32 segment; // -1: a gap, reads as zeros
        u32 file_sector;
    };

    bool OpenCHD(const std::string& path);
    bool OpenFiles(const PSXTovelV4::CueSheet& cue);
    bool BuildMap(const PSXTovelV4::CueSheet& cue);
    const BinSpan* SpanForLBA(u32 lba) const;
    const CDTrack* FindTrack(int number) const;
    bool ReadFromFile(const BinSpan& span, u32 lba, u32 offset, u32 length, u8* buffer);
    bool ParseVolumeDescriptor();
    DiscSectorReader SectorReader();

    bool open_ = false;
    std::string volume_id_;
    std::string path_;
    ISOExtent root_{};
    std::vector<CDTrack> tracks_;
    std::vector<BinSegment> segments_;
    std::vector<BinSpan> spans_; // ascending, without holes
    u32 total_sectors_ = 0;
    u32 volume_sectors_ = 0; // according to the file system
    std::unique_ptr<CHDState> chd_;
};

} // namespace PS1

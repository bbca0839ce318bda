// Reads disc images of any kind: cue sheets with their track files, single image files, and CHD images. A reader belongs to one
// thread at a time. Other threads have to open readers of their own.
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
    u32 start_lba;  // position of index 1
    u32 pregap_lba; // where the track begins; equals start_lba when it has no pregap
};

struct ISOFileEntry {
    std::string name; // name of the file without its version, such as "SYSTEM.CNF"
    u32 lba;
    u32 size;
    bool directory;
    bool stream = false;   // the file has sound outside the 2048 bytes of user data
    bool cd_audio = false; // the file represents an audio track
};

struct ISOExtent {
    u32 lba;
    u32 size;
};

// Finds a file in the file system that `read` provides, 2048 bytes at a time. The path looks like "DATA/MOVIE.STR", without the
// version. Folders may be separated by either kind of slash, and upper and lower case are treated alike.
using DiscSectorReader = std::function<bool(u32 lba, u8* user_data)>;
std::optional<ISOFileEntry> find_disc_file(const DiscSectorReader& read, const std::string& path);

struct CHDState;

class ISOReader {
public:
    ISOReader();
    ~ISOReader();
    ISOReader(const ISOReader&) = delete;
    ISOReader& operator=(const ISOReader&) = delete;

    // Opens an image. If the image can't be mounted, returns false and closes the reader.
    bool Open(const std::string& path);
    void Close();
    bool IsOpen() const { return open_; }
    // Reopens the files after a failed read. This is necessary once an unplugged drive has come back. Returns the first file
    // that can't be reached or has changed, or "" if all files are there.
    std::string Reopen();
    // Returns the path of the file that contains the beginning of the disc.
    std::string GetBinPath() const { return path_; }

    // Read the 2048 bytes of user data, or the whole sector of 2352 bytes. Silence that is in no file reads as zeros.
    bool ReadSector(u32 lba, u8* buffer);
    bool ReadRawSector(u32 lba, u8* buffer);
    bool HasRawSector(u32 lba) const; // false if the image only keeps user data

    // The table of contents. Tracks are identified by their number, beginning with 1.
    u32 GetSectorCount() const;
    u32 MissingSectors() const; // number of sectors that the image lacks at the end of the disc
    i32 TrackCount() const { return static_cast<i32>(tracks_.size()); }
    u32 TrackStartLBA(int track) const;
    u32 TrackPregapLBA(int track) const;
    bool TrackIsAudio(int track) const;

    // The file system. Paths have the same form as for find_disc_file.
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
        i32 segment; // -1 for a gap, which reads as zeros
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
    std::vector<BinSpan> spans_; // in ascending order, without holes
    u32 total_sectors_ = 0;
    u32 volume_sectors_ = 0; // size of the disc according to its file system
    std::unique_ptr<CHDState> chd_;
};

} // namespace PS1

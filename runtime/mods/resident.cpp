#include "runtime/mods/resident.h"

#include "common/json.h"
#include "common/ring.h"
#include "common/sha256.h"
#include "platform/clock.h"
#include "runtime/core/events.h"
#include "runtime/disc/iso_reader.h"
#include "runtime/include/guest_cycles.h"
#include "runtime/include/plugin_api.h"
#include "runtime/memory/memory.h"
#include "runtime/mods/mod_runtime_local.h"
#include "runtime/mods/resident_local.h"

#include <algorithm>
#include <cstring>
#include <fmt/format.h>

using namespace PSXTovelV4;

struct PSXResidentSink {
    PSXResidentPack& pack;
    u64 largest;
    std::string error;
    // Data from `derive`. It is only added to the pack at the end, because the plugin has pointers to the
    // files in the pack until then.
    PSXResidentPack derived;
};

static struct {
    std::string title, format, state = "none", error, path;
    u32 files, modified, derived, blobs;
    u64 bytes, milliseconds;
} s_status;

// --- Building ---

static bool add_blob(PSXResidentSink& sink, PSXResidentPack& to, const u8* bytes, u32 size) {
    if (size > sink.largest - sink.pack.payload.size() - sink.derived.payload.size()) {
        sink.error = "pack size limit";
        return false;
    }
    PSXResidentPack::Blob blob = {to.payload.size(), size, {}};
    psx_sha256_compute(bytes, size, blob.sha256);
    to.payload.insert(to.payload.end(), bytes, bytes + size);
    to.blobs.push_back(blob);
    return true;
}

static void add_derived(PSXResidentPack& pack, PSXResidentPack& derived) {
    for (PSXResidentPack::Blob& blob : derived.blobs) blob.offset += pack.payload.size();
    for (PSXResidentPack::Derived& record : derived.derived) record.blob += u32(pack.blobs.size());
    pack.payload.insert(pack.payload.end(), derived.payload.begin(), derived.payload.end());
    pack.blobs.insert(pack.blobs.end(), derived.blobs.begin(), derived.blobs.end());
    pack.derived = std::move(derived.derived);
}

static bool is_on_stock_disc(PS1::ISOReader& stock, const char* path, u32 size, const std::vector<u8>& sectors) {
    PS1::ISOFileEntry entry;
    if (!stock.FindFile(path, entry) || entry.directory || entry.size != size) return false;
    for (u32 at = 0; at < sectors.size(); at += USER_DATA_SIZE) {
        u8 sector[USER_DATA_SIZE];
        const u32 count = std::min(size - at, USER_DATA_SIZE);
        if (!stock.ReadSector(entry.lba + at / USER_DATA_SIZE, sector) || memcmp(sector, sectors.data() + at, count))
            return false;
    }
    return true;
}

static bool add_file(PSXResidentSink& sink, PS1::ISOReader& stock, const PSXResidentFile& file) {
    std::vector<u8> sectors;
    PSXResidentPack::File record = {};
    if (!mod_runtime_read_disc_file_sectors(file.path, 0, sectors, record.sector, record.size, &sink.error)) return false;
    record.rounded = u32(sectors.size());
    record.is_stock = is_on_stock_disc(stock, file.path, record.size, sectors);
    record.blob = u32(sink.pack.blobs.size());
    if (file.is_stock && !record.is_stock) {
        sink.error = std::string(file.path) + ": differs from the original disc";
        return false;
    }
    sink.pack.files.push_back(record);
    return add_blob(sink, sink.pack, sectors.data(), record.rounded);
}

static bool build(const PSXResidentSpec& spec, PSXResidentSink& sink) {
    PS1::ISOReader stock;
    stock.Open(mods().measured_disc.string());
    for (u32 i = 0; i < spec.file_count; i++)
        if (!add_file(sink, stock, spec.files[i])) return false;
    index_resident_files(sink.pack);
    if (spec.derive && !spec.derive(&sink, spec.user) && sink.error.empty())
        sink.error = std::string(spec.title) + ": derive failed";
    if (!sink.error.empty()) return false;
    add_derived(sink.pack, sink.derived);
    return true;
}

const PSXResidentPack* psx_resident_source(const PSXResidentSink* sink) { return sink ? &sink->pack : nullptr; }

int psx_resident_emit(PSXResidentSink* sink, const u8* bytes, u32 size, u32 first, u32 second, const u8 key[16]) {
    if (!sink || !key || (size && !bytes)) return 0;
    PSXResidentPack::Derived derived = {first, second, {}, u32(sink->derived.blobs.size())};
    memcpy(derived.key, key, sizeof derived.key);
    if (!add_blob(*sink, sink->derived, bytes, size)) return 0;
    sink->derived.derived.push_back(derived);
    return 1;
}

// --- Preparing ---

static bool is_valid(const PSXResidentSpec* spec) {
    return spec && spec->struct_size >= sizeof *spec && spec->kind <= 1 && spec->title && spec->format && spec->files &&
           spec->file_count &&
           std::all_of(spec->files, spec->files + spec->file_count, [](const auto& file) { return file.path; });
}

// Returns the disc's digest, and computes it if the commit hasn't done so. Commits only read the whole disc for mods
// whose manifests require that.
static std::string disc_digest() {
    static std::filesystem::path s_disc;
    static std::string s_digest;
    const RuntimeMods& state = mods();
    if (!state.disc_sha256.empty()) return state.disc_sha256;
    if (s_disc != state.measured_disc) measured_disc_digest(s_disc = state.measured_disc, s_digest, nullptr);
    return s_digest;
}

static void make_key(const PSXResidentSpec& spec, u8 key[32]) {
    const RuntimeMods& state = mods();
    std::string text = fmt::format("{}\n{}\n{} {} {}\n{}\n{}\n", spec.title, spec.format, spec.kind, spec.option,
                                   spec.file_count, state.plan.fingerprint, disc_digest());
    for (u32 i = 0; i < spec.file_count; i++) text += fmt::format("{} {}\n", spec.files[i].is_stock, spec.files[i].path);
    psx_sha256_compute(text.data(), text.size(), key);
}

// Returns whether the files are still at the same place on the disc. The digest isn't enough, because another of the title's
// discs may be in the drive.
static bool is_where_it_was(const PSXResidentSpec& spec, const PSXResidentPack& pack) {
    for (u32 i = 0; i < spec.file_count; i++) {
        u32 sector, size;
        if (!psx_mod_disc_file_extent(spec.files[i].path, &sector, &size) || sector != pack.files[i].sector ||
            size != pack.files[i].size)
            return false;
    }
    return true;
}

static std::string publish(const PSXResidentSpec& spec, const u8 key[32], const PSXResidentPack& pack) {
    const std::filesystem::path file = resident_cache_file(key);
    std::string error = "no cache directory";
    if (file.empty() || !save_resident_pack(file, key, pack, &error)) {
        psx_mod_counter_add("resident.cache_write_failed", 1);
        return "prepared (memory only: " + error + ")";
    }
    prune_resident_packs(file, spec.keep);
    s_status.path = file.string();
    return "prepared";
}

static bool prepare(const PSXResidentSpec& spec, PSXResidentPack& pack) {
    u8 key[32];
    make_key(spec, key);
    const std::filesystem::path file = has_plan() ? resident_cache_file(key) : "";
    if (!file.empty() && load_resident_pack(file, key, spec.file_count, pack)) {
        if (is_where_it_was(spec, pack)) {
            prune_resident_packs(file, spec.keep);
            psx_mod_counter_add("resident.verified", 1);
            s_status.path = file.string();
            s_status.state = "verified";
            return true;
        }
        psx_mod_counter_add("resident.cache_rejected", 1);
    }
    pack = {};
    PSXResidentSink sink = {pack, spec.largest ? std::min(spec.largest, LARGEST_PACK) : LARGEST_PACK, "", {}};
    if (!build(spec, sink)) {
        s_status.state = "failed";
        s_status.error = sink.error;
        return false;
    }
    s_status.state = has_plan() ? publish(spec, key, pack) : "prepared (uncached: no mod plan)";
    return true;
}

PSXResidentPack* psx_resident_prepare(const PSXResidentSpec* spec) {
    if (!is_valid(spec)) {
        psx_mod_counter_add("resident.invalid_spec", 1);
        return nullptr;
    }
    const u64 start = monotonic_ns();
    s_status = {};
    s_status.title = spec->title;
    s_status.format = spec->format;
    auto pack = std::make_unique<PSXResidentPack>();
    const bool done = prepare(*spec, *pack);
    psx_mod_counter_add(done ? "resident.prepared" : "resident.prepare_failed", 1);
    s_status.milliseconds = (monotonic_ns() - start) / 1000000;
    if (!done) return nullptr;
    s_status.files = u32(pack->files.size());
    s_status.modified = pack->modified;
    s_status.derived = u32(pack->derived.size());
    s_status.blobs = u32(pack->blobs.size());
    s_status.bytes = pack->payload.size();
    return pack.release();
}

void psx_resident_release(PSXResidentPack* pack) { delete pack; }

// --- What is in a pack ---

static const u8* bytes_of(const PSXResidentPack& pack, u32 blob) { return pack.payload.data() + pack.blobs[blob].offset; }
static const PSXResidentPack::File* file_of(const PSXResidentPack* pack, u32 file) {
    return pack && file < pack->files.size() ? &pack->files[file] : nullptr;
}

u32 psx_resident_file_count(const PSXResidentPack* pack) { return pack ? u32(pack->files.size()) : 0; }
u32 psx_resident_modified_files(const PSXResidentPack* pack) { return pack ? pack->modified : 0; }
u32 psx_resident_derived_count(const PSXResidentPack* pack) { return pack ? u32(pack->derived.size()) : 0; }
u32 psx_resident_file_lba(const PSXResidentPack* pack, u32 file) {
    const PSXResidentPack::File* found = file_of(pack, file);
    return found ? found->sector : 0;
}
u32 psx_resident_file_stock(const PSXResidentPack* pack, u32 file) {
    const PSXResidentPack::File* found = file_of(pack, file);
    return found ? found->is_stock : 0;
}

const u8* psx_resident_file(const PSXResidentPack* pack, u32 file, u32* size, u32* rounded) {
    const PSXResidentPack::File* found = file_of(pack, file);
    if (!found) return nullptr;
    if (size) *size = found->size;
    if (rounded) *rounded = found->rounded;
    return bytes_of(*pack, found->blob);
}

const u8* psx_resident_find_lba(const PSXResidentPack* pack, u32 sector, u32 bytes, u32* file) {
    if (!pack) return nullptr;
    const auto sector_of = [&](u32 i) { return pack->files[i].sector; };
    const auto behind = std::ranges::upper_bound(pack->by_sector, sector, {}, sector_of);
    if (behind == pack->by_sector.begin()) return nullptr;
    const PSXResidentPack::File& found = pack->files[*(behind - 1)];
    const u64 offset = u64(sector - found.sector) * USER_DATA_SIZE;
    if (offset + bytes > found.rounded) return nullptr;
    if (file) *file = *(behind - 1);
    return bytes_of(*pack, found.blob) + offset;
}

const u8* psx_resident_derived(const PSXResidentPack* pack, u32 index, u32* first, u32* second, u8 key[16], u32* size) {
    if (index >= psx_resident_derived_count(pack)) return nullptr;
    const PSXResidentPack::Derived& derived = pack->derived[index];
    if (first) *first = derived.first;
    if (second) *second = derived.second;
    if (key) memcpy(key, derived.key, sizeof derived.key);
    if (size) *size = pack->blobs[derived.blob].size;
    return bytes_of(*pack, derived.blob);
}

int psx_resident_guest_ranges_match(const PSXResidentPack* pack, u32 file, u32 offset, u32 address, u32 size) {
    const PSXResidentPack::File* found = file_of(pack, file);
    const u32 physical = physical_address(address);
    if (!found || u64(offset) + size > found->rounded || u64(physical) + size > g_psx_ram_size) return 0;
    return !memcmp(memory_get_ram_ptr() + physical, bytes_of(*pack, found->blob) + offset, size);
}

// --- Reports ---

namespace {

struct ReadEvent {
    u64 frame, cycle;
    const char* operation;
    i32 file;
    u32 sector, bytes;
    bool served;
};
constexpr u32 EVENTS = 8192;
Ring<ReadEvent> s_events;

} // namespace

u32 psx_resident_record(const char* operation, int file, u32 sector, u32 bytes, u32 served) {
    if (!s_events.armed()) s_events.arm(EVENTS);
    s_events.push({interrupts_vblank_count(), psx_cycle_count, operation && *operation ? operation : "?", file, sector, bytes,
                   served != 0});
    return served;
}

std::string psx_resident_status_json() {
    return fmt::format(R"({{"title":{},"format":{},"state":{},"error":{},"path":{},"files":{},"modified":{},)"
                       R"("derived":{},"blobs":{},"bytes":{},"ms":{}}})",
                       json_string(s_status.title), json_string(s_status.format), json_string(s_status.state),
                       json_string(s_status.error), json_string(s_status.path), s_status.files, s_status.modified,
                       s_status.derived, s_status.blobs, s_status.bytes, s_status.milliseconds);
}

std::string psx_resident_events_json(int first_frame, int last_frame, int most) {
    std::string entries;
    for (u64 n = s_events.oldest(); n < s_events.total() && most > 0; n++) {
        const ReadEvent& event = *s_events.get(n);
        if (i64(event.frame) < first_frame || (last_frame >= 0 && i64(event.frame) > last_frame)) continue;
        most--;
        entries += fmt::format(R"({}{{"seq":{},"frame":{},"cycle":{},"op":{},"file":{},"lba":{},"bytes":{},"served":{}}})",
                               entries.empty() ? "" : ",", n, event.frame, event.cycle, json_string(event.operation),
                               event.file, event.sector, event.bytes, int(event.served));
    }
    return fmt::format(R"({{"total":{},"capacity":{},"entries":[{}]}})", s_events.total(), EVENTS, entries);
}

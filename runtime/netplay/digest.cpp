#include "runtime/netplay/digest.h"

#include "common/crc32.h"
#include "runtime/core/cycles.h"
#include "runtime/devices/spu/spu.h"
#include "runtime/netplay/rollback.h"
#include "runtime/state/sections.h"

#include <algorithm>

namespace {

// Byte offsets at which the parts of a section end. The last part isn't listed: it takes the rest of the section.
struct PartEnds {
    u32 tag;
    std::vector<u32> ends;
};
const std::vector<PartEnds> PART_ENDS = {
    {9, {512, 3248}},         // sound chip: registers, voices
    {13, {10, 38, 475, 533}}, // serial port: registers, pads, cards, the byte being sent
};

void add_parts(std::vector<NetplayDigestPart>& parts, const StateSection& section, const u8* data, u32 size) {
    const auto split = std::ranges::find(PART_ENDS, section.tag, &PartEnds::tag);
    u32 start = 0, number = 0;
    const auto add_until = [&](u32 end) {
        parts.push_back({section.name, number++, crc32_compute(data + start, end - start)});
        start = end;
    };
    if (split != PART_ENDS.end())
        for (const u32 end : split->ends) add_until(std::min(end, size));
    add_until(size);
}

} // namespace

std::vector<NetplayDigestPart> netplay_digest_parts(const CPUState* cpu) {
    psx_devices_service_to_now();
    spu_catch_up();
    CPUState compared;
    psx_netplay_rb_cpu_for_present_digest(&compared, cpu);
    std::vector<NetplayDigestPart> parts = {{"game", 0, g_netplay_game_checksum}};
    std::vector<u8> written;
    for (const StateSection& section : state_sections()) {
        const u32 size = section.bytes();
        if (!size || section.tag == SECTION_KNOWN_CARDS) continue; // each player has their own cards
        if (!section.memory) {
            written.resize(size);
            section.write(compared, written.data());
        }
        add_parts(parts, section, section.memory ? section.memory() : written.data(), size);
    }
    return parts;
}

u32 netplay_digest(const CPUState* cpu) {
    u32 sum = ~0u;
    for (const NetplayDigestPart& part : netplay_digest_parts(cpu)) sum = crc32_update(sum, &part.crc, sizeof part.crc);
    return ~sum;
}

// Encodes sound as the CD-ROM drive plays it from interleaved sectors: ADPCM, 4 bits a sample.
#pragma once

#include "common/types.h"
#include "tools/make_disc/wav.h"

// Encodes a sound sector by sector.
class XaEncoder {
public:
    // The sound must have a rate of 37800 or 18900.
    explicit XaEncoder(const Sound& sound) : sound_(sound) {}

    bool finished() const { return at_ >= sound_.frames(); }
    bool at_last_sector() const;
    // Writes the next 2324 bytes to `data`, or silence after the end.
    void next_sector(u8* data);
    // Returns the subheader's byte for this kind of sound.
    u8 coding() const { return static_cast<u8>((sound_.channels == 2 ? 1 : 0) | (sound_.rate == 18900 ? 4 : 0)); }
    // Returns n if one in n sectors has to carry the sound at double speed.
    u32 interval() const { return (sound_.rate == 18900 ? 16u : 8u) * (sound_.channels == 2 ? 1 : 2); }

private:
    struct History {
        i32 old = 0, older = 0;
    };
    // Encodes 28 samples as 28 nibbles, and returns their parameter byte.
    static u8 encode_block(const i32* samples, History& history, u8* nibbles);
    void encode_group(u8* group);

    const Sound& sound_;
    size_t at_ = 0;
    History history_[2];
};

// The sound chip's two sections of a savestate. Sound RAM is a third one, written as is.
#include "runtime/devices/spu/spu_local.h"

#include "common/bytes.h"
#include "runtime/core/cycles.h"

// --- Fields ---

// The position in the block is stored as a sample's number and a fraction. Past the last sample, the fraction can exceed 1.
static void position_field(ByteWriter& out, const SpuVoice& voice) {
    const u32 index = spu_sample_index(voice);
    out.put_u32(index);
    out.put_u32(voice.position - index * ONE_SAMPLE);
}
static void position_field(ByteReader& in, SpuVoice& voice) {
    const u32 index = in.get_u32(), rest = in.get_u32();
    const bool valid = index <= BLOCK_SAMPLES && rest < (index < BLOCK_SAMPLES ? ONE_SAMPLE : 4 * ONE_SAMPLE);
    voice.position = valid ? index * ONE_SAMPLE + rest : ~0u;
}

template <typename Io, typename Sweeps> static void sweep_fields(Io& io, Sweeps& sweeps) {
    for (auto& sweep : sweeps) {
        io.value(sweep.level);
        io.value(sweep.counter);
    }
}

template <typename Io, typename Voice> static void voice_fields(Io& io, Voice& v) {
    const auto each = [&](auto&... field) { (io.value(field), ...); };
    each(v.active, v.address, v.repeat_address, v.bank, v.pending_bank);
    for (u32 i = 0; i < BLOCK_SAMPLES; ++i) io.value(v.samples[3 + i]);
    for (u32 i = 0; i < 3; ++i) io.value(v.samples[i]);
    position_field(io, v);
    each(v.previous, v.block_flags, v.level, v.envelope_counter, v.phase);
    sweep_fields(io, v.volume);
}

template <typename Io, typename State> static void fields(Io& io, State& spu) {
    const auto each = [&](auto&... field) { (io.value(field), ...); };
    each(spu.regs);
    for (int i = 0; i < GUEST_VOICES; ++i) voice_fields(io, spu.voices[i]);
    each(spu.transfer_address, spu.key_on_count, spu.end_flags, spu.key_on, spu.key_off, spu.irq_flag, spu.noise_level,
         spu.noise_timer, spu.reverb_address, spu.reverb_phase, spu.reverb_held, spu.reverb_out, spu.capture_position);
    sweep_fields(io, spu.main_volume);
    for (int i = 0; spu.private_in_use && i < SPU_PRIVATE_VOICES; ++i) {
        each(spu.private_regs[i], spu.private_modes[i]);
        voice_fields(io, spu.voices[GUEST_VOICES + i]);
    }
}

// --- Validation ---

constexpr u32 FULL_COUNTER = 0x8000; // a level moves before its counter gets here

static bool is_valid(const SpuSweep& sweep) { return sweep.counter < FULL_COUNTER; }

static bool is_valid(const SpuVoice& v) {
    const auto is_block = [](u32 address) { return address < SPU_RAM_BYTES && address % BLOCK_BYTES == 0; };
    return v.active < 2 && is_block(v.address) && is_block(v.repeat_address) && v.bank < SPU_SAMPLE_BANKS &&
           v.pending_bank < SPU_SAMPLE_BANKS && v.position != ~0u && v.level <= FULL_LEVEL &&
           v.envelope_counter < FULL_COUNTER && v.phase <= RELEASE && is_valid(v.volume[0]) && is_valid(v.volume[1]);
}

static bool is_valid(const SpuState& spu) {
    constexpr i32 LOUDEST = 1 << 24; // beyond the sum of all voices
    const auto is_sum = [](i32 value) { return value > -LOUDEST && value < LOUDEST; };
    for (const SpuVoice& voice : spu.voices)
        if (!is_valid(voice)) return false;
    for (int side = 0; side < 2; ++side)
        if (!is_sum(spu.reverb_held[side]) || !is_sum(spu.reverb_out[side]) || !is_valid(spu.main_volume[side])) return false;
    return spu.transfer_address < SPU_RAM_BYTES && spu.reverb_address < SPU_RAM_BYTES && spu.reverb_address % 2 == 0 &&
           spu.reverb_phase < 2 && spu.capture_position < CAPTURE_BYTES && spu.capture_position % 2 == 0 && spu.irq_flag < 2 &&
           is_sum(spu.noise_timer);
}

// --- The chip ---

static u32 write_fields(const SpuState& spu, u8* out, u32 capacity) {
    ByteWriter writer(out, capacity);
    fields(writer, spu);
    writer.put_u32(static_cast<u32>(psx_get_cycle_count() - spu_clock()));
    return static_cast<u32>(writer.size());
}

u32 spu_snapshot_bytes() { return write_fields(g_spu, nullptr, 0); }

void spu_snapshot_write(u8* out) {
    spu_catch_up();
    write_fields(g_spu, out, ~0u);
}

// Reads a section. Old sections lack the last value, which is the number of cycles since the last mixed frame.
static bool parse(const u8* data, u32 size, SpuState& spu, u32& cycles) {
    ByteReader in(data, size);
    spu = {};
    spu.private_in_use = size > write_fields(spu, nullptr, 0);
    fields(in, spu);
    cycles = in.remaining() ? in.get_u32() : 0;
    return in.finished() && is_valid(spu);
}

bool spu_snapshot_validate(const u8* data, u32 size) {
    static SpuState scratch;
    u32 cycles;
    return parse(data, size, scratch, cycles);
}

bool spu_snapshot_read(const u8* data, u32 size) {
    static SpuState loaded;
    u32 cycles;
    if (!parse(data, size, loaded, cycles)) return false;
    g_spu = loaded;
    cycles %= SPU_CYCLES_PER_FRAME;
    const u64 now = psx_get_cycle_count();
    spu_clock_set(now - std::min<u64>(now, cycles));
    spu_output_flush();
    spu_state_replaced();
    return true;
}

// --- CD audio ---

u32 spu_cd_snapshot_bytes() { return sizeof(u32) + g_spu_cd.ring.count * FRAME_BYTES; }

void spu_cd_snapshot_write(u8* out) {
    const auto& ring = g_spu_cd.ring;
    ByteWriter writer(out, spu_cd_snapshot_bytes());
    writer.put_u32(ring.count);
    const u32 capacity = sizeof ring.frames / FRAME_BYTES;
    const u32 before_end = std::min(ring.count, capacity - ring.head);
    writer.bytes(ring.frames + 2 * ring.head, before_end * FRAME_BYTES);
    writer.bytes(ring.frames, (ring.count - before_end) * FRAME_BYTES);
}

bool spu_cd_snapshot_validate(const u8* data, u32 size) {
    const u32 capacity = sizeof g_spu_cd.ring.frames / FRAME_BYTES;
    return size >= 4 && load_le32(data) <= capacity && size == 4 + load_le32(data) * FRAME_BYTES;
}

bool spu_cd_snapshot_read(const u8* data, u32 size) {
    if (!spu_cd_snapshot_validate(data, size)) return false;
    auto& ring = g_spu_cd.ring;
    ring.head = 0;
    ring.count = load_le32(data);
    memcpy(ring.frames, data + 4, size - 4);
    return true;
}

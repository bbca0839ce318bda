// For libFuzzer: the first byte chooses a section of a good state, the others are put in its place; or they are a whole file.
#include "tests/state_rig.h"

#include "runtime/state/sections.h"

extern "C" int LLVMFuzzerTestOneInput(const u8* data, size_t size) {
    static CPUState* cpu = busy::power_on();
    static const StateBytes good = [] {
        if (!busy::load(cpu, busy::first_state())) abort();
        return busy::save(cpu);
    }();
    if (size == 0) return 0;
    const u32 chosen = data[0] % 32;
    StateBytes state;
    if (chosen == 0) {
        state.assign(data + 1, data + size);
    } else {
        ByteReader in(good.data(), good.size());
        const auto copy = [&](size_t count) {
            const u8* from = in.take(count);
            state.insert(state.end(), from, from + count);
        };
        copy(36);
        while (in.remaining()) {
            const u32 tag = load_le32(&good[in.position()]);
            const size_t length = load_le64(&good[in.position() + 8]);
            copy(16);
            if (tag != chosen) {
                copy(length);
                continue;
            }
            in.take(length);
            store_le64(&state[state.size() - 8], size - 1);
            state.insert(state.end(), data + 1, data + size);
        }
    }
    if (busy::load(cpu, state)) busy::let_devices_work();
    return 0;
}

"""Encodes samples in the sound chip's format: 28 samples in 16 bytes, each predicted from the two before it."""
import struct

BLOCK = 28
FILTERS = ((0, 0), (60, 0), (115, -52), (98, -55), (122, -60))
END, REPEAT, LOOP_START = 1, 2, 4


def encode_block(samples, old, older, filters=FILTERS):
    """Returns (header byte, 28 nibbles, the last two samples as decoded)."""
    best = None
    for number, (f0, f1) in enumerate(filters):
        # The range has to cover the samples' largest distance from this filter's prediction.
        a, b, most = old, older, 0
        for s in samples:
            most = max(most, abs(s - (a * f0 + b * f1 + 32 >> 6)))
            a, b = s, a
        shift = 12
        while shift > 0 and most > 7 << 12 - shift:
            shift -= 1
        a, b, error, nibbles = old, older, 0, []
        step = 12 - shift
        half = 1 << step >> 1
        for s in samples:
            guess = a * f0 + b * f1 + 32 >> 6
            nibble = max(-8, min(7, s - guess + half >> step))
            heard = max(-32768, min(32767, (nibble << step) + guess))
            error += (s - heard) ** 2
            if best and error >= best[0]:
                break
            nibbles.append(nibble & 15)
            a, b = heard, a
        else:
            best = (error, number << 4 | shift, nibbles, a, b)
    return best[1:]


def encode(samples, looped):
    """Encodes samples from -1 to 1. If `looped` is true, the whole sound repeats."""
    values = [int(max(-1, min(1, s)) * 32000) for s in samples]
    values += [0] * (-len(values) % BLOCK)
    old = older = 0
    result = bytearray()
    count = len(values) // BLOCK
    for i in range(count):
        # A loop's first block is also played after its last one, so it mustn't depend on the samples before it.
        filters = FILTERS[:1] if looped and i == 0 else FILTERS
        header, nibbles, old, older = encode_block(values[i * BLOCK : (i + 1) * BLOCK], old, older, filters)
        flags = 0
        if looped:
            flags = (LOOP_START if i == 0 else 0) | (END | REPEAT if i == count - 1 else 0)
        elif i == count - 1:
            flags = END
        result += bytes((header, flags)) + bytes(nibbles[j] | nibbles[j + 1] << 4 for j in range(0, BLOCK, 2))
    return bytes(result)


def write_wav(path, samples, rate, channels=1):
    data = struct.pack(f'<{len(samples)}h', *(int(max(-1, min(1, s)) * 32000) for s in samples))
    with open(path, 'wb') as file:
        file.write(
            struct.pack(
                '<4sI8sIHHIIHH4sI',
                b'RIFF',
                36 + len(data),
                b'WAVEfmt ',
                16,
                1,
                channels,
                rate,
                rate * channels * 2,
                channels * 2,
                16,
                b'data',
                len(data),
            )
            + data
        )

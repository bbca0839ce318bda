"""Computes every instrument and noise, and packs them in the sound chip's format:
sounds.py SOUNDS.BIN sounds.h sound_table.h [FOLDER for WAVs to listen to]"""
import math
import random
import struct
import sys

import adpcm

RATE = 22050
BLOCK = adpcm.BLOCK  # samples per block; loops begin and end between blocks


def envelope(samples, attack=0.002, end=0.02):
    """Fades both ends of a sound, so that they don't click."""
    rise, fall = int(attack * RATE), int(end * RATE)
    count = len(samples)
    return [s * min(1, (i + 1) / rise, (count - i) / fall) for i, s in enumerate(samples)]


def level(samples, peak):
    top = max(abs(s) for s in samples)
    return [s * peak / top for s in samples]


def partials(seconds, frequency, parts):
    """Adds up partial tones. `parts` has (multiple of the frequency, strength, how fast it fades) for each of them."""
    count = int(seconds * RATE)
    result = [0.0] * count
    for multiple, strength, fade in parts:
        turn, decay = 2 * math.pi * frequency * multiple / RATE, math.exp(-fade / RATE)
        # In a damped wave, each sample follows from the two samples before.
        a, b = 2 * decay * math.cos(turn), -decay * decay
        old, older = 0.0, -strength * math.sin(turn) / decay
        for i in range(count):
            result[i] += old
            old, older = a * old + b * older, old
    return result


def noise(seconds, soft, seed=1):
    """Returns white noise after a low-pass filter. `soft` goes from 0, which hisses, to 1, which rumbles."""
    luck, value, result = random.Random(seed), 0.0, []
    for _ in range(int(seconds * RATE)):
        value += (luck.uniform(-1, 1) - value) * (1 - soft)
        result.append(value)
    return result


def fade(samples, speed, swell=0.0):
    return [
        s * (1 - math.exp(-i / (swell * RATE)) if swell else 1) * math.exp(-speed * i / RATE)
        for i, s in enumerate(samples)
    ]


def pluck(seconds, frequency, soft, seed):
    """Returns the sound of a string: noise that repeats and is smoothed each time. Smoothing shortens
    each repetition by half a sample."""
    luck = random.Random(seed)
    length = int(RATE / frequency)
    string = [luck.uniform(-1, 1) for _ in range(length)]
    for _ in range(3):
        string = [(string[i - 1] + 2 * string[i] + string[(i + 1) % length]) / 4 for i in range(length)]
    middle = sum(string) / length
    string = [s - middle for s in string]
    result = []
    for i in range(int(seconds * RATE)):
        at = i % length
        result.append(string[at])
        string[at] = (string[at] * soft + string[(at + 1) % length] * (1 - soft)) * 0.9965
    return result


def loop(blocks, waves):
    """Returns a tone that can be repeated without an end. `waves` has (cycles in the whole loop,
    strength, phase) for each part."""
    count = blocks * BLOCK
    return [sum(s * math.sin(2 * math.pi * (c * i / count + p)) for c, s, p in waves) for i in range(count)]


def seamless(samples, overlap):
    """Turns noise into a loop, by fading its end into its beginning."""
    count = (len(samples) - overlap) // BLOCK * BLOCK
    return [
        samples[i]
        if i >= overlap
        else samples[i] * math.sqrt(i / overlap) + samples[count + i] * math.sqrt(1 - i / overlap)
        for i in range(count)
    ]


def pitch_of(frequency):
    """Returns the pitch of a frequency in semitones. C4 is 60."""
    return 69 + 12 * math.log2(frequency / 440)


def flute():
    count, waves = 180 * BLOCK, 60
    wobble = lambda i: waves * i / count + 0.11 * math.sin(2 * math.pi * i / count)
    tone = [
        sum(s * math.sin(2 * math.pi * k * wobble(i)) for k, s in ((1, 1), (2, 0.28), (3, 0.12), (4, 0.03)))
        for i in range(count)
    ]
    breath = seamless(noise(count / RATE + 0.06, 0.5, 4), 600)
    return [t + 0.05 * b for t, b in zip(tone, breath)], waves * RATE / count


def strings():
    blocks, cycles = 240, 64
    waves = []
    for shift, strength, phase in ((0, 1, 0), (1, 0.8, 0.3), (-1, 0.8, 0.7)):
        for k in range(1, 9):
            waves.append(
                (cycles * k + shift * k // (2 if k > 1 else 1), strength / k**1.5, phase * k + k * k * 0.17)
            )
    return loop(blocks, waves), cycles * RATE / (blocks * BLOCK)


def crickets():
    result = [0.0] * int(1.1 * RATE)
    for chirp in range(3):
        for pulse in range(4):
            start = int((0.08 + chirp * 0.33 + pulse * 0.034) * RATE)
            for i in range(int(0.022 * RATE)):
                result[start + i] += (
                    math.sin(2 * math.pi * 4300 * i / RATE) * math.sin(math.pi * i / (0.022 * RATE)) ** 2
                )
    return result


def rustle():
    """Returns the sound of paper being folded."""
    luck, result = random.Random(5), [0.0] * int(0.3 * RATE)
    for _ in range(70):
        start, strength = int(luck.random() ** 1.4 * 0.27 * RATE), luck.uniform(0.2, 1)
        for i in range(120):
            if start + i < len(result):
                result[start + i] += luck.uniform(-1, 1) * strength * math.exp(-i / 22)
    return result


def glide(seconds, low, high, fading):
    phase, result = 0.0, []
    count = int(seconds * RATE)
    for i in range(count):
        phase += (low + (high - low) * (i / count) ** 0.6) / RATE
        result.append(math.sin(2 * math.pi * phase) * math.exp(-fading * i / RATE))
    return result


C4 = 261.626


def make_all():
    """Returns all sounds by name: (samples, frequency or 0, whether the sound loops, loudness,
    attack-decay and sustain-release words)."""
    keep = (0x80FF, 0x5FC7)  # starts at once, stays, and fades quickly when released
    swell = (0xB4FF, 0x5FCF)  # swells and fades slowly
    pick = (0x80FF, 0x5FCE)  # rings on when released
    plucked = (0x80C8, 0xCE0A)  # a loop that dies away
    flute_tone, flute_pitch = flute()
    string_tone, string_pitch = strings()
    bell = partials(1.0, C4 * 2, ((1, 1, 4.5), (2.0, 0.28, 6), (3.01, 0.34, 9), (5.43, 0.16, 22), (8.2, 0.06, 40)))
    bass = loop(6, ((1, 1, 0), (2, 0.42, 0.1), (3, 0.16, 0.3), (4, 0.05, 0)))
    water = [
        a * (0.6 + 0.4 * math.sin(i / 2400)) + 0.3 * b
        for i, (a, b) in enumerate(zip(noise(1.5, 0.86, 2), noise(1.5, 0.3, 3)))
    ]
    return {
        'bell': (envelope(bell, 0.001, 0.2), C4 * 2, False, 0.9, pick),
        'harp': (envelope(pluck(0.9, C4, 0.5, 3), 0.001, 0.2), RATE / (int(RATE / C4) - 0.5), False, 0.85, pick),
        'bass': (bass, RATE / (6 * BLOCK), True, 0.8, plucked),
        'strings': (string_tone, string_pitch, True, 0.7, swell),
        'flute': (flute_tone, flute_pitch, True, 0.7, (0xA8FF, 0x5FCB)),
        'drum': (
            envelope([a + 0.1 * b for a, b in zip(glide(0.3, 150, 62, 13), fade(noise(0.3, 0.7), 40))]),
            0,
            False,
            0.9,
            keep,
        ),
        'shaker': (envelope(fade(noise(0.09, 0.05, 6), 45, 0.008)), 0, False, 0.5, keep),
        'splash': (
            envelope(fade([a + 0.5 * b for a, b in zip(noise(0.6, 0.45, 7), noise(0.6, 0.9, 8))], 7, 0.012)),
            0,
            False,
            0.8,
            keep,
        ),
        'plop': (envelope(glide(0.12, 260, 900, 22)), 0, False, 0.7, keep),
        'whoosh': (envelope(fade(noise(0.5, 0.72, 9), 6, 0.09)), 0, False, 0.8, keep),
        'hiss': (envelope(fade(noise(0.7, 0.0, 10), 6, 0.01)), 0, False, 0.6, keep),
        'knock': (envelope(partials(0.2, 190, ((1, 1, 30), (1.7, 0.8, 42), (2.9, 0.5, 60)))), 0, False, 0.9, keep),
        'paper': (envelope(rustle()), 0, False, 0.6, keep),
        'river': (seamless(water, 6000), 0, True, 0.5, (0xC0FF, 0x5FD0)),
        'crickets': (seamless(crickets(), 100), 0, True, 0.35, (0xC0FF, 0x5FD0)),
    }


def main():
    bank, header, table = sys.argv[1:4]
    start = 0x1010  # the sound chip itself uses the first 4 KiB
    data, rows = b'', []
    for name, (samples, frequency, looped, loudness, shape) in make_all().items():
        samples = level(samples, loudness)
        packed = adpcm.encode(samples, looped)
        pitch = pitch_of(frequency) if frequency else 0
        rows.append((name, (start + len(data)) // 8, round(pitch * 256), *shape))
        data += packed
        if len(sys.argv) > 4:
            adpcm.write_wav(f'{sys.argv[4]}/{name}.wav', samples * (4 if looped else 1), RATE)
    with open(bank, 'wb') as file:
        file.write(data + bytes(-len(data) % 64))
    with open(header, 'w') as file:
        file.write(
            '/* The sounds by name; written by assets/sounds.py. */\n'
            '#ifndef TITLE_SOUNDS_H\n#define TITLE_SOUNDS_H\n\nenum {\n'
        )
        file.write(''.join(f'    SOUND_{row[0].upper()},\n' for row in rows) + '    SOUNDS\n};\n\n#endif\n')
    with open(table, 'w') as file:
        file.write(
            '/* The sounds in the sound chip\'s memory; written by assets/sounds.py. */\n'
            f'enum {{ SOUND_START = {start:#x}, SOUND_RATE = {RATE} }};\n\n'
            '/* Start in 8 bytes, its own pitch in 256ths of a half tone (0: a noise), envelope. */\n'
            'static const Sound s_sounds[SOUNDS] = {\n'
        )
        file.write(''.join('    {%#x, %d, %#x, %#x},\n' % row[1:] for row in rows) + '};\n')


if __name__ == '__main__':
    main()

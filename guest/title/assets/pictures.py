"""Paints all still pictures: pictures.py PICTURES.BIN pictures.h save_icon.h small_letters.h [FOLDER for PNGs]"""
import math
import struct
import sys

import letters
import logo
import paint
from paint import Canvas, circle, mix, noise, rgb, smooth_noise
from vram import VideoMemory, grain, quantize, word

# Palettes that the program mixes for each time of day.
SKY_PALETTE, FAR_HILLS_PALETTE, NEAR_HILLS_PALETTE = (0, 240), (0, 496), (16, 496)


def sky():
    """Paints the sky. The colors 1 to 32 are the sky from the zenith to the horizon, 33 to 39 clouds from shadow to
    light, 40 the clouds' cut edge, and 41 to 72 stars in front of 1 to 32."""
    width, height = 256, 128
    pixels = []
    for y in range(height):
        level = (y / (height - 1)) ** 0.9 * 31
        pixels += [1 + min(31, int(level + grain(x, y))) for x in range(width)]
    clouds = [
        (38, 60, 30, 7),
        (150, 34, 40, 9),
        (222, 70, 24, 5),
        (96, 86, 46, 6),
        (190, 96, 34, 5),
        (10, 100, 28, 4),
    ]
    for number, (cx, cy, w, h) in enumerate(clouds):
        puffs = [
            (
                cx + (i - 3) * w / 3.2,
                cy - h * (1.1 - abs(i - 3) / 3.4) * (0.6 + 0.8 * noise(i, number)),
                w / 3.4 * (0.6 + 0.5 * noise(i, number, 1)),
            )
            for i in range(7)
        ]
        for y in range(int(cy - h * 4), int(cy + 2)):
            for x in range(int(cx - w * 2), int(cx + w * 2)):

                def inside(dx, dy):
                    return y + dy <= cy and any(
                        (x + dx - px) ** 2 + ((y + dy - py) * 1.5) ** 2 < r * r for px, py, r in puffs
                    )

                if not inside(0, 0) or not 0 <= y < height:
                    continue
                light = 1 - (cy - y) / (h * 3.2)
                index = 40 if not inside(-0.6, -1) else 33 + max(0, min(6, int((1 - light) * 6 + grain(x, y))))
                pixels[y * width + x % width] = index
    for star in range(130):
        x, y = int(noise(star, 1, 3) * width), int(noise(star, 2, 3) ** 1.3 * height * 0.8)
        if pixels[y * width + x] <= 32:
            pixels[y * width + x] += 40
    return width, height, pixels


def hills(width, height, peaks, seed):
    """Paints mountains of folded paper. Color 1 is the cut edge, 2 to 8 are the lit side from top to
    foot, and 9 to 15 the other side."""
    pixels = [0] * (width * height)
    order = sorted(range(peaks), key=lambda i: noise(i, 0, seed))
    for i in order:
        top = height * (0.05 + 0.6 * noise(i, 1, seed))
        middle = width * (i + 0.6 * noise(i, 2, seed)) / peaks
        left, right = (width / peaks * (0.9 + 0.8 * noise(i, k, seed)) for k in (3, 4))
        fold = middle + (noise(i, 5, seed) - 0.3) * right * 0.8
        for y in range(int(top), height):
            down = (y - top) / (height - top)
            for x in range(int(middle - left * down), int(middle + right * down) + 1):
                lit = x < middle + (fold - middle) * down
                edge = x <= middle - left * down + 1.2 or x >= middle + right * down - 1
                shade = min(6, int(y / height * 6 + grain(x, y) * 0.99))
                pixels[y * width + x % width] = 1 if edge and lit else (2 if lit else 9) + shade
    return width, height, pixels


PAPER = [13, 14, 15, 16, 17, 18]  # shades from 0 to 31; 16 leaves a color as it is


def paper():
    """Paints fibers and faint creases, for everything that is folded."""
    pixels = []
    for y in range(64):
        for x in range(64):
            fiber = smooth_noise(x / 2, y / 8, 8, 1) * 0.5 + smooth_noise(x / 8, y / 2, 8, 2) * 0.5
            level = 2.2 + (fiber - 0.5) * 2.4 + noise(x, y) * 0.8
            pixels.append(1 + max(0, min(5, int(level))))
    return 64, 64, pixels


def water():
    """Paints long soft ripples of 64 x 64 pixels. They are repeated once below, so that the water can flow."""
    canvas = Canvas(64, 128, (0, 0, 0))

    def shade(x, y):
        y %= 64
        wave = math.sin(
            2 * math.pi * (y / 16 + 0.35 * math.sin(2 * math.pi * x / 64) + smooth_noise(x / 8, y / 8, 8, 3))
        )
        thin = max(0, wave) ** 5
        return (0.46 + 0.34 * thin * smooth_noise(x / 8, y / 8, 8, 5) + 0.05 * noise(x, y),) * 3

    canvas.each(shade)
    return canvas


def glitter():
    """Paints short bright strokes that are added to the water."""
    canvas = Canvas(64, 128, (0, 0, 0))
    for i in range(26):
        x, y, w = noise(i, 1) * 64, noise(i, 2) * 64, 3 + 7 * noise(i, 3)
        for copy_x in (-64, 0, 64):
            for copy_y in (-64, 0, 64, 128):
                bow = [(x + copy_x - w, y + copy_y), (x + copy_x, y + copy_y + 1.2), (x + copy_x + w, y + copy_y)]
                canvas.line(bow, 0.9, (1, 1, 1), 0.25 + 0.75 * noise(i, 4))
    return canvas


def sheet():
    """Paints the sheet that the boat is folded from: a page of music, with staves that run along the boat."""
    canvas = Canvas(64, 64, (0.97, 0.94, 0.86))
    ink = (0.45, 0.38, 0.42)
    for stave in range(3):
        left = 4 + stave * 21
        for line in range(5):
            canvas.fill(
                [
                    (left + line * 2.6, 0),
                    (left + line * 2.6 + 0.8, 0),
                    (left + line * 2.6 + 0.8, 64),
                    (left + line * 2.6, 64),
                ],
                ink,
                0.55,
            )
        for beat in range(7):
            x, y = left + 10.4 * noise(beat, stave), beat * 9 + 4
            canvas.disc(x, y, 1.9, ink)
            canvas.line([(x + 1, y + 1.4), (x + 8, y + 1.4)], 0.8, ink)
    return canvas


def ember(frame):
    """Paints the flame in one of the four frames of its flicker."""
    canvas = Canvas(32, 44)
    turn = 2 * math.pi * frame / 4
    outer, middle, inner, core = rgb('e8501c'), rgb('ff8a28'), rgb('ffc848'), rgb('fff0b0')

    def shade(x, y):
        up = (42.5 - y) / 42  # 0 at the wick, 1 at the tip
        if not 0 < up < 1:
            return (0, 0, 0, 0)
        sway = math.sin(turn + up * 3.2) * 3.6 * up * up
        wide = 12.5 * math.sin(math.pi * up**0.6) ** 0.85 * (1 + 0.05 * math.cos(turn))
        far = abs(x - 15.5 - sway) / max(wide, 0.1)
        if far > 1:
            return (0, 0, 0, 0)
        low = max(0, 1 - abs(up - 0.22) * 1.35)
        heat = 1 - far * 0.85 - (1 - low) * 0.55 + 0.1
        color = (
            mix(outer, middle, heat / 0.3)
            if heat < 0.3
            else mix(middle, inner, (heat - 0.3) / 0.3)
            if heat < 0.6
            else mix(inner, core, min(1, (heat - 0.6) / 0.3))
        )
        return color

    canvas.each(shade)
    return canvas


def face(mood):
    """Paints the flame's eyes and mouth."""
    canvas = Canvas(16, 12)
    ink, light, cheek = rgb('5a1c10'), rgb('fff8e0'), rgb('ff7040')
    for x in (3.5, 12.5):
        if mood in ('awake', 'scared'):
            canvas.fill([(x + 1.5 * math.cos(a / 4), 3.5 + 2.6 * math.sin(a / 4)) for a in range(25)], ink)
            canvas.fill(circle(x - 0.4, 2.6, 0.75), light)
        elif mood == 'asleep':
            canvas.line([(x - 1.6, 3.4), (x, 4.4), (x + 1.6, 3.4)], 1, ink)
        else:
            canvas.line([(x - 1.7, 4.4), (x, 2.6), (x + 1.7, 4.4)], 1.1, ink)
        if mood != 'scared':
            canvas.disc(x + (-1 if x < 8 else 1), 7, 1.2, cheek)
    if mood == 'scared':
        canvas.disc(8, 8.5, 1.6, ink)
    elif mood == 'happy':
        canvas.fill([(5.8, 6.6), (10.2, 6.6), (9.2, 9.3), (8, 9.8), (6.8, 9.3)], ink)
    elif mood == 'awake':
        canvas.line([(6.6, 7.4), (8, 8.3), (9.4, 7.4)], 0.9, ink)
    else:
        canvas.disc(8, 8, 0.9, ink)
    return canvas


def halo():
    """Paints a wide soft light in 32 steps, with a grain that hides the steps."""
    size, pixels = 128, []
    for y in range(size):
        for x in range(size):
            far = math.hypot(x - 63.5, y - 63.5) / 64
            light = max(0, 1 - far) ** 2 * 31
            pixels.append(min(31, int(light + grain(x, y) * 0.98)))
    return size, size, pixels


def note_sign():
    """Paints an eighth note of light."""
    canvas = Canvas(24, 32, (0, 0, 0))
    for grow, strength in ((5, 0.2), (2.6, 0.4), (0, 1.0)):
        canvas.fill(
            [
                (
                    7.7 + (5 + grow / 2) * math.cos(a / 4) + 1.6 * math.sin(a / 4),
                    25 + (4 + grow / 2) * math.sin(a / 4),
                )
                for a in range(25)
            ],
            (1, 1, 1),
            strength,
        )
        canvas.line([(12.6, 24), (12.6, 4)], 2.2 + grow, (1, 1, 1), strength)
        canvas.line([(12.6, 4), (17, 8), (19.5, 13), (18, 17)], 2.6 + grow, (1, 1, 1), strength)
    return canvas


def fish():
    canvas = Canvas(32, 20)
    light, shade = rgb('e8f8ff'), rgb('78a0d8')
    canvas.fill([(2, 10), (14, 2), (23, 10), (14, 18)], shade)
    canvas.fill([(2, 10), (14, 2), (23, 10)], light)
    canvas.fill([(22, 10), (31, 3), (28, 10)], light)
    canvas.fill([(22, 10), (28, 10), (31, 17)], shade)
    canvas.disc(8, 8.5, 1.1, rgb('402030'))
    return canvas


def ring():
    """Paints a circle that spreads on the water. The program draws it lying flat."""
    canvas = Canvas(64, 64, (0, 0, 0))

    def shade(x, y):
        far = math.hypot(x - 31.5, y - 31.5) / 32
        light = math.exp(-(((far - 0.86) / 0.07) ** 2)) + 0.45 * math.exp(-(((far - 0.62) / 0.05) ** 2))
        return (min(1, light) * (0.75 + 0.25 * smooth_noise(math.atan2(y - 31.5, x - 31.5) * 3 + 20, 0, 64)),) * 3

    canvas.each(shade)
    return canvas


def foam():
    canvas = Canvas(64, 64, (0, 0, 0))

    def shade(x, y):
        cell = smooth_noise(x / 4, y / 4, 16, 7) * 0.6 + smooth_noise(x / 2, y / 2, 32, 8) * 0.4
        shore = min(1, (31.5 - abs(y - 31.5)) / 16)  # avoids a straight edge across the river
        return (max(0, min(1, (cell - 0.42) * 3.5 * shore)),) * 3

    canvas.each(shade)
    return canvas


def moon():
    canvas = Canvas(40, 40)
    paper_white, fold = rgb('fff4d8'), rgb('d8c8b8')
    canvas.disc(20, 20, 18, paper_white)
    edge = lambda width: [(20 + width * math.cos(a / 8), 20 + 18 * math.sin(a / 8)) for a in range(-12, 13)]
    for width in (12, 15):  # two sickles of shade make the moon look round
        canvas.fill(edge(18) + edge(width)[::-1], fold, 0.3)
    for x, y, r in ((13, 13, 3.2), (25, 27, 4), (28, 14, 2)):
        canvas.disc(x, y, r, fold, 0.6)
    return canvas


RIM = rgb('2a1838')


def sun():
    """Paints the sun, a rosette of pleated paper."""
    canvas = Canvas(52, 52)
    folds = 20
    for i in range(folds):
        a, b = 2 * math.pi * i / folds, 2 * math.pi * (i + 1) / folds
        spot = lambda angle, radius: (26 + radius * math.cos(angle), 26 + radius * math.sin(angle))
        canvas.fill(
            [(26, 26), spot(a, 25 if i % 2 else 23.4), spot(b, 23.4 if i % 2 else 25)],
            rgb('ffd890') if i % 2 else rgb('ffb468'),
        )
    canvas.disc(26, 26, 9, rgb('fff0c0'))
    return canvas


def letter_picture(memory, letter, size, pen):
    """Adds the picture of a letter. Color 1 is the rim's soft edge, 2 the rim, and all from 3 on are
    ink. The program draws all rims of a text first, with a palette of their own, so that no letter's
    rim covers its neighbor's ink."""
    ink = letters.draw_letter(letter, size, pen)
    rim = letters.draw_letter(letter, size, pen + 2.0)
    indexes = [
        2 + min(13, int(a * 13 + 0.5)) if a > 0.12 else 2 if b > 0.75 else 1 if b > 0.25 else 0
        for (_, _, _, a), (_, _, _, b) in zip(ink.pixels, rim.pixels)
    ]
    dark = RIM
    palette = [0, 0, 0] + [word(mix(dark, (1, 1, 1), i / 13)) for i in range(1, 14)]
    memory.add(f'letter_{ord(letter):02x}_{int(size)}', ink.width, ink.height, indexes, palette)


def glow(size, core=0.0, power=2.0):
    canvas = Canvas(size, size, (0, 0, 0))
    middle = (size - 1) / 2

    def shade(x, y):
        far = math.hypot(x - middle, y - middle) / (size / 2)
        light = 1.0 if far < core else max(0.0, 1 - (far - core) / (1 - core)) ** power
        light = min(1.0, light + (grain(x, y) - 0.5) / 15) if light > 0.03 else 0
        return (light,) * 3

    canvas.each(shade)
    return canvas


def card_icon(frame):
    """Paints the boat with its flame, 16 x 16, for the console's card screen."""
    canvas = Canvas(16, 16, rgb('30244c'))
    canvas.fill([(0, 13), (16, 13), (16, 16), (0, 16)], rgb('5a78c8'))
    lean = (-0.8, 0, 0.8)[frame]
    canvas.fill([(7.6 + lean, 1), (10.4, 6.4), (8, 9), (5.6, 6.4)], rgb('ff9830'))
    canvas.disc(8, 7, 1.5, rgb('ffe890'))
    canvas.fill([(1.5, 8.5), (14.5, 8.5), (11.5, 13.5), (4.5, 13.5)], rgb('f8f0e0'))
    canvas.fill([(8, 10.5), (14.5, 8.5), (11.5, 13.5), (8, 13.5)], rgb('c8b8c0'))
    return canvas


def write_icons(path):
    frames = [card_icon(frame) for frame in range(3)]
    palette = quantize([p[:3] for frame in frames for p in frame.pixels], 16)
    with open(path, 'w') as file:
        file.write(
            '/* The save\'s picture; written by assets/pictures.py. */\nstatic const u16 s_icon_palette[16] = {\n    '
        )
        file.write(', '.join(f'{word(c):#x}' for c in palette + palette[:1] * (16 - len(palette))))
        file.write('};\nstatic const u8 s_icons[3][128] = {\n')
        for frame in frames:
            at = [
                min(range(len(palette)), key=lambda i: sum((a - b) ** 2 for a, b in zip(palette[i], p)))
                for p in frame.pixels
            ]
            file.write('    {' + ', '.join(str(at[i] | at[i + 1] << 4) for i in range(0, 256, 2)) + '},\n')
        file.write('};\n')


def write_small_letters(path, uploads):
    """Writes the letters that are built into the program. It needs them for messages before it has read any file."""
    with open(path, 'w') as file:
        file.write('/* Written by assets/pictures.py. */\nstatic const u32 s_small_letters[] = {\n')
        for at in range(0, len(uploads), 32):
            file.write('    ' + ', '.join(f'{w:#x}' for (w,) in struct.iter_unpack('<I', uploads[at : at + 32])) + ',\n')
        file.write('};\n')


def main():
    pictures, header, icon, small_letters = sys.argv[1:5]
    look = sys.argv[5] if len(sys.argv) > 5 else None
    memory = VideoMemory()
    memory.add_wide('sky', *sky(), SKY_PALETTE)
    memory.add('far_hills', *hills(256, 40, 9, 11), FAR_HILLS_PALETTE)
    memory.add('near_hills', *hills(256, 44, 6, 5), NEAR_HILLS_PALETTE)

    def add(name, canvas, how=memory.add_ramp, **more):
        how(name, canvas, **more)
        if look:
            paint.canvas_png(f'{look}/{name}.png', canvas)

    memory.add('paper', *paper(), [0] + [word((level / 31,) * 3) for level in PAPER])
    add('water', water(), see_through=False)
    add('glitter', glitter())
    add('glow', glow(64))
    add('spark', glow(16, 0.1, 1.6))
    add('ring', ring())
    add('foam', foam())
    add('note', note_sign())
    add('fish', fish(), memory.add_color)
    memory.add_wide('halo', *halo(), [0] + [word((i / 31,) * 3, True) for i in range(1, 32)])
    add('sheet', sheet(), memory.add_color)
    add('moon', moon(), memory.add_color)
    add('sun', sun(), memory.add_color)
    colors = None
    for frame in range(4):
        flame = ember(frame)
        colors = memory.add_color(f'ember_{frame}', flame, palette=colors)
        if look:
            paint.canvas_png(f'{look}/ember_{frame}.png', flame)
    for mood in ('awake', 'asleep', 'happy', 'scared'):
        add(f'face_{mood}', face(mood), memory.add_color)
    for name, canvas in logo.all_letters():
        add(f'logo_{name}', canvas, memory.add_color)
    every = ''.join(sorted(letters.STROKES))
    before = len(memory.uploads)
    x, y = memory.palette([0, word(RIM, True)] + [word(RIM)] * 14)
    for letter in every:
        letter_picture(memory, letter, 1, 1.15)
    write_small_letters(small_letters, memory.take_uploads(before))
    for letter in every:
        letter_picture(memory, letter, 2, 2.1)
    widths = ', '.join(str(round(letters.STROKES[letter][0] * 8)) for letter in every)
    write_icons(icon)
    memory.write(
        pictures,
        header,
        f'''
/* The alphabet's pictures stand in this order, one size behind the other; widths in eighths of a pixel. */
#define LETTERS "{every}"
#define LETTER_WIDTHS {widths}
enum {{ LETTER_MARGIN = 2, LETTER_RIMS = {y << 6 | x // 16:#x} }};
''',
    )


main()

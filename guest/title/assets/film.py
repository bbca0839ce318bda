"""Draws the opening film in three scenes of cut and folded paper: film.py FOLDER [FRAME ...]"""
import math
import multiprocessing
import os
import signal
import sys

from film_paint import Screen
from paint import noise

WIDTH, HEIGHT, RATE = 320, 176, 15
DARK, FOLDING, LAUNCH, END = 0, 62, 128, 196  # the scenes' first frames


def rgb(text):
    return tuple(int(text[i : i + 2], 16) for i in (0, 2, 4))


def mix(a, b, part):
    part = max(0.0, min(1.0, part))
    return tuple(int(x + (y - x) * part) for x, y in zip(a, b))


def between(a, b, part):
    return [(x0 + (x1 - x0) * part, y0 + (y1 - y0) * part) for (x0, y0), (x1, y1) in zip(a, b)]


def ease(value, start=0.0, end=1.0):
    t = max(0.0, min(1.0, (value - start) / (end - start)))
    return t * t * (3 - 2 * t)


def waves(screen, top, color, shift, height, length, light=None):
    """Draws a strip of water with a cut edge."""
    line = [
        (
            x,
            top
            + height * math.sin((x + shift) / length)
            + height * 0.5 * math.sin((x - shift * 0.7) / length * 2.3),
        )
        for x in range(-4, WIDTH + 8, 4)
    ]
    if light:
        screen.fill([(x, y - 1.3) for x, y in line] + [(WIDTH + 8, HEIGHT), (-4, HEIGHT)], light)
    screen.fill(line + [(WIDTH + 8, HEIGHT), (-4, HEIGHT)], color)


def stars(screen, count, shift, strength):
    for i in range(count):
        x, y = (noise(i, 1) * 380 + shift * 0.3) % 380 - 20, noise(i, 2) * 100
        screen.disc(x, y, 0.7 + noise(i, 3) * 0.7, rgb('fff0d0'), strength * (0.4 + 0.6 * noise(i, 4)))


def flame(screen, x, y, size, time, face=True, happy=False):
    """Draws Ember, standing on (x, y)."""
    sway = math.sin(time * 0.9) * 2.2 * size
    for scale, color in ((1.0, 'f06a20'), (0.8, 'ff9a30'), (0.58, 'ffc850'), (0.36, 'fff0b0')):
        points = []
        for i in range(25):
            turn = i / 24 * 2
            up = turn if turn <= 1 else 2 - turn
            wide = 9.5 * math.sin(math.pi * up**0.6) ** 0.85 * scale
            points.append(
                (
                    x + (wide if turn <= 1 else -wide) * size + sway * up * up,
                    y - (up * 31 * scale + (1 - scale) * 5) * size,
                )
            )
        screen.fill(points, rgb(color))
    if face:
        ink = rgb('5a1c10')
        for side in (-1, 1):
            if happy:
                screen.fill(
                    [
                        (x + (side * 3.6 - 1.6) * size, y - 8 * size),
                        (x + side * 3.6 * size, y - 11 * size),
                        (x + (side * 3.6 + 1.6) * size, y - 8 * size),
                        (x + side * 3.6 * size, y - 9.6 * size),
                    ],
                    ink,
                )
            else:
                screen.disc(x + side * 3.6 * size, y - 9.5 * size, 1.3 * size, ink, 1, 1.7)
        screen.disc(x, y - 6 * size, 1.3 * size, ink, 1, 0.7)


# ---- The lighthouse goes dark ----


def scene_dark(screen, frame):
    time = frame - DARK
    lit = 1 - ease(time, 22, 25) if time < 25 else 0
    if 13 < time < 17:
        lit = 0.45
    screen.gradient(0, 120, rgb('14102c'), rgb('2a2450'), rgb('5a4470'))
    stars(screen, 60, time, 0.9 - 0.4 * lit)
    screen.disc(62, 34, 15, rgb('f8e8c8'))
    screen.disc(68, 30, 13.5, rgb('1c1838'))
    for i in range(5):  # far cliffs
        x = i * 90 - 60 + time * 0.15
        screen.fill([(x, 122), (x + 40, 86 + 20 * noise(i, 7)), (x + 60, 92), (x + 120, 122)], rgb('30284e'))
    x, y = 214 - time * 0.35, 62
    if lit:
        for angle in (time * 0.11, time * 0.11 + math.pi):
            reach = math.cos(angle) * 420
            wide = 16 + 10 * math.sin(angle)
            for part in range(4):
                screen.fill(
                    [(x, y), (x + reach, y - wide * (1 - part / 4)), (x + reach, y + wide * (1 - part / 4))],
                    rgb('ffe8a0'),
                    0.10 * lit,
                )
    waves(screen, 118, rgb('28305c'), time * 1.5, 1.6, 17, rgb('4a5488'))
    rock = [(-70, 134), (-44, 112), (-20, 104), (16, 102), (40, 110), (66, 134)]
    screen.fill([(x + a, b) for a, b in rock], rgb('3c3456'))
    screen.fill([(x + a, b) for a, b in ((-20, 104), (16, 102), (4, 134), (-44, 134))], rgb('4a4068'))
    for i in range(5):  # the tower's bands, its left side in the moonlight
        low, high = 104 - i * 7.6, 104 - (i + 1) * 7.6
        r0, r1 = 11 - i * 0.9, 11 - (i + 1) * 0.9
        colors = ('b84850', '7c3048') if i % 2 == 0 else ('d8d0dc', '948aa8')
        screen.fill([(x - r0, low), (x - r1, high), (x + 1, high), (x + 1, low)], rgb(colors[0]))
        screen.fill([(x + 1, low), (x + 1, high), (x + r1, high), (x + r0, low)], rgb(colors[1]))
    screen.fill([(x - 9, 66), (x + 9, 66), (x + 7, 69), (x - 7, 69)], rgb('2a2240'))
    screen.fill([(x - 5, 58), (x + 5, 58), (x + 5, 66), (x - 5, 66)], mix(rgb('241c3c'), rgb('fff0b0'), lit))
    screen.fill([(x - 8, 58), (x, 50), (x + 8, 58)], rgb('b84850'))
    if lit:
        screen.light(x, y, 40, rgb('ffe0a0'), 0.9 * lit)
    elif time < 44:  # a thread of smoke
        for i in range(6):
            age = time - 25 - i * 1.6
            if age > 0:
                screen.disc(
                    x + 3 * math.sin(age * 0.5 + i),
                    54 - age * 1.5,
                    1 + age * 0.2,
                    rgb('8880a0'),
                    0.5 * max(0, 1 - age / 16),
                )
    # Draws a ship that looks for its way.
    sx, sy = 40 + time * 0.9, 136 + 1.5 * math.sin(time * 0.3)
    waves(screen, 130, rgb('222850'), -time * 1.2, 2.2, 23, rgb('3c4678'))
    paper_boat(screen, sx, sy, 0.62, 0.05 * math.sin(time * 0.25), rgb('cfc4d4'), rgb('8a80a4'))
    waves(screen, 142, rgb('1c2044'), time * 1.8, 2.8, 27, rgb('323a68'))
    waves(screen, 158, rgb('161836'), -time * 2.2, 3.2, 35, rgb('2a3058'))


def paper_boat(screen, x, y, size, lean, light, shade, lines=False):
    """Draws the boat from the side, with its water line at (x, y)."""
    c, s = math.cos(lean), math.sin(lean)
    place = lambda points: [(x + (a * c - b * s) * size, y + (a * s + b * c) * size) for a, b in points]
    screen.fill(place([(0, -46), (24, -14), (-24, -14)]), light)
    screen.fill(place([(0, -46), (24, -14), (2, -14)]), shade)
    screen.fill(place([(-54, -26), (0, -12), (54, -26), (30, 6), (-30, 6)]), light)
    screen.fill(place([(54, -26), (30, 6), (-6, 6), (0, -12)]), mix(light, shade, 0.45))
    if lines:
        for i in range(3):
            screen.fill(
                place(
                    [(-40 + i * 3, -15 + i * 5), (-4, -6 + i * 4), (-4, -5.2 + i * 4), (-40 + i * 3, -14.2 + i * 5)]
                ),
                rgb('a08890'),
            )


# ---- Somebody folds a song ----


def staves(screen, shape, part):
    """Draws lines of music on a sheet that is given by its four corners."""
    a, b, c, d = shape  # upper left, upper right, lower right, lower left
    spot = lambda u, v: tuple(
        (p * (1 - u) + q * u) * (1 - v) + (s * (1 - u) + r * u) * v for p, q, r, s in zip(a, b, c, d)
    )
    ink = rgb('8a7480')
    for stave in range(5):
        for line in range(5):
            v = 0.1 + stave * 0.17 + line * 0.022
            if v > part:
                continue
            p, q = spot(0.07, v), spot(0.93, v)
            screen.fill([p, q, (q[0], q[1] + 0.6), (p[0], p[1] + 0.6)], ink, 0.55)
        for note in range(9):
            v = 0.1 + stave * 0.17 + 0.088 * noise(note, stave)
            if v < part:
                x, y = spot(0.12 + note * 0.092, v)
                screen.disc(x, y, 1.7, ink, 1, 0.75)
                screen.fill([(x + 1.2, y), (x + 1.8, y), (x + 1.8, y - 7), (x + 1.2, y - 7)], ink)


def scene_folding(screen, frame):
    time = frame - FOLDING
    screen.gradient(0, HEIGHT, rgb('3a1e2c'), rgb('6a3830'), rgb('4a2828'))
    for i in range(7):  # the table's boards
        y = 20 + i * 26
        screen.fill([(0, y), (WIDTH, y - 3), (WIDTH, y - 2), (0, y + 1)], rgb('30181e'), 0.7)
    glow = 1 + 0.05 * math.sin(time * 1.3) + 0.03 * math.sin(time * 2.9)
    screen.light(58, 74, 190 * glow, rgb('ff9a48'), 0.75, 8)
    light, shade = rgb('fff4dc'), rgb('dcc0b0')
    x, y = 182, 92
    sheet = [(x - 62, y - 70), (x + 62, y - 70), (x + 62, y + 70), (x - 62, y + 70)]
    half = [(x - 62, y - 2), (x + 62, y - 2), (x + 62, y + 68), (x - 62, y + 68)]
    shadow = lambda points, off=4: screen.fill([(a + off, b + off) for a, b in points], rgb('200c14'), 0.4)
    if time < 12:
        shadow(sheet)
        screen.fill(sheet, light)
        staves(screen, sheet, 1)
    elif time < 24:  # the upper half is folded down
        part = ease(time, 12, 23)
        shadow(half)
        screen.fill(half, light)
        staves(screen, half, 0.5)
        angle = math.pi * part
        edge = y - 2 - 68 * math.cos(angle)
        flap = [
            (x - 62 - 9 * math.sin(angle), edge),
            (x + 62 + 9 * math.sin(angle), edge),
            (x + 62, y - 2),
            (x - 62, y - 2),
        ]
        screen.fill(
            flap,
            mix(light, shade, math.sin(angle)) if part < 0.5 else mix(light, shade, 0.3 + 0.5 * math.sin(angle)),
        )
        if part < 0.5:
            staves(screen, flap, 0.4)
    elif time < 38:  # two corners are folded to the middle
        part = ease(time, 25, 36)
        top, low = y - 2, y + 68
        body = [(x, top), (x + 62, top + 62 * part), (x + 62, low), (x - 62, low), (x - 62, top + 62 * part)]
        if part < 0.02:
            body = half
        shadow(body)
        screen.fill(body, light)
        for side in (-1, 1):
            tip = (x + side * 62 * (1 - part), top + 62 * part * 0.98)
            if part >= 0.02:
                screen.fill(
                    [(x, top), tip, (x + side * 62, top + 62 * part)], mix(shade, light, 0.5 if side < 0 else 0.1)
                )
        screen.fill([(x - 0.5, top), (x + 0.5, top), (x + 0.5, low), (x - 0.5, low)], shade, part)
    elif time < 50:  # the brim is folded up, which makes a hat
        part = ease(time, 39, 48)
        top, brim, low = y - 2, y + 52, y + 68 - 32 * part
        hat = [(x, top), (x + 62, brim), (x - 62, brim)]
        shadow(hat)
        screen.fill(hat, light)
        screen.fill([(x, top), (x + 62, brim), (x, brim)], shade, 0.6)
        band = [(x - 66, brim), (x + 66, brim), (x + 66 - 4 * part, low + 2), (x - 66 + 4 * part, low + 2)]
        screen.fill(band, mix(light, shade, 0.5 * math.sin(part * math.pi)))
        screen.fill([(x, brim), (x + 66, brim), (x + 66 - 4 * part, low + 2), (x, low + 2)], shade, 0.3)
    else:  # the hat is pulled apart into a boat
        part = ease(time, 51, 58)
        size = 1.25 + 0.1 * math.sin(min(1, part) * math.pi)
        bounce = -10 * math.sin(math.pi * ease(time, 51, 60))
        shadow([(x - 60, y + 40), (x + 60, y + 40), (x + 40, y + 52), (x - 40, y + 52)], 3)
        hat = [(x, y - 2), (x + 62, y + 52), (x - 62, y + 52)]
        if part < 0.5:
            screen.fill(between(hat, [(x, y - 16), (x + 66, y + 10), (x - 66, y + 10)], part * 2), light)
            screen.fill(
                between([hat[0], hat[1], (x, y + 52)], [(x, y - 16), (x + 66, y + 10), (x, y + 20)], part * 2),
                shade,
                0.5,
            )
        else:
            paper_boat(screen, x, y + 38 + bounce, size, 0.04 * math.sin(time), light, shade, True)
    # The candle that lights the table. Its flame is Ember.
    screen.fill([(44, 150), (44, 98), (72, 98), (72, 150)], rgb('f4e4d0'))
    screen.fill([(60, 150), (60, 98), (72, 98), (72, 150)], rgb('d8b8a8'))
    screen.disc(58, 98, 14, rgb('fff4e0'), 1, 0.3)
    screen.disc(58, 150, 24, rgb('8a5a40'), 1, 0.3)
    flame(screen, 58, 98, 1.15, time * 0.8, True, time > 50)
    screen.light(58, 82, 46, rgb('ffd080'), 0.5, 5)


# ---- Down the river ----


def scene_launch(screen, frame):
    time = frame - LAUNCH
    screen.gradient(0, 96, rgb('3c2a5c'), rgb('8a3c62'), rgb('e0708a'), rgb('f8b070'))
    screen.disc(236, 84, 20, rgb('ffe0a0'))
    screen.light(236, 84, 74, rgb('ffd090'), 0.5)
    for layer, (color, lit, height, speed) in enumerate(
        (('9a5a88', 'b070a0', 34, 0.15), ('6c3a6c', '84507c', 26, 0.35))
    ):
        for i in range(9):
            w = 44 + 26 * noise(i, layer)
            x = i * 58 - 40 - time * speed * 2
            top = 94 - height * (0.5 + noise(i, layer, 2))
            screen.fill([(x - w, 97), (x, top), (x + w, 97)], rgb(color))
            screen.fill([(x - w, 97), (x, top), (x + w * 0.2, 97)], rgb(lit))
    screen.gradient(95, HEIGHT, rgb('c87888'), rgb('64407c'), rgb('382858'))
    for i in range(26):  # the sun on the water
        y = 98 + i * 3
        w = 5 + 26 * noise(i, time // 2) * (0.4 + i / 20)
        screen.fill(
            [(236 - w, y), (236 + w, y), (236 + w - 4, y + 1.2), (236 - w + 4, y + 1.2)], rgb('ffd8a0'), 0.35
        )
    for i in range(12):  # firs on the far bank
        x = i * 34 - 20 - time * 1.1
        h = 26 + 18 * noise(i, 5)
        for part in range(3):
            base, w = 101 - part * h * 0.26, 9 - part * 2
            screen.fill([(x - w, base), (x, base - h * 0.45), (x + w, base)], rgb('2c3c4c'))
            screen.fill([(x - w, base), (x, base - h * 0.45), (x + 1, base)], rgb('44584c'))
    screen.fill([(0, 100), (WIDTH, 99), (WIDTH, 103), (0, 104)], rgb('5c3c50'))
    x = 96 + 70 * ease(time, 14, 66) + time * 0.5
    y = 142 + 1.6 * math.sin(time * 0.24)
    drop = ease(time, 6, 18)
    if time >= 17:
        for ring in range(3):
            age = (time - 17 + ring * 9) % 27
            screen.disc(x, y + 3, 36 + age * 2.6, rgb('ffc8a0'), 0.16 * (1 - age / 27), 0.2)
        screen.light(x, y + 6, 62, rgb('ff9850'), 0.5, 6, 0.3)
    lean = 0.05 * math.sin(time * 0.2) + 0.06 * math.sin(time * 0.9) * max(0, 1 - abs(time - 20) / 9)
    flame_y = y - 30
    if time < 18:  # Ember jumps aboard
        flame_y = -24 + (y - 30 + 24) * drop**2
    paper_boat(screen, x, y, 1.05, lean, rgb('fff4dc'), rgb('e0a8a0'), True)
    screen.light(x, flame_y - 14, 74, rgb('ffb060'), 0.7)
    flame(screen, x - 27 * (time >= 0), flame_y + 8, 0.95, time * 0.9, True, time > 18)
    if 17 <= time < 26:
        for i in range(10):
            age = time - 17
            screen.disc(
                x - 27 + (noise(i, 8) - 0.5) * 11 * age,
                y - 30 - 6 * age * noise(i, 9) + age * age * 0.6,
                1.4,
                rgb('ffd070'),
                1 - age / 9,
            )
    waves(screen, 156, rgb('2c2050'), -time * 3, 2.4, 29, rgb('6a4880'))
    for i in range(9):  # reeds pass by
        bx = (i * 61 + 300 * noise(i, 4) - time * 4.2) % 420 - 50
        screen.fill(
            [
                (bx - 1.5, HEIGHT),
                (bx + 5 + 2 * math.sin(time * 0.1 + i), 130 + 18 * noise(i, 6)),
                (bx + 1.5, HEIGHT),
            ],
            rgb('1c1838'),
        )


SCENES = ((DARK, FOLDING, scene_dark), (FOLDING, LAUNCH, scene_folding), (LAUNCH, END, scene_launch))


def draw(frame):
    screen = Screen(WIDTH, HEIGHT)
    for start, end, scene in SCENES:
        if start <= frame < end:
            scene(screen, frame)
            dark = max(1 - (frame - start) / 7, 1 - (end - 1 - frame) / 7, 0)
            if dark:
                screen.run(0, WIDTH * HEIGHT, (0, 0, 0), round(min(1, dark), 2))
    return screen


def save(job):
    folder, frame = job
    draw(frame).save(os.path.join(folder, f'{frame:03}.png'))


def main():
    signal.signal(signal.SIGINT, signal.SIG_DFL)  # a pool that is just starting would wait forever after Ctrl+C
    folder = sys.argv[1]
    os.makedirs(folder, exist_ok=True)
    for old in os.listdir(folder):  # every picture in there becomes part of the film
        os.remove(os.path.join(folder, old))
    frames = map(int, sys.argv[2:]) if len(sys.argv) > 2 else range(END)
    with multiprocessing.Pool() as pool:
        pool.map(save, [(folder, frame) for frame in frames], 4)


if __name__ == '__main__':
    main()

"""Draws the launcher's default pictures: pictures.py PAINTER FOLDER. A launcher can replace them with files of its own."""
import os
import struct
import sys

sys.path.insert(0, sys.argv[1])  # the folder that has the title's paint.py
from paint import Canvas, circle, mix, rgb  # noqa: E402

BODY, EDGE, DEEP, LIGHT = rgb('aab3c8'), rgb('5d6780'), rgb('2a3145'), rgb('e9edf7')


def write_tga(path, canvas):
    rows = bytearray()
    for r, g, b, a in canvas.pixels:
        rows += bytes(int(max(0, min(1, c)) * 255 + 0.5) for c in (b, g, r, a))
    header = struct.pack('<BBBHHBHHHHBB', 0, 0, 2, 0, 0, 0, 0, 0, canvas.width, canvas.height, 32, 0x28)
    with open(path, 'wb') as file:
        file.write(header + rows)


def rounded(left, top, right, bottom, radius):
    corner = circle(0, 0, radius, 32)
    places = ((right, bottom, 0), (left, bottom, 8), (left, top, 16), (right, top, 24))
    points = []
    for x, y, first in places:
        cx, cy = x + (-radius if x == right else radius), y + (-radius if y == bottom else radius)
        points += [(cx + corner[i % 32][0], cy + corner[i % 32][1]) for i in range(first, first + 9)]
    return points


def lit(top, bottom, height):
    return lambda x, y: mix(top, bottom, y / height)


# ---- Gamepads ----


def handles(grow=0.0):
    """Returns the grips as thick strokes, which the plate of the body connects."""
    return [((96, 84), (70, 196), 34 + grow), ((264, 84), (290, 196), 34 + grow)]


def pad(sticks):
    canvas = Canvas(360, 234)
    for grow, color in ((4, EDGE), (0, lit(LIGHT, BODY, 234))):
        for (x0, y0), (x1, y1), radius in handles(grow):
            canvas.fill(tapered(x0, y0, x1, y1, radius + 14, radius - 4), color)
        canvas.fill(rounded(64 - grow, 44 - grow, 296 + grow, 138 + grow, 44), color)
    for x in (96, 264):  # shoulders
        canvas.fill(rounded(x - 32, 28, x + 32, 46, 8), EDGE)
        canvas.disc(x, 92, 41, rgb('c3cada'))
    for wide, high in ((11, 30), (30, 11)):
        canvas.fill(rounded(96 - wide, 92 - high, 96 + wide, 92 + high, 5), DEEP)
    for x, y, color in ((264, 68, '3fae8e'), (288, 92, 'd8545e'), (264, 116, '5b86d8'), (240, 92, 'c878b4')):
        canvas.disc(x, y, 12, DEEP)
        canvas.disc(x, y, 7, rgb(color))
        canvas.disc(x, y, 4.4, DEEP)
    for x in (158, 202):
        canvas.fill(rounded(x - 11, 86, x + 11, 95, 4), DEEP)
    for x in (142, 218) if sticks else ():
        canvas.disc(x, 146, 30, EDGE)
        canvas.disc(x, 146, 26, DEEP)
        canvas.disc(x, 143, 18, rgb('454e68'))
        canvas.disc(x, 143, 12, rgb('39415a'))
    canvas.disc(180, 112, 4, rgb('ff5a4a') if sticks else EDGE)
    return canvas


def tapered(x0, y0, x1, y1, r0, r1):
    """Returns the outline of two circles and the area between them."""
    points = [(x0 + a * r0, y0 + b * r0) for a, b in circle(0, 0, 1, 48)]
    points += [(x1 + a * r1, y1 + b * r1) for a, b in circle(0, 0, 1, 48)]
    return hull(points)


def hull(points):
    points = sorted(points)
    turn = lambda o, a, b: (a[0] - o[0]) * (b[1] - o[1]) - (a[1] - o[1]) * (b[0] - o[0])
    sides = []
    for order in (points, points[::-1]):
        side = []
        for p in order:
            while len(side) > 1 and turn(side[-2], side[-1], p) <= 0:
                side.pop()
            side.append(p)
        sides += side[:-1]
    return sides


# ---- Memory cards ----


def card():
    canvas = Canvas(184, 184)
    canvas.fill(rounded(34, 10, 150, 174, 12), EDGE)
    canvas.fill(rounded(37, 13, 147, 171, 10), lit(LIGHT, BODY, 184))
    canvas.fill(rounded(48, 26, 136, 104, 6), rgb('2d6fe0'))
    canvas.fill([(48, 98), (136, 40), (136, 98), (130, 104), (54, 104)], rgb('245bbd'))
    for i in range(3):
        canvas.fill(rounded(58, 40 + 14 * i, 118 - 16 * i, 45 + 14 * i, 2), LIGHT, 0.85)
    for i in range(8):
        canvas.fill(rounded(50 + i * 10.8, 140, 57 + i * 10.8, 171, 2), rgb('d8b860'))
    canvas.fill(rounded(46, 118, 138, 124, 3), rgb('8690a8'))
    return canvas


if __name__ == '__main__':
    folder = sys.argv[2]
    os.makedirs(folder, exist_ok=True)
    write_tga(f'{folder}/pad_digital.tga', pad(False))
    for name in ('pad.tga', 'pad_analog.tga'):
        write_tga(f'{folder}/{name}', pad(True))
    write_tga(f'{folder}/memcard.tga', card())

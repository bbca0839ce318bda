"""Draws the country flags for players' names: flags.py FILE.png. The file is a sheet of 26 by 26 flags, with a row for the
first letter of the country's code and a column for the second. It only has flags that can be drawn with a few plain shapes.
For other countries, the launcher shows the code."""
import math
import struct
import sys
import zlib

WIDTH, HEIGHT, FINE = 36, 24, 3  # size of a flag in pixels, and samples along each side of a pixel
WHITE, RED = 'ffffff', 'd21034'

# ---- Shapes: a color, and whether a place is in it. Flags are 3 wide and 2 high. ----


def stripes(across, parts):
    """Returns stripes in these colors. A stripe like "2:color" is twice as wide."""
    parts = [(float(p.split(':')[0]), p.split(':')[1]) if ':' in p else (1.0, p) for p in parts.split()]
    total, at, shapes = sum(size for size, _ in parts), 0.0, []
    for size, color in parts:
        low, high = at / total, (at + size) / total
        shapes.append((color, (lambda x, y, l=low, h=high: l <= x / 3 < h) if across else
                       (lambda x, y, l=low, h=high: l <= y / 2 < h)))
        at += size
    return shapes


def plain(color):
    return [(color, lambda x, y: True)]


def box(color, left, top, right, bottom):
    return [(color, lambda x, y: left <= x < right and top <= y < bottom)]


def disc(color, cx, cy, radius):
    return [(color, lambda x, y: math.hypot(x - cx, y - cy) < radius)]


def ring(color, cx, cy, radius, width):
    return [(color, lambda x, y: radius - width < math.hypot(x - cx, y - cy) < radius)]


def polygon(color, *points):
    def inside(x, y):
        odd = False
        for (x0, y0), (x1, y1) in zip(points, points[1:] + points[:1]):
            if (y0 > y) != (y1 > y) and x < x0 + (y - y0) * (x1 - x0) / (y1 - y0):
                odd = not odd
        return odd
    return [(color, inside)]


def star(color, cx, cy, radius):
    ends = [(cx + r * math.sin(i * math.pi / 5), cy - r * math.cos(i * math.pi / 5))
            for i in range(10) for r in [radius if i % 2 == 0 else radius * 0.382]]
    return polygon(color, *ends)


def nordic(field, cross, inner=None):
    shapes = plain(field) + box(cross, 0.8, 0, 1.25, 2) + box(cross, 0, 0.78, 3, 1.22)
    return shapes + (box(inner, 0.92, 0, 1.13, 2) + box(inner, 0, 0.9, 3, 1.1) if inner else [])


def british(width, height):
    def slanted(color, thick):
        return [(color, lambda x, y: x < width and y < height and
                 min(abs(x / width - y / height), abs(x / width + y / height - 1)) < thick)]
    middle, center = width / 2, height / 2

    def upright(color, thick):
        return (box(color, middle - thick, 0, middle + thick, height) +
                box(color, 0, center - thick, width, center + thick))
    return (box('012169', 0, 0, width, height) + slanted(WHITE, 0.13) + slanted('c8102e', 0.045) +
            upright(WHITE, height * 0.17) + upright('c8102e', height * 0.1))


def southern(stars, color):
    shapes = plain('012169') + british(1.5, 1)
    for x, y, size in stars:
        shapes += star(color, x, y, size)
    return shapes


def crescent(field, color, cx, cy, radius):
    return disc(color, cx, cy, radius) + disc(field, cx + radius * 0.25, cy, radius * 0.8)


UNITED_STATES = (stripes(False, ' '.join(['b22234', WHITE] * 6 + ['b22234'])) + box('3c3b6e', 0, 0, 1.2, 1.08) +
                 [s for row in range(4) for i in range(5) for s in disc(WHITE, 0.15 + i * 0.225, 0.15 + row * 0.26, 0.055)])
MAPLE = polygon('d80621', (1.5, 0.4), (1.62, 0.68), (1.78, 0.6), (1.74, 0.98), (1.92, 0.82), (2.06, 0.94), (2.1, 1.08),
                (1.82, 1.3), (1.84, 1.4), (1.53, 1.36), (1.53, 1.62), (1.47, 1.62), (1.47, 1.36), (1.16, 1.4), (1.18, 1.3),
                (0.9, 1.08), (0.94, 0.94), (1.08, 0.82), (1.26, 0.98), (1.22, 0.6), (1.38, 0.68))

FLAGS = {
    'AM': stripes(False, 'd90012 0033a0 f2a800'), 'AR': stripes(False, '74acdf ffffff 74acdf') + disc('f6b40e', 1.5, 1, 0.2),
    'AT': stripes(False, 'ed2939 ffffff ed2939'),
    'AU': southern([(0.75, 1.5, 0.24), (2.25, 1.65, 0.14), (1.95, 0.9, 0.14), (2.25, 0.35, 0.14), (2.55, 0.78, 0.14)], WHITE),
    'BD': plain('006a4e') + disc('f42a41', 1.35, 1, 0.66), 'BE': stripes(True, '000000 fdda24 ef3340'),
    'BG': stripes(False, 'ffffff 00966e d62612'), 'BO': stripes(False, 'd52b1e f9e300 007934'),
    'BR': plain('009739') + polygon('fedd00', (1.5, 0.2), (2.75, 1), (1.5, 1.8), (0.25, 1)) + disc('012169', 1.5, 1, 0.43),
    'CA': stripes(True, 'd80621 2:ffffff d80621') + MAPLE,
    'CH': plain('da291c') + box(WHITE, 1.35, 0.5, 1.65, 1.5) + box(WHITE, 1, 0.85, 2, 1.15),
    'CI': stripes(True, 'ff8200 ffffff 009a44'),
    'CL': stripes(False, 'ffffff d52b1e') + box('0039a6', 0, 0, 1, 1) + star(WHITE, 0.5, 0.5, 0.28),
    'CN': plain('ee1c25') + star('ffff00', 0.5, 0.5, 0.34) + star('ffff00', 1.02, 0.22, 0.12) +
          star('ffff00', 1.2, 0.44, 0.12) + star('ffff00', 1.2, 0.72, 0.12) + star('ffff00', 1.02, 0.94, 0.12),
    'CO': stripes(False, '2:ffcd00 003087 c8102e'), 'CR': stripes(False, '001489 ffffff 2:da291c ffffff 001489'),
    'CZ': stripes(False, 'ffffff d7141a') + polygon('11457e', (0, 0), (1.5, 1), (0, 2)),
    'DE': stripes(False, '000000 dd0000 ffcc00'), 'DK': nordic('c8102e', WHITE), 'EE': stripes(False, '0072ce 000000 ffffff'),
    'ES': stripes(False, 'aa151b 2:f1bf00 aa151b'), 'FI': nordic(WHITE, '002f6c'), 'FR': stripes(True, '0055a4 ffffff ef4135'),
    'GB': british(3, 2), 'GR': stripes(False, ' '.join(['0d5eaf', WHITE] * 4 + ['0d5eaf'])) + box('0d5eaf', 0, 0, 1.11, 1.11) +
          box(WHITE, 0.444, 0, 0.667, 1.11) + box(WHITE, 0, 0.444, 1.11, 0.667),
    'HU': stripes(False, 'ce2939 ffffff 477050'), 'ID': stripes(False, 'ff0000 ffffff'),
    'IE': stripes(True, '169b62 ffffff ff883e'), 'IN': stripes(False, 'ff9933 ffffff 138808') + ring('000080', 1.5, 1, 0.3, 0.07),
    'IS': nordic('02529c', WHITE, 'dc1e35'), 'IT': stripes(True, '009246 ffffff ce2b37'),
    'JP': plain(WHITE) + disc('bc002d', 1.5, 1, 0.6), 'LT': stripes(False, 'fdb913 006a44 c1272d'),
    'LU': stripes(False, 'ef3340 ffffff 00a3e0'), 'LV': stripes(False, '2:9e3039 ffffff 2:9e3039'),
    'MC': stripes(False, 'ce1126 ffffff'), 'MX': stripes(True, '006847 ffffff ce1126') + disc('8c6239', 1.5, 1, 0.22),
    'NG': stripes(True, '008751 ffffff 008751'), 'NL': stripes(False, 'ae1c28 ffffff 21468b'),
    'NO': nordic('ba0c2f', WHITE, '00205b'),
    'NZ': southern([(2.25, 0.4, 0.15), (1.95, 0.85, 0.15), (2.55, 0.75, 0.13), (2.25, 1.6, 0.17)], 'c8102e'),
    'PE': stripes(True, 'd91023 ffffff d91023'), 'PL': stripes(False, 'ffffff dc143c'),
    'PT': stripes(True, '2:006600 3:ff0000') + disc('ffe900', 1.2, 1, 0.4) + disc(RED, 1.2, 1, 0.22),
    'RO': stripes(True, '002b7f fcd116 ce1126'), 'SE': nordic('006aa7', 'fecc02'),
    'TH': stripes(False, 'a51931 f4f5f8 2:2d2a4a f4f5f8 a51931'),
    'TR': plain('e30a17') + crescent('e30a17', WHITE, 1.05, 1, 0.5) + star(WHITE, 1.72, 1, 0.25),
    'UA': stripes(False, '0057b7 ffdd00'), 'US': UNITED_STATES, 'VN': plain('da251d') + star('ffff00', 1.5, 1, 0.6),
}

# ---- The sheet ----


def pixel(shapes, x, y):
    total = [0, 0, 0]
    for i in range(FINE * FINE):
        px, py = (x + (i % FINE + 0.5) / FINE) * 3 / WIDTH, (y + (i // FINE + 0.5) / FINE) * 2 / HEIGHT
        color = next(color for color, inside in reversed(shapes) if inside(px, py))
        total = [t + c for t, c in zip(total, bytes.fromhex(color))]
    return bytes(t // (FINE * FINE) for t in total) + b'\xff'


def chunk(kind, data):
    return struct.pack('>I', len(data)) + kind + data + struct.pack('>I', zlib.crc32(kind + data))


def main():
    width, height = 26 * WIDTH, 26 * HEIGHT
    rows = [bytearray(width * 4) for _ in range(height)]
    for code, shapes in FLAGS.items():
        top, left = (ord(code[0]) - 65) * HEIGHT, (ord(code[1]) - 65) * WIDTH
        for y in range(HEIGHT):
            line = b''.join(pixel(shapes, x, y) for x in range(WIDTH))
            rows[top + y][left * 4:(left + WIDTH) * 4] = line
    data = zlib.compress(b''.join(b'\0' + row for row in rows), 9)
    with open(sys.argv[1], 'wb') as file:
        file.write(b'\x89PNG\r\n\x1a\n' + chunk(b'IHDR', struct.pack('>IIBBBBB', width, height, 8, 6, 0, 0, 0)) +
                   chunk(b'IDAT', data) + chunk(b'IEND', b''))


main()

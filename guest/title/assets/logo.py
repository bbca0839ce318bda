"""Draws the title's letters as if they were folded from strips of paper."""
from paint import Canvas, mix, rgb

# Each letter has its width, followed by its strips, which run from corner to corner on a grid that is 6 high.
LETTERS = {
    'E': (4.0, [(4, 0), (0, 0), (0, 6), (4, 6)], [(0, 3), (3.2, 3)]),
    'M': (5.4, [(0, 6), (0, 0), (2.7, 3.4), (5.4, 0), (5.4, 6)]),
    'B': (4.2, [(0, 3), (2.9, 3), (3.7, 1.5), (2.7, 0), (0, 0), (0, 6), (3, 6), (4.2, 4.5), (2.9, 3)]),
    'R': (4.2, [(0, 6), (0, 0), (2.9, 0), (4, 1.6), (2.9, 3.2), (0, 3.2)], [(1.7, 3.2), (4.2, 6)]),
    'D': (4.3, [(0, 6), (0, 0), (2.5, 0), (4.3, 1.9), (4.3, 4.1), (2.5, 6), (0, 6)]),
    'Y': (4.6, [(0, 0), (2.3, 3), (4.6, 0)], [(2.3, 2.8), (2.3, 6)]),
    '&': (4.4, [(4.4, 6), (0.9, 1.8), (1.6, 0), (2.9, 0), (3.3, 1.4), (0, 4.2), (1.1, 6), (2.6, 6), (4.4, 3.6)]),
}
MARGIN = 6


def shades(name):
    if name == 'warm':
        return rgb('fff0b0'), rgb('ffa030'), rgb('c83c28')
    if name == 'cool':
        return rgb('f8f8ff'), rgb('90c0f0'), rgb('4060b0')
    return rgb('fff8e8'), rgb('e8c8b8'), rgb('a07890')


def dot(a, b, c):
    return (b[0] - a[0]) * (c[0] - b[0]) + (b[1] - a[1]) * (c[1] - b[1])


def letter(name, unit, colors):
    """Draws a letter. Each strip is lit by its direction. Where strips overlap, the upper one casts a shadow."""
    light, middle, dark = shades(colors)
    width = unit * 1.3
    canvas = Canvas(round(LETTERS[name][0] * unit + width + 2 * MARGIN), round(6 * unit + width + 2 * MARGIN))
    start = MARGIN + width / 2
    ink = rgb('1c1030')
    # Each strip has two ends, and a distance that it reaches beyond each of them. It reaches farther at square
    # corners and at the ends of a line.
    strips = []
    for line in LETTERS[name][1:]:
        points = [(x * unit + start, y * unit + start) for x, y in line]
        turns = [
            0.5 * width if i in (0, len(points) - 1) or dot(points[i - 1], p, points[i + 1]) == 0 else 0.2 * width
            for i, p in enumerate(points)
        ]
        strips += list(zip(points, points[1:], turns, turns[1:]))

    def band(a, b, wide, before, behind):
        length = ((b[0] - a[0]) ** 2 + (b[1] - a[1]) ** 2) ** 0.5
        dx, dy = (b[0] - a[0]) / length, (b[1] - a[1]) / length
        a, b = (a[0] - dx * before, a[1] - dy * before), (b[0] + dx * behind, b[1] + dy * behind)
        nx, ny = -dy * wide / 2, dx * wide / 2
        return [(a[0] + nx, a[1] + ny), (b[0] + nx, b[1] + ny), (b[0] - nx, b[1] - ny), (a[0] - nx, a[1] - ny)]

    for a, b, before, behind in strips:
        canvas.fill(band(a, b, width + 5, before + 2.5, behind + 2.5), ink)
    for a, b, before, behind in strips:
        length = ((b[0] - a[0]) ** 2 + (b[1] - a[1]) ** 2) ** 0.5
        dx, dy = (b[0] - a[0]) / length, (b[1] - a[1]) / length
        # Strips that run down and to the left catch less light.
        lit = 0.5 + 0.5 * abs(dx) * (1 if dx * dy >= 0 else -0.4) - 0.25 * abs(dy)
        canvas.fill(band((a[0] + 1.2, a[1] + 1.6), (b[0] + 1.2, b[1] + 1.6), width, before, behind), ink, 0.35)

        def shade(x, y):
            along = ((x - a[0]) * dx + (y - a[1]) * dy) / length
            part = min(1.0, max(0.0, lit + 0.35 - 0.5 * along))
            return mix(dark, middle, part * 2) if part < 0.5 else mix(middle, light, part * 2 - 1)

        canvas.fill(band(a, b, width, before, behind), shade)
    return canvas


def all_letters():
    """Yields (name, canvas) for every picture that the title needs."""
    for name in 'EMBR':
        yield f'warm_{name}', letter(name, 7.2, 'warm')
    yield 'and', letter('&', 4.6, 'plain')
    for name in 'EDY':
        yield f'cool_{name}', letter(name, 7.2, 'cool')

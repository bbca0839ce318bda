"""Paints the film quickly, with flat shapes of paper that have smooth edges, and
see-through ones for light and shadow."""
import math

from paint import write_png

ROWS = 3  # samples over a pixel's height


class Screen:
    """A picture that keeps red, green and blue in separate planes, so that a run of
    pixels can be changed in one step."""

    def __init__(self, width, height):
        self.width, self.height = width, height
        self.planes = [bytearray(width * height) for _ in range(3)]
        self.mixers = {}

    def mixer(self, value, strength):
        """Returns a table that moves any brightness toward `value`."""
        key = (value, strength)
        if key not in self.mixers:
            self.mixers[key] = bytes(int(old + (value - old) * strength + 0.5) for old in range(256))
        return self.mixers[key]

    def run(self, start, end, color, strength):
        if end <= start:
            return
        for plane, value in zip(self.planes, color):
            if strength >= 1:
                plane[start:end] = bytes((value,)) * (end - start)
            else:
                plane[start:end] = plane[start:end].translate(self.mixer(value, strength))

    def dot(self, at, color, strength):
        for plane, value in zip(self.planes, color):
            plane[at] += int((value - plane[at]) * strength)

    def gradient(self, top, bottom, *colors):
        """Blends from color to color, from top to bottom. The colors are evenly spaced."""
        for y in range(max(0, int(top)), min(self.height, int(bottom))):
            part = (y - top) / (bottom - top) * (len(colors) - 1)
            first = min(int(part), len(colors) - 2)
            color = tuple(int(a + (b - a) * (part - first)) for a, b in zip(colors[first], colors[first + 1]))
            self.run(y * self.width, (y + 1) * self.width, color, 1)

    def fill(self, points, color, strength=1.0):
        """Fills any polygon, by the odd-even rule."""
        edges = []
        for (x0, y0), (x1, y1) in zip(points, points[1:] + points[:1]):
            if y0 != y1:
                edges.append((y0, x0, y1, x1) if y0 < y1 else (y1, x1, y0, x0))
        if not edges:
            return
        strength = round(strength, 2)
        width = self.width
        for y in range(
            max(0, math.floor(min(e[0] for e in edges))), min(self.height, math.ceil(max(e[2] for e in edges)))
        ):
            cuts = []
            for part in range(ROWS):
                line = y + (part + 0.5) / ROWS
                cuts.append(
                    sorted(x0 + (x1 - x0) * (line - y0) / (y1 - y0) for y0, x0, y1, x1 in edges if y0 <= line < y1)
                )
            count = len(cuts[0])
            if any(len(c) != count for c in cuts):
                groups = [([c[i]], [c[i + 1]]) for c in cuts for i in range(0, len(c) - 1, 2)]
            else:
                groups = [([c[i] for c in cuts], [c[i + 1] for c in cuts]) for i in range(0, count - 1, 2)]
            for lefts, rights in groups:
                self.span(y * width, lefts, rights, color, strength)

    def span(self, row, lefts, rights, color, strength):
        width = self.width
        full = strength * len(lefts) / ROWS
        first, last = math.ceil(max(lefts)), math.floor(min(rights))
        if last > first:
            self.run(row + max(0, first), row + min(width, last), color, 1 if full > 0.99 else round(full, 2))
            edges = list(range(math.floor(min(lefts)), first)) + list(range(last, math.ceil(max(rights))))
        else:
            edges = range(math.floor(min(lefts)), math.ceil(max(rights)))
        for x in edges:
            if 0 <= x < width:
                cover = sum(max(0.0, min(r, x + 1) - max(l, x)) for l, r in zip(lefts, rights)) / ROWS
                self.dot(row + x, color, cover * strength)

    def disc(self, x, y, radius, color, strength=1.0, flat=1.0):
        count = 12 + int(radius / 3)
        self.fill(
            [
                (
                    x + radius * math.cos(2 * math.pi * i / count),
                    y + radius * flat * math.sin(2 * math.pi * i / count),
                )
                for i in range(count)
            ],
            color,
            strength,
        )

    def light(self, x, y, radius, color, strength, rings=7, flat=1.0):
        """Draws a glow as rings of thin paper."""
        for i in range(rings):
            self.disc(x, y, radius * (1 - i / rings), color, strength / rings * (1 + i * 0.35), flat)

    def save(self, path):
        rgb = bytearray(self.width * self.height * 3)
        for i, plane in enumerate(self.planes):
            rgb[i::3] = plane
        row = self.width * 3
        write_png(path, self.width, self.height, [bytes(rgb[i : i + row]) for i in range(0, len(rgb), row)])

"""Paints smooth polygons, strokes and glows on a canvas. Its pixels have red, green,
blue and cover, all from 0 to 1."""
import math
import struct
import zlib


class Canvas:
    def __init__(self, width, height, color=None):
        self.width, self.height = width, height
        self.pixels = [(*(color or (0, 0, 0)), 1.0 if color else 0.0)] * (width * height)

    def blend(self, x, y, color, cover):
        """Blends a color over one pixel."""
        at = y * self.width + x
        r, g, b, a = self.pixels[at]
        total = cover + a * (1 - cover)
        if total > 0:
            part = cover / total
            self.pixels[at] = (
                r + (color[0] - r) * part,
                g + (color[1] - g) * part,
                b + (color[2] - b) * part,
                total,
            )

    def cover(self, outlines, rows=4):
        """Returns how much of each pixel is inside the outlines (odd-even rule), by row: {y: [cover, ...]}."""
        edges = []
        for points in outlines:
            for (x0, y0), (x1, y1) in zip(points, points[1:] + points[:1]):
                if y0 != y1:
                    edges.append((y0, x0, y1, x1) if y0 < y1 else (y1, x1, y0, x0))
        if not edges:
            return {}
        result = {}
        top = max(0, math.floor(min(e[0] for e in edges)))
        bottom = min(self.height, math.ceil(max(e[2] for e in edges)))
        for y in range(top, bottom):
            row = [0.0] * self.width
            for part in range(rows):
                line = y + (part + 0.5) / rows
                cuts = sorted(
                    x0 + (x1 - x0) * (line - y0) / (y1 - y0) for y0, x0, y1, x1 in edges if y0 <= line < y1
                )
                for left, right in zip(cuts[::2], cuts[1::2]):
                    left, right = max(left, 0.0), min(right, float(self.width))
                    if right <= left:
                        continue
                    first, last = int(left), int(right)
                    if first == last:
                        row[first] += (right - left) / rows
                        continue
                    row[first] += (first + 1 - left) / rows
                    for x in range(first + 1, last):
                        row[x] += 1 / rows
                    if last < self.width:
                        row[last] += (right - last) / rows
            result[y] = row
        return result

    def fill(self, outlines, color, strength=1.0):
        """Fills a polygon, or several with holes. `color` may be a function of x and y."""
        if outlines and isinstance(outlines[0][0], (int, float)):
            outlines = [outlines]
        for y, row in self.cover(outlines).items():
            for x, cover in enumerate(row):
                if cover > 0:
                    self.blend(x, y, color(x, y) if callable(color) else color, min(cover, 1.0) * strength)

    def line(self, points, width, color, strength=1.0):
        """Draws a stroke with round joints."""
        for (x0, y0), (x1, y1) in zip(points, points[1:]):
            length = math.hypot(x1 - x0, y1 - y0) or 1
            nx, ny = (y0 - y1) / length * width / 2, (x1 - x0) / length * width / 2
            self.fill(
                [(x0 + nx, y0 + ny), (x1 + nx, y1 + ny), (x1 - nx, y1 - ny), (x0 - nx, y0 - ny)], color, strength
            )
        for x, y in points:
            self.disc(x, y, width / 2, color, strength)

    def disc(self, x, y, radius, color, strength=1.0):
        self.fill(circle(x, y, radius), color, strength)

    def each(self, shade):
        """Paints every pixel with the result of shade(x, y): (red, green, blue) or (red, green, blue, cover)."""
        for y in range(self.height):
            for x in range(self.width):
                color = shade(x, y)
                self.pixels[y * self.width + x] = color if len(color) == 4 else (*color, 1.0)

    def row(self, y):
        return self.pixels[y * self.width : (y + 1) * self.width]


def circle(x, y, radius, points=24):
    return [
        (x + radius * math.cos(2 * math.pi * i / points), y + radius * math.sin(2 * math.pi * i / points))
        for i in range(points)
    ]


def mix(a, b, part):
    return tuple(x + (y - x) * part for x, y in zip(a, b))


def scale(color, factor):
    return tuple(min(1.0, c * factor) for c in color)


def rgb(text):
    """Converts 'f0a040' to a color."""
    return tuple(int(text[i : i + 2], 16) / 255 for i in (0, 2, 4))


def noise(x, y, seed=0):
    """Returns a random number from 0 to 1, which is always the same for the same place and seed."""
    n = (x * 374761393 + y * 668265263 + seed * 2147483647) & 0xFFFFFFFF
    n = ((n ^ n >> 13) * 1274126177) & 0xFFFFFFFF
    return ((n ^ n >> 16) & 0xFFFF) / 65535


def smooth_noise(x, y, period, seed=0):
    """Interpolates noise() between whole coordinates. The result repeats after `period` steps."""
    x0, y0 = math.floor(x), math.floor(y)
    fx, fy = x - x0, y - y0
    fx, fy = fx * fx * (3 - 2 * fx), fy * fy * (3 - 2 * fy)
    corner = lambda i, j: noise((x0 + i) % period, (y0 + j) % period, seed)
    return (corner(0, 0) * (1 - fx) + corner(1, 0) * fx) * (1 - fy) + (
        corner(0, 1) * (1 - fx) + corner(1, 1) * fx
    ) * fy


def write_png(path, width, height, rows):
    """Writes a PNG file. `rows` holds the bytes of each line: red, green and blue for each pixel."""

    def chunk(kind, data):
        return struct.pack('>I', len(data)) + kind + data + struct.pack('>I', zlib.crc32(kind + data))

    body = zlib.compress(b''.join(b'\0' + row for row in rows), 1)
    with open(path, 'wb') as file:
        file.write(
            b'\x89PNG\r\n\x1a\n'
            + chunk(b'IHDR', struct.pack('>IIBBBBB', width, height, 8, 2, 0, 0, 0))
            + chunk(b'IDAT', body)
            + chunk(b'IEND', b'')
        )


def canvas_png(path, canvas, behind=(0.3, 0.3, 0.35)):
    """Writes the canvas as a PNG, for looking at it."""
    rows = []
    for y in range(canvas.height):
        row = bytearray()
        for r, g, b, a in canvas.row(y):
            row += bytes(int(max(0, min(1, c * a + d * (1 - a))) * 255 + 0.5) for c, d in zip((r, g, b), behind))
        rows.append(bytes(row))
    write_png(path, canvas.width, canvas.height, rows)

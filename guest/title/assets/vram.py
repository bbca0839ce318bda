"""Finds a place in video memory for every picture, reduces colors to palettes, and writes the file that the program
uploads at start, and the header with the place of each picture."""
import struct

from paint import noise

SEE_THROUGH = 0x8000
PAGE_WORDS, PAGE_ROWS = 64, 256
FIRST_PAGE_X, LAST_PAGE_X = 320, 960
PALETTE_ROWS = list(range(241, 256)) + list(range(497, 512))  # the program itself writes rows 240 and 496


def word(color, see_through=False):
    """Converts a color, whose parts are from 0 to 1, to a pixel. The result is never 0, because 0 isn't drawn."""
    r, g, b = (max(0, min(31, int(c * 31 + 0.5))) for c in color[:3])
    value = r | g << 5 | b << 10
    return value | (SEE_THROUGH if see_through else 0) or 0x0421


def ramp(see_through=True):
    """Returns a palette of grays, for pictures that get their color when they are drawn."""
    return [0] + [word((i / 15,) * 3, see_through) for i in range(1, 16)]


def quantize(colors, count):
    """Reduces the colors to `count`, by median cut."""

    def spread(box):
        return max((max(c[i] for c in box) - min(c[i] for c in box), i) for i in range(3))

    boxes = [colors]
    while len(boxes) < count:
        sizes = [spread(box)[0] * len(box) ** 0.4 for box in boxes]
        best = sizes.index(max(sizes))
        axis = spread(boxes[best])[1]
        box = sorted(boxes[best], key=lambda c: c[axis])
        middle = next(
            (i for i in range(len(box) // 2, len(box)) if box[i][axis] != box[i - 1][axis]), len(box) // 2
        )
        if sizes[best] == 0:
            break
        boxes[best : best + 1] = [box[:middle], box[middle:]]
    return [tuple(sum(c[i] for c in box) / len(box) for i in range(3)) for box in boxes]


class VideoMemory:
    def __init__(self):
        self.uploads = []  # (x, y, width in words, rows of bytes)
        self.palettes = {}  # maps the words of a palette to its place (x, y)
        # Maps (page x, page y) to the page's shelves, [[y, height, next u]]. Pages with None must stay free of
        # pictures, because shore/film.c shows the film from there.
        self.pages = {(x, 0): None for x in range(512, 832, 64)}
        self.entries = []  # (name, page, palette, u, v, width, height)
        self.next_wide = LAST_PAGE_X

    def palette(self, words):
        words = tuple(words) + (0,) * (-len(words) % 16)
        if words not in self.palettes:
            index = len(self.palettes)
            assert len(words) == 16 and index < 20 * len(PALETTE_ROWS)
            self.palettes[words] = (index % 20 * 16, PALETTE_ROWS[index // 20])
            x, y = self.palettes[words]
            self.uploads.append((x, y, 16, [struct.pack('<16H', *words)]))
        return self.palettes[words]

    def place(self, width, height):
        """Finds room in the 4-bit pages, which are filled in shelves. Widths are rounded up to whole words."""
        width = (width + 3) // 4 * 4
        for x in range(FIRST_PAGE_X, LAST_PAGE_X + 1, PAGE_WORDS):
            for y in (0, 256):
                shelves = self.pages.setdefault((x, y), [])
                if shelves is None:
                    continue
                for shelf in shelves:
                    if height <= shelf[1] <= height * 1.4 + 2 and shelf[2] + width <= 256:
                        shelf[2] += width
                        return x, y, shelf[2] - width, shelf[0]
                top = shelves[-1][0] + shelves[-1][1] if shelves else 0
                if top + height <= PAGE_ROWS:
                    shelves.append([top, height, width])
                    return x, y, 0, top
        raise ValueError('video memory is full')

    def add(self, name, width, height, indexes, palette):
        """Adds a picture of up to 16 colors. `indexes` has one row after the other. `palette` has up to 16 words, or is
        the place (x, y) of a palette that the program writes."""
        px, py, u, v = self.place(width, height)
        rows = []
        for y in range(height):
            row = indexes[y * width : (y + 1) * width] + [0] * (-width % 4)
            rows.append(bytes(row[i] | row[i + 1] << 4 for i in range(0, len(row), 2)))
        self.uploads.append((px + u // 4, py + v, len(rows[0]) // 2, rows))
        self.enter(name, px, py, 0, palette, u, v, width, height)

    def enter(self, name, px, py, depth, palette, u, v, width, height):
        cx, cy = palette if isinstance(palette, tuple) else self.palette(palette)
        page = px // 64 | (py // 256) << 4 | depth << 7
        self.entries.append((name, page, cy << 6 | cx // 16, u, v, width, height))

    def add_wide(self, name, width, height, indexes, palette):
        """Adds a picture of up to 256 colors in 8-bit pages, which several pictures may share."""
        px, py, v = self.wide_place(height)
        rows = [bytes(indexes[y * width : (y + 1) * width]) for y in range(height)]
        self.uploads.append((px, py + v, width // 2, rows))
        if isinstance(palette, list):
            y = PALETTE_ROWS.pop()
            self.uploads.append((0, y, len(palette), [struct.pack(f'<{len(palette)}H', *palette)]))
            palette = (0, y)
        self.enter(name, px, py, 1, palette, 0, v, width, height)

    def wide_place(self, height):
        for (px, py), top in getattr(self, 'wide', {}).items():
            if top + height <= PAGE_ROWS:
                self.wide[px, py] = top + height
                return px, py, top
        self.wide = getattr(self, 'wide', {})
        count = len(self.wide)
        px, py = LAST_PAGE_X - 64 - count // 2 * 128, count % 2 * 256
        assert not self.pages.get((px, py)) and not self.pages.get((px + 64, py))
        self.pages[px, py] = self.pages[px + 64, py] = None
        self.wide[px, py] = height
        return px, py, 0

    # ---- Ways from a canvas to indexes ----

    def add_ramp(self, name, canvas, see_through=True):
        """Adds a picture that only has brightness, for light that is added or tinted."""
        indexes = [min(15, int((r + g + b) / 3 * a * 15 + 0.5)) for r, g, b, a in canvas.pixels]
        self.add(name, canvas.width, canvas.height, indexes, ramp(see_through))

    def add_color(self, name, canvas, colors=15, see_through=False, palette=None):
        """Adds a picture in color. Pixels that are covered at least half become solid, all others transparent."""
        solid = [p[:3] for p in canvas.pixels if p[3] >= 0.5]
        chosen = palette or quantize(solid[:], colors)
        nearest = {}
        indexes = []
        for r, g, b, a in canvas.pixels:
            if a < 0.5:
                indexes.append(0)
                continue
            key = (int(r * 63), int(g * 63), int(b * 63))
            if key not in nearest:
                nearest[key] = 1 + min(
                    range(len(chosen)),
                    key=lambda i: (chosen[i][0] - r) ** 2 * 2
                    + (chosen[i][1] - g) ** 2 * 4
                    + (chosen[i][2] - b) ** 2,
                )
            indexes.append(nearest[key])
        self.add(name, canvas.width, canvas.height, indexes, [0] + [word(c, see_through) for c in chosen])
        return chosen

    # ---- Files ----

    def take_uploads(self, start=0):
        """Returns the uploads from number `start` on in the form for draw_upload_all(), and removes them from the list."""
        packed = b''
        for x, y, width, rows in self.uploads[start:]:
            assert all(len(row) == width * 2 for row in rows)
            data = b''.join(rows)
            packed += struct.pack('<4H', x, y, width, len(rows)) + data + bytes(-len(data) % 4)
        del self.uploads[start:]
        return packed + bytes(8)

    def write(self, pictures_path, header_path, more):
        with open(pictures_path, 'wb') as file:
            file.write(self.take_uploads())
        with open(header_path, 'w') as file:
            file.write(
                '/* Where pictures lie in video memory; written by assets/pictures.py. */\n'
                '#ifndef TITLE_PICTURES_H\n#define TITLE_PICTURES_H\n\n#include "guest/title/draw.h"\n\nenum {\n'
            )
            for entry in self.entries:
                file.write(f'    PICTURE_{entry[0].upper()},\n')
            file.write(
                '    PICTURES\n};\n'
                + more
                + '\nextern const Picture g_pictures[PICTURES];\n\n#ifdef PICTURE_TABLE\n'
                'const Picture g_pictures[PICTURES] = {\n'
            )
            for entry in self.entries:
                file.write('    {%s},\n' % ', '.join(f'{value:#x}' for value in entry[1:]))
            file.write('};\n#endif\n\n#endif\n')


def grain(x, y):
    """Returns a threshold from 0 to 1. Thresholds are spread evenly over any small
    neighborhood, without a visible pattern."""
    return (52.9829189 * ((0.06711056 * x + 0.00583715 * y) % 1)) % 1 * 0.85 + noise(x, y, 9) * 0.15

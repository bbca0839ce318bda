"""Draws the front of the title's case, in the film's paper style: cover.py OUT.png"""
import math
import sys

import film
from film import flame, mix, paper_boat, rgb
from film_paint import Screen
from logo import letter
from paint import noise

WIDTH, HEIGHT, SCALE = 216, 300, 3  # size in the film's units, and number of pixels per unit
HORIZON = 186


class Cover(Screen):
    """A picture in the film's units, so that the film's figures can be drawn on it."""

    def __init__(self):
        super().__init__(WIDTH * SCALE, HEIGHT * SCALE)

    def fill(self, points, color, strength=1.0):
        super().fill([(x * SCALE, y * SCALE) for x, y in points], color, strength)

    def gradient(self, top, bottom, *colors):
        super().gradient(top * SCALE, bottom * SCALE, *colors)

    def glow(self, x, y, radius, color, strength, flat=1.0):
        """Draws a smooth glow. It has none of film_paint.py's rings, which would show in a still picture."""
        x, y, wide, high = x * SCALE, y * SCALE, radius * SCALE, radius * SCALE * flat
        for row in range(max(0, int(y - high)), min(self.height, int(y + high) + 1)):
            for column in range(max(0, int(x - wide)), min(self.width, int(x + wide) + 1)):
                far = math.hypot((column - x) / wide, (row - y) / high)
                if far < 1:
                    grain = noise(column, row) * 0.012  # hides the steps between the colors
                    self.dot(row * self.width + column, color, (1 - far) ** 2 * strength + grain)

    def paste(self, canvas, x, y):
        for row in range(canvas.height):
            for column, (r, g, b, cover) in enumerate(canvas.row(row)):
                if cover > 0:
                    color = tuple(int(255 * max(0, min(1, c))) for c in (r, g, b))
                    self.dot((int(y) + row) * self.width + int(x) + column, color, cover)


def word(cover, text, top, unit, colors, middle=None):
    letters = [letter(name, unit, colors) for name in text]
    gap = -0.38 * unit
    x = (middle or cover.width / 2) - (sum(l.width + gap for l in letters) - gap) / 2
    for one in letters:
        cover.paste(one, x, top)
        x += one.width + gap


def sky(cover):
    cover.gradient(0, HORIZON, rgb('1c1640'), rgb('3c2a5c'), rgb('8a3c62'), rgb('e0708a'), rgb('f8b070'))
    for i in range(70):
        x, y = WIDTH * noise(i, 1), 110 * noise(i, 2)
        cover.disc(x, y, 0.3 + 0.5 * noise(i, 3), rgb('fff0d0'), (0.3 + 0.6 * noise(i, 4)) * (1 - y / 130))
    cover.glow(150, 166, 95, rgb('ffd090'), 0.75)
    cover.disc(150, 166, 19, rgb('ffe8b8'))


def far_bank(cover):
    for layer, (color, lit, height) in enumerate((('9a5a88', 'b070a0', 52), ('6c3a6c', '84507c', 36))):
        for i in range(6):
            wide, x = 36 + 22 * noise(i, layer), i * 46 - 14 + 18 * layer
            top = HORIZON - height * (0.5 + 0.6 * noise(i, layer, 2))
            cover.fill([(x - wide, HORIZON + 1), (x, top), (x + wide, HORIZON + 1)], rgb(color))
            cover.fill([(x - wide, HORIZON + 1), (x, top), (x + wide * 0.2, HORIZON + 1)], rgb(lit))
    for i in range(9):
        x, high = i * 27 - 2 + 8 * noise(i, 9), 30 + 20 * noise(i, 5)
        for part in range(3):
            base, wide = HORIZON + 3 - part * high * 0.26, 9 - part * 2
            cover.fill([(x - wide, base), (x, base - high * 0.45), (x + wide, base)], rgb('2c3c4c'))
            cover.fill([(x - wide, base), (x, base - high * 0.45), (x + 1, base)], rgb('44584c'))


def river(cover):
    cover.gradient(HORIZON, HEIGHT, rgb('d08088'), rgb('7c487c'), rgb('40295e'), rgb('20173e'))
    cover.fill([(0, HORIZON), (WIDTH, HORIZON - 1), (WIDTH, HORIZON + 4), (0, HORIZON + 5)], rgb('5c3c50'))
    for i in range(30):  # the sun on the water
        y = HORIZON + 6 + i * 2.6
        wide = 4 + 24 * noise(i, 6) * (0.4 + i / 22)
        cover.fill([(150 - wide, y), (150 + wide, y), (147 + wide, y + 1), (153 - wide, y + 1)], rgb('ffd8a0'), 0.34)


def boat(cover):
    x, y, size = 104, 254, 1.42
    cover.glow(x, y + 6, 100, rgb('ff9850'), 0.6, 0.3)
    for ring in range(3):
        cover.disc(x, y + 6, 66 + ring * 15, rgb('ffc8a0'), 0.1 - 0.025 * ring, 0.17)
    cover.fill([(x - 34, y - 24), (x + 34, y - 22), (x + 4, y - 12), (x - 4, y - 12)], rgb('e8b8ac'))  # under the sail
    paper_boat(cover, x, y, size, -0.05, rgb('fff4dc'), rgb('e0a8a0'), True)
    cover.glow(x - 37, y - 54, 84, rgb('ffb060'), 0.62)
    flame(cover, x - 37, y - 30, 1.5, 0.8, True, True)
    for i in range(14):
        part = noise(i, 11)
        cover.disc(x - 37 + 46 * (noise(i, 12) - 0.5), y - 66 - 58 * part, 1.1 - 0.7 * part, rgb('ffd070'), 1 - part)


def near_bank(cover):
    for top, color, light, shift in ((277, '2c2050', '6a4880', 0), (288, '1a1438', '44306a', 70)):
        film.waves(cover, top, rgb(color), shift, 2, 25, rgb(light))
    for i in range(13):
        x, lean = WIDTH * (i + noise(i, 4)) / 13, 8 * (noise(i, 7) - 0.5)
        cover.fill([(x - 1.3, HEIGHT), (x + lean, 254 + 30 * noise(i, 6)), (x + 1.3, HEIGHT)], rgb('0e0a22'))


def main():
    film.WIDTH, film.HEIGHT = WIDTH, HEIGHT  # makes the film's waves reach from edge to edge
    cover = Cover()
    sky(cover)
    far_bank(cover)
    river(cover)
    boat(cover)
    near_bank(cover)
    word(cover, 'EMBER', 44, 17.2, 'warm')
    word(cover, '&', 196, 8.5, 'plain', 142)
    word(cover, 'EDDY', 184, 17.2, 'cool', 374)
    cover.save(sys.argv[1])


if __name__ == '__main__':
    main()

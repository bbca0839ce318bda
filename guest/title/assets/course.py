"""Lays the river out along the song: course.py COURSE.BIN stages.h tune_notes.h

Each eighth note has a row, which says where the river runs, how high its water is, and where the banks on
both sides are. y points down."""
import math
import struct
import sys

import song
from paint import noise, smooth_noise

ROW = 512  # distance from row to row
BEHIND = 16  # rows before the song begins, which are the title's backdrop
AHEAD = 40  # rows after the song's end
ROWS = BEHIND + song.END + AHEAD
GORGE, SEA = song.VERSES[1], song.END + 4

SHORE, MEADOW, WOOD, HILL = range(4)
# The kinds of things on the banks, in the order of assets/models.py.
FIR, BIRCH, BUSH, LAMP, HOUSE, REEDS, ROCK, GATE, CRANE, SAPLING, LOG, LIGHTHOUSE = range(12)


def between(row, start, end, soft=12):
    """Returns 1 inside, 0 outside, and something in between near the ends."""
    ease = lambda t: max(0.0, min(1.0, t)) ** 2 * (3 - 2 * max(0.0, min(1.0, t)))
    return ease((row - start) / soft + 0.5) * ease((end - row) / soft + 0.5)


def middle(row):
    wild = 1 - between(row, SEA - 20, ROWS + 99, 30)
    return (1350 * math.sin(row / 15.5) + 520 * math.sin(row / 6.1 + 1)) * wild * between(row, 2, ROWS + 99, 24)


def half_width(row):
    gorge = between(row, GORGE.start, GORGE.end, 20)
    return 1500 - 260 * gorge + 160 * math.sin(row / 9) + 3200 * between(row, SEA, ROWS + 99, 16)


def steps():
    """Yields the rows before which the water drops: at the ends of each verse's second and fourth line."""
    for verse in song.VERSES:
        for line in (2, 4):
            yield verse.start + line * 4 * song.EIGHTHS_A_BAR - 3


STEPS = set(steps())
STEP_HEIGHT, SLOPE = 330, 9


class Row:
    def __init__(self, number, level):
        row = number - BEHIND
        self.level = level
        self.middle, self.width = middle(row), half_width(row)
        gorge = between(row, GORGE.start - 4, GORGE.end, 20)
        sea = between(row, SEA, ROWS + 99, 16)
        self.banks = []
        for side in (-1, 1):
            rough = lambda i: noise(number, i, side + 5)
            swell = lambda i: smooth_noise(row / 9, i * 7 + side, 4096, 2)
            low = 1 - 0.85 * sea
            outward = [0, 130 + 90 * rough(0), 800 + 300 * rough(1), 2300 + 500 * rough(2), 5800]
            up = [
                -30,
                70 + 60 * rough(3) + 60 * gorge,
                120 + 170 * rough(4) + 650 * gorge,
                260 + 760 * swell(1) + 160 * rough(5) + 900 * gorge,
                900 + 1300 * swell(2) + 300 * rough(6) + 500 * gorge,
            ]
            self.banks.append([(side * (self.width + out), -high * low) for out, high in zip(outward, up)])


def tone(a, b, c):
    """Returns how much of the evening light a triangle gets, in four steps."""
    u, v = [p - q for p, q in zip(b, a)], [p - q for p, q in zip(c, a)]
    n = (u[1] * v[2] - u[2] * v[1], u[2] * v[0] - u[0] * v[2], u[0] * v[1] - u[1] * v[0])
    length = math.sqrt(sum(x * x for x in n)) or 1
    n = [x / length for x in n]
    if n[1] > 0:
        n = [-x for x in n]
    light = -n[1] * 0.72 - n[0] * 0.62 + n[2] * 0.3
    return max(0, min(3, int((light - 0.25) * 4.6)))


def ground(near, far, side, column):
    """Returns the two triangles of a cell, each with its material and tone."""
    kind = (SHORE, MEADOW, WOOD, HILL)[column]
    corner = lambda row, i, z: (row.middle + row.banks[side][i][0], row.level + row.banks[side][i][1], z)
    a, b = corner(near, column, 0), corner(near, column + 1, 0)
    c, d = corner(far, column, ROW), corner(far, column + 1, ROW)
    return [kind * 4 + tone(a, b, c), kind * 4 + tone(b, d, c)]


def make_rows():
    rows, level = [], 0.0
    for number in range(ROWS):
        rows.append(Row(number, level))
        level += SLOPE + (STEP_HEIGHT if number - BEHIND in STEPS else 0)
        if number - BEHIND > SEA:
            level -= SLOPE
    return rows


def pack_row(row, following, things):
    data = struct.pack('<3hH', round(row.middle), round(row.level), round(row.width), things)
    for bank in row.banks:
        data += b''.join(struct.pack('<2h', round(x), round(y)) for x, y in bank)
    for side in range(2):
        for column in range(4):
            data += bytes(ground(row, following, side, column))
    return data


REACH = 950  # largest distance of a note from the middle


def tune():
    """Returns the tune as tuples: (when in eighths, pitch, x from the middle). The river is the staff,
    and low notes hang on the left."""
    low, high = min(n[1] for n in song.MELODY), max(n[1] for n in song.MELODY)
    return [
        (int(when), pitch, round(((pitch - low) / (high - low) * 2 - 1) * REACH)) for when, pitch, _ in song.MELODY
    ]


def make_hazards():
    """Returns the rocks beside the tune, and the logs across it where a line ends.
    They come closer with every verse."""
    things, melody = [], tune()
    for number, verse in enumerate(song.VERSES):
        clear = (720, 600, 520)[number]
        for line in range(6):
            end = verse.start + (line + 1) * 4 * song.EIGHTHS_A_BAR
            if number + line > 1 and line % 2 == 0:
                things.append((end - 2 + BEHIND, 0, LOG, 1, 0, 0))
        for row in range(verse.start + 10, verse.end - 8, (13, 10, 8)[number]):
            near = [x for when, _, x in melody if abs(when - row) < 5]
            for attempt in range(12):
                x = round((noise(row, attempt, 31) * 2 - 1) * 1150)
                if (
                    all(abs(x - other) > clear for other in near)
                    and all(abs(thing[0] - row - BEHIND) > 3 for thing in things if thing[2] == LOG)
                    and not STEPS & {row, row - 1, row + 1}
                ):
                    things.append((row + BEHIND, 0, ROCK, 1 + int(noise(row, 7) * 2), x, 0))
                    break
    return things


def make_scenery(rows):
    """Returns the scenery as tuples:

    (row, position within the row, kind, look, x from the middle, y from the water)"""
    things = []

    def plant(number, kind, side, out, way=0.5, look=None, sink=0):
        row = rows[number]
        bank = row.banks[side]
        x = bank[0][0] + (out if side else -out)
        for (x0, y0), (x1, y1) in zip(bank, bank[1:]):
            if min(x0, x1) <= x <= max(x0, x1):
                y = y0 + (y1 - y0) * (x - x0) / (x1 - x0)
                things.append(
                    (
                        number,
                        int(way * ROW),
                        kind,
                        int(noise(number, out, 3) * 4) if look is None else look,
                        round(x),
                        round(y) + sink,
                    )
                )

    for number in range(2, ROWS - 1):
        row = number - BEHIND
        sea = row > SEA - 6
        night = GORGE.start < row < GORGE.end
        for side in range(2):
            luck = lambda i: noise(number, i, 20 + side)
            if row % 12 == (3 if side else 9) and row > 0 and not sea:
                plant(number, LAMP, side, 150, 0.5, look=1)  # full size, because the program draws the light at a fixed height
                continue
            if sea:
                continue
            if luck(0) < 0.55:
                plant(number, FIR if night or luck(1) < 0.4 else BIRCH, side, 420 + int(luck(2) * 700), luck(3))
            if luck(4) < 0.45:
                plant(number, FIR if luck(5) < 0.7 else BIRCH, side, 1500 + int(luck(6) * 1400), luck(7))
            if luck(14) < 0.3:
                plant(number, SAPLING, side, 300 + int(luck(15) * 900), luck(16))
            if luck(8) < 0.22:
                plant(number, BUSH, side, 260 + int(luck(9) * 300), luck(10))
            if luck(11) < 0.3:
                plant(number, REEDS, side, 30, luck(12))
            if not night and luck(13) < 0.05:
                plant(number, HOUSE, side, 900, 0.5)
        if row in (GORGE.start - 6, GORGE.end + 6):
            things.append((number, 0, GATE, 1, 0, 0))
    things.append((SEA + 26 + BEHIND, 0, LIGHTHOUSE, 1, 900, 0))
    return sorted(things + make_hazards())


def main():
    rows = make_rows()
    things = make_scenery(rows)
    with open(sys.argv[1], 'wb') as file:
        file.write(struct.pack('<2I', len(rows), len(things)))
        for number, (row, following) in enumerate(zip(rows, rows[1:] + rows[-1:])):
            file.write(pack_row(row, following, sum(thing[0] < number for thing in things)))
        for number, way, kind, look, x, y in things:
            file.write(struct.pack('<2H2B3h', number, way, kind, look, x, y, 0))
        file.write(struct.pack('<2H2B3h', -1 & 0xFFFF, 0, 0, 0, 0, 0, 0))
    lines = {verse.start + line * 4 * song.EIGHTHS_A_BAR for verse in song.VERSES for line in range(7)}
    with open(sys.argv[2], 'w') as file:
        file.write(
            '/* Where the verses lie, in rows from the start of the song; written by assets/course.py. */\nenum {\n'
        )
        for name, verse in zip(('EVENING', 'NIGHT', 'DAWN'), song.VERSES):
            file.write(f'    {name}_START = {verse.start},\n    {name}_END = {verse.end},\n')
        file.write(f'    LIGHTHOUSE_ROW = {SEA + 26},\n}};\n')
    with open(sys.argv[3], 'w') as file:
        file.write(
            '/* The tune as it hangs over the river; written by assets/course.py. */\n'
            'static const TuneNote s_tune[] = {\n'
        )
        notes = tune()
        for (when, pitch, x), following in zip(notes, notes[1:] + [(9999, 0, 0)]):
            last = any(when < line <= following[0] for line in lines) or following[0] == 9999
            file.write(f'    {{{when}, {x}, {pitch}, {int(last)}}},\n')
        file.write('};\n')


if __name__ == '__main__':
    main()

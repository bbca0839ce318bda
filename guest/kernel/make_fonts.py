#!/usr/bin/env python3
"""Makes the ROM's fonts out of two files of drawings: full-width signs, room for kanji, and the 8 x 15 letters.

    make_fonts.py letters.txt kana.txt fonts.bin
"""
import sys
import unicodedata

ROWS = 15
SIGNS = 524           # number of signs in rows 1 to 8 of the 94 x 94 standard, without the gaps
KANJI = 2965          # number of kanji in rows 16 to 47
TOP_MARGIN = 2        # pixel rows above the ones that letters.txt draws

# Where ASCII characters are among the signs. Row 1 has punctuation, row 3 digits and letters.
PUNCTUATION = {' ': 0, ',': 3, '.': 4, ':': 6, ';': 7, '?': 8, '!': 9, '`': 13, '^': 15, '_': 17, '/': 30, '\\': 31,
               '~': 32, '|': 34, "'": 38, '"': 40, '(': 41, ')': 42, '[': 45, ']': 46, '{': 47, '}': 48, '+': 59,
               '-': 60, '=': 64, '<': 66, '>': 67, '$': 79, '%': 82, '#': 83, '&': 84, '*': 85, '@': 86}
ROW_1_AND_2 = 94 + 53
HIRAGANA = ROW_1_AND_2 + 62
KATAKANA = HIRAGANA + 83
JAPANESE_PUNCTUATION = {'、': 1, '。': 2, '・': 5, 'ー': 27, '「': 53, '」': 54}


def read_letters(path):
    """Returns a dictionary from each character to its 15 rows of 8 pixels. A row is a byte
    with the leftmost pixel in bit 7."""
    letters = {}
    lines = [line.rstrip('\n') for line in open(path, encoding='ascii')]
    drawing = iter(line for line in lines if line and not line.startswith('# '))
    for names in drawing:
        band = [next(drawing).split(' ') for _ in range(ROWS - TOP_MARGIN)]
        for column, name in enumerate(names.split(' ')):
            rows = [row[column] for row in band]
            if any(len(row) != 8 or row.strip('.#') for row in rows):
                sys.exit(f'letters.txt: bad drawing of {name}')
            bits = [int(row.replace('.', '0').replace('#', '1'), 2) for row in rows]
            letters[name] = [0] * TOP_MARGIN + bits
    return letters


def full_width(rows):
    """Returns the letter in the middle of a cell that is twice as wide."""
    return b''.join((row << 4).to_bytes(2, 'big') for row in rows)


def sign_index(character):
    if character.isdigit():
        return ROW_1_AND_2 + ord(character) - ord('0')
    if character.isupper():
        return ROW_1_AND_2 + 10 + ord(character) - ord('A')
    if character.islower():
        return ROW_1_AND_2 + 36 + ord(character) - ord('a')
    return PUNCTUATION[character]


# ---- Kana ----

VOICED, HALF_VOICED = '\u3099', '\u309A'
SMALL = dict(zip('ぁぃぅぇぉっゃゅょゎァィゥェォッャュョヮヵヶ', 'あいうえおつやゆよわアイウエオツヤユヨワカケ'))


def smooth(points):
    """Returns a curve through all points (Catmull-Rom), as many short lines."""
    around = [points[0], *points, points[-1]]
    curve = []
    for a, b, c, d in zip(around, around[1:], around[2:], around[3:]):
        for step in range(8):
            t = step / 8
            curve.append(tuple(
                0.5 * (2 * b[i] + (c[i] - a[i]) * t + (2 * a[i] - 5 * b[i] + 4 * c[i] - d[i]) * t ** 2 +
                       (3 * b[i] - a[i] - 3 * c[i] + d[i]) * t ** 3) for i in (0, 1)))
    return curve + [points[-1]]


def read_strokes(path):
    """Returns a dictionary from each character to its strokes, which are lists of points."""
    kana = {}
    for line in open(path, encoding='utf-8'):
        if line.startswith('#'):
            continue
        character, drawing = line.split(' ', 1)
        strokes = []
        for stroke in drawing.split('/'):
            points = [tuple(map(int, word.split(','))) for word in stroke.split() if word != '~']
            strokes.append(smooth(points) if '~' in stroke else points)
        kana[character] = strokes
    return kana


def draw(strokes):
    rows = [0] * ROWS
    for stroke in strokes:
        for (x0, y0), (x1, y1) in zip(stroke, stroke[1:]):
            steps = max(1, round(max(abs(x1 - x0), abs(y1 - y0))))
            for i in range(steps + 1):
                x, y = round(x0 + (x1 - x0) * i / steps), round(y0 + (y1 - y0) * i / steps)
                rows[min(max(y, 0), ROWS - 1)] |= 0x8000 >> min(max(x, 0), 15)
    return b''.join(row.to_bytes(2, 'big') for row in rows)


def kana_glyph(character, kana):
    if character in SMALL:
        return draw([[(3 + x * 0.65, 5 + y * 0.65) for x, y in stroke] for stroke in kana[SMALL[character]]])
    base, *mark = unicodedata.normalize('NFD', character)
    strokes = list(kana[base])
    if mark == [VOICED]:
        strokes += [[(11, 0), (12, 2)], [(13, 0), (14, 2)]]
    elif mark == [HALF_VOICED]:
        strokes += [[(12, 0), (13, 0), (14, 1), (13, 2), (12, 2), (11, 1), (12, 0)]]
    return draw(strokes)


def main():
    letters = read_letters(sys.argv[1])
    kana = read_strokes(sys.argv[2])
    blank = [0] * ROWS
    missing = full_width([0, 0, 0, 0xFF, 0xFF, 0, 0, 0, 0, 0, 0xFF, 0xFF, 0, 0, 0])

    signs = [missing] * SIGNS
    signs[0] = full_width(blank)
    for character, index in JAPANESE_PUNCTUATION.items():
        signs[index] = draw(kana[character])
    for character, rows in letters.items():
        signs[sign_index(character)] = full_width(rows)
    for i in range(83):  # both kana are in the same order here and in Unicode
        signs[HIRAGANA + i] = kana_glyph(chr(0x3041 + i), kana)
    for i in range(86):
        signs[KATAKANA + i] = kana_glyph(chr(0x30A1 + i), kana)
    narrow = b''.join(bytes(letters.get(chr(code), blank)) for code in range(0x21, 0x80))
    with open(sys.argv[3], 'wb') as out:
        out.write(b''.join(signs) + missing * KANJI + narrow)


main()

#!/usr/bin/env python3
"""Makes the ROM's fonts out of letters.txt: full-width signs, room for kanji, and the 8 x 15 letters.

    make_fonts.py letters.txt fonts.bin
"""
import sys

ROWS = 15
SIGNS = 524           # of the 94 x 94 standard's rows 1 to 8, without the gaps
KANJI = 2965          # of rows 16 to 47
TOP_MARGIN = 2        # pixel rows above the ones that letters.txt draws

# Where ASCII characters stand among the signs. Row 1 holds punctuation, row 3 digits and letters.
PUNCTUATION = {' ': 0, ',': 3, '.': 4, ':': 6, ';': 7, '?': 8, '!': 9, '`': 13, '^': 15, '_': 17, '/': 30, '\\': 31,
               '~': 32, '|': 34, "'": 38, '"': 40, '(': 41, ')': 42, '[': 45, ']': 46, '{': 47, '}': 48, '+': 59,
               '-': 60, '=': 64, '<': 66, '>': 67, '$': 79, '%': 82, '#': 83, '&': 84, '*': 85, '@': 86}
ROW_1_AND_2 = 94 + 53


def read_letters(path):
    """Character -> 15 rows of 8 pixels, each a byte with the leftmost pixel in bit 7."""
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
    """The same letter in the middle of a cell twice as wide."""
    return b''.join((row << 4).to_bytes(2, 'big') for row in rows)


def sign_index(character):
    if character.isdigit():
        return ROW_1_AND_2 + ord(character) - ord('0')
    if character.isupper():
        return ROW_1_AND_2 + 10 + ord(character) - ord('A')
    if character.islower():
        return ROW_1_AND_2 + 36 + ord(character) - ord('a')
    return PUNCTUATION[character]


def main():
    letters = read_letters(sys.argv[1])
    blank = [0] * ROWS
    missing = full_width([0, 0, 0, 0xFF, 0xFF, 0, 0, 0, 0, 0, 0xFF, 0xFF, 0, 0, 0])

    signs = [missing] * SIGNS
    signs[0] = full_width(blank)
    for character, rows in letters.items():
        signs[sign_index(character)] = full_width(rows)
    narrow = b''.join(bytes(letters.get(chr(code), blank)) for code in range(0x21, 0x80))
    with open(sys.argv[2], 'wb') as out:
        out.write(b''.join(signs) + missing * KANJI + narrow)


main()

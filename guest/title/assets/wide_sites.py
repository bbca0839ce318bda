"""Adds to the title's game.toml the addresses where its program skips what is off the screen:

    wide_sites.py boot.elf game.toml OUT

They change with every build. valley.c compares positions on the screen with its edges, and camera_sees() compares those in the
world with how far the camera sees to the side.
"""
import struct
import sys
from pathlib import Path

from elf import symbol

SCREEN_WIDTH, HALF_WIDTH = 320, 160
SLT, SLTI = 0x2A, 10


def code(elf, name):
    address, at, size = symbol(elf, name)
    return [(address + i * 4, word) for i, (word,) in enumerate(struct.iter_unpack("<I", elf[at : at + size]))]


def edges(words):
    """Finds the comparisons with the right edge and, near them, those with the left one, which is 0."""
    right = [address for address, word in words if word >> 26 == SLTI and word & 0xFFFF == SCREEN_WIDTH]
    near = [(a, w) for a, w in words if right and right[0] <= a < right[-1] + 32]
    branches = lambda kind: [address for address, word in near if word >> 26 == 1 and word >> 16 & 31 == kind]
    return right, branches(0), branches(1)


def sides(words):
    """Finds the two comparisons in camera_sees(). Things are in sight if -edge < aside < edge, so each
    comparison has the edge as one operand."""
    compares = [(a, w) for a, w in words if w >> 26 == 0 and w & 0x7FF == SLT]
    if len(compares) != 2:
        sys.exit("camera_sees() isn't compiled as it was")
    return zip(compares, ("rt", "rs"))


def main(program, description, out):
    elf = Path(program).read_bytes()
    listed = lambda addresses: ", ".join(f'"0x{address:08X}"' for address in addresses)
    right, below, above = edges(code(elf, "valley_draw"))
    lines = ["", "[widescreen.cull]", f"slti_sites = [{listed(right)}]", f"bltz_sites = [{listed(below)}]",
             f"bgez_sites = [{listed(above)}]"]
    for (address, word), operand in sides(code(elf, "camera_sees")):
        lines += ["", "[[widescreen.cull.scale]]", f'address = "0x{address:08X}"', f'expected = "0x{word:08X}"',
                  f'operand = "{operand}"', f"half_extent = {HALF_WIDTH}"]
    Path(out).write_text(Path(description).read_text() + "\n".join(lines) + "\n")


main(*sys.argv[1:])

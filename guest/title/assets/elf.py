"""Finds symbols in a program of the title's build."""
import struct
import sys


def symbol(elf, name):
    """Returns a symbol's address, the offset of its bytes in the file, and its size."""
    (sections,) = struct.unpack_from("<I", elf, 32)
    size, count = struct.unpack_from("<HH", elf, 46)
    headers = [struct.unpack_from("<10I", elf, sections + i * size) for i in range(count)]
    for kind, offset, length, link in ((h[1], h[4], h[5], h[6]) for h in headers):
        if kind != 2:  # a table of symbols
            continue
        names = headers[link][4]
        for at in range(offset, offset + length, 16):
            text, address, extent, _, _, section = struct.unpack_from("<IIIBBH", elf, at)
            if elf[names + text : elf.index(0, names + text)] == name.encode():
                return address, headers[section][4] + address - headers[section][3], extent
    sys.exit(f"{name} is not in the title's program")

#!/usr/bin/env python3
"""prepare_disc.py DUMP --out-dir FOLDER: converts a raw dump whose sectors include 96 subchannel bytes into an image with
a cue sheet, both named after the dump, and prints the sheet's path. DUMP can also be the dump's cue sheet, with all its tracks.
The launcher runs this."""
import argparse
import filecmp
import itertools
import os
import re
import sys
import tempfile

SECTOR, SUBCHANNEL = 2352, 96
SYNC = b"\0" + b"\xff" * 10 + b"\0"
AT_ONCE = 1000  # sectors
FILE_LINE = re.compile(r'\s*FILE\s+(?:"(.*)"|(\S+))\s+BINARY\s*$', re.IGNORECASE)


def convert(dump, image, begins_with_data):
    size = os.path.getsize(dump)
    if size == 0 or size % (SECTOR + SUBCHANNEL):
        sys.exit(f"{dump}: the size must be a multiple of {SECTOR + SUBCHANNEL} bytes")
    with open(dump, "rb") as source, open(image, "wb") as out:
        while sectors := source.read(AT_ONCE * (SECTOR + SUBCHANNEL)):
            if out.tell() == 0 and begins_with_data and not sectors.startswith(SYNC):
                sys.exit(f"{dump}: doesn't start with a data sector")
            for at in range(0, len(sectors), SECTOR + SUBCHANNEL):
                out.write(sectors[at:at + SECTOR])


def file_of(sheet, name, is_only_one):
    """Finds a file as the program does: in the sheet's folder, ignoring case, or renamed together with the sheet."""
    path = os.path.join(os.path.dirname(os.path.abspath(sheet)), name.replace("\\", "/"))
    renamed = os.path.splitext(os.path.abspath(sheet))[0] + os.path.splitext(name)[1]
    for way in [path, renamed] if is_only_one else [path]:
        folder, wanted = os.path.split(way)
        if os.path.exists(way):
            return way
        for other in os.listdir(folder) if os.path.isdir(folder) else []:
            if other.lower() == wanted.lower():
                return os.path.join(folder, other)
    return path


def place(new, folder, title, sheet, images):
    """Moves the disc into the folder. Many dumps have the same name: if another disc has it already, this one gets a number."""
    for number in itertools.count(1):
        name = title if number == 1 else f"{title} ({number})"
        files = {}
        lines = list(sheet)
        for track, (line, image) in enumerate(images.items(), 1):
            file = f"{name}.bin" if track == 1 else f"{name} (Track {track}).bin"
            lines[line] = f'FILE "{file}" BINARY'
            files[image] = os.path.join(folder, file)
        written = os.path.join(new, "sheet")
        with open(written, "w", encoding="utf-8", errors="surrogateescape") as cue:
            cue.write("\n".join(lines) + "\n")
        files[written] = os.path.join(folder, f"{name}.cue")
        if any(os.path.exists(to) and not filecmp.cmp(made, to, shallow=False) for made, to in files.items()):
            continue
        for made, to in files.items():
            os.replace(made, to)
        return files[written]


def main():
    parser = argparse.ArgumentParser(description=__doc__)
    parser.add_argument("dump")
    parser.add_argument("--out-dir", required=True)
    options = parser.parse_args()
    sheet = ['FILE "%s" BINARY' % os.path.basename(options.dump), "  TRACK 01 MODE2/2352", "    INDEX 01 00:00:00"]
    if options.dump.lower().endswith(".cue"):
        with open(options.dump, encoding="utf-8-sig", errors="surrogateescape") as cue:
            sheet = cue.read().splitlines()
    title = os.path.splitext(os.path.basename(options.dump))[0]
    images = {}  # by the sheet's line that names them
    with tempfile.TemporaryDirectory(prefix=".new", dir=options.out_dir) as new:  # cleaned up even if the disk gets full
        named = {number: found[1] or found[2] for number, line in enumerate(sheet) if (found := FILE_LINE.match(line))}
        for number, name in named.items():
            images[number] = os.path.join(new, str(number))
            convert(file_of(options.dump, name, len(named) == 1), images[number], len(images) == 1)
        if not images:
            sys.exit(f"{options.dump}: no dump named in this cue sheet")
        made = place(new, options.out_dir, title, sheet, images)
    sys.stdout.buffer.write(os.fsencode(made) + b"\n")


if __name__ == "__main__":
    main()

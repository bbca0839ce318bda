#!/usr/bin/env python3
"""prepare_disc.py DUMP --out-dir FOLDER: writes disc.cue and disc.bin from a raw dump whose sectors have their 96
subchannel bytes behind them. The launcher calls it."""
import argparse
import os
import sys

SECTOR, SUBCHANNEL = 2352, 96
SYNC = b"\0" + b"\xff" * 10 + b"\0"
AT_ONCE = 1000  # sectors


def main():
    parser = argparse.ArgumentParser(description=__doc__)
    parser.add_argument("dump")
    parser.add_argument("--out-dir", required=True)
    options = parser.parse_args()
    size = os.path.getsize(options.dump)
    if size == 0 or size % (SECTOR + SUBCHANNEL):
        sys.exit(f"{options.dump}: no whole sectors of {SECTOR + SUBCHANNEL} bytes")
    image = os.path.join(options.out_dir, "disc.bin")
    with open(options.dump, "rb") as dump, open(image + ".part", "wb") as out:
        while sectors := dump.read(AT_ONCE * (SECTOR + SUBCHANNEL)):
            if out.tell() == 0 and not sectors.startswith(SYNC):
                os.remove(out.name)
                sys.exit(f"{options.dump}: it doesn't begin with a data sector")
            for at in range(0, len(sectors), SECTOR + SUBCHANNEL):
                out.write(sectors[at:at + SECTOR])
    os.replace(image + ".part", image)
    with open(os.path.join(options.out_dir, "disc.cue"), "w") as cue:
        cue.write('FILE "disc.bin" BINARY\n  TRACK 01 MODE2/2352\n    INDEX 01 00:00:00\n')


if __name__ == "__main__":
    main()

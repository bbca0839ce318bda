"""Packs a mod of the built-in title for the disc that was just built:

    pack.py MOD/manifest.toml TITLE OUT.psxmod

TITLE is the build's folder with title.bin, boot.elf and disc/. The result is a ZIP archive that the launcher installs.
"""
import hashlib
import struct
import sys
import zipfile
from pathlib import Path

sys.path.append(str(Path(__file__).parent.parent / "title/assets"))
from elf import symbol

RAW, HEAD, USER = 2352, 24, 2048  # sizes in bytes: a whole sector, what precedes its data, and its data


def place_on_disc(image, name):
    """Returns the sector where a file in the disc's root folder begins."""

    def sector(number):
        return image[number * RAW + HEAD : number * RAW + HEAD + USER]

    (root,) = struct.unpack_from("<I", sector(16), 158)
    folder = sector(root)
    at = 0
    while folder[at]:
        length = folder[at + 32]
        if folder[at + 33 : at + 33 + length].split(b";")[0] == name.encode():
            return struct.unpack_from("<I", folder, at + 2)[0]
        at += folder[at]
    sys.exit(f"{name} is not on the title's disc")


def recolor(pictures):
    """Swaps red and blue in all palettes of PICTURES.BIN. The file holds pictures for video memory, one after the
    other, each with x, y, width, height and pixels. Palettes are one line high."""
    changed = bytearray(pictures)
    at = 0
    while True:
        width, height = struct.unpack_from("<HH", pictures, at + 4)
        if not width:
            return bytes(changed)
        at += 8
        for pixel in range(at, at + width * 2 if height == 1 else at, 2):
            (color,) = struct.unpack_from("<H", pictures, pixel)
            struct.pack_into("<H", changed, pixel, color & 0x83E0 | color >> 10 & 31 | (color & 31) << 10)
        at += (width * height + 1 & ~1) * 2


def main(manifest, title, out):
    title = Path(title)
    image = (title / "title.bin").read_bytes()
    elf = (title / "boot.elf").read_bytes()
    stock = (title / "disc/PICTURES.BIN").read_bytes()
    pictures = recolor(stock)
    lights, at, _ = symbol(elf, "LIGHTS")
    # Number of colors for each time of day (Light in guest/title/light.h). The last one is the stars' color.
    colors = 25
    # Offset of the stars' color at night. The example in docs/mods.md changes the color of the evening's stars.
    stars = 4 * (2 * colors - 1)
    digest = lambda data: hashlib.sha256(data).hexdigest()
    words = {
        "disc": digest(image),
        "pictures_offset": place_on_disc(image, "PICTURES.BIN") * USER,
        "pictures_sha256": digest(pictures),
        "pictures_stock_sha256": digest(stock),
        "sky": hex(lights),
        "sky_stock": elf[at : at + 16].hex(),
        "stars": hex(lights + stars),
        "stars_stock": elf[at + stars : at + stars + 4].hex(),
    }
    text = Path(manifest).read_text()
    for word, value in words.items():
        text = text.replace(f"@{word}@", str(value))
    with zipfile.ZipFile(out, "w", zipfile.ZIP_DEFLATED) as archive:
        for name, data in (("manifest.toml", text), ("pictures.bin", pictures)):
            archive.writestr(zipfile.ZipInfo(name), data, zipfile.ZIP_DEFLATED)


main(*sys.argv[1:])

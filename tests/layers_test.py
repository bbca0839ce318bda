#!/usr/bin/env python3
"""Checks the layers in docs/design.md: a folder may include headers from its own layer and from the layers below it.
A *_local.h may only be included by files in the same folder. Tests aren't checked."""
import re
import sys
from pathlib import Path

ROOT = Path(__file__).resolve().parent.parent
LAYERS = [  # from the lowest layer to the highest
    "common platform runtime/include",
    "config mods runtime/disc",
    "launcher",
    "runtime/core runtime/memory runtime/interpreter runtime/hooks runtime/diagnostics",
    "runtime/gte runtime/gpu runtime/precision runtime/widescreen runtime/render",
    "runtime/devices runtime/board",
    "textures runtime/opengl runtime/vulkan runtime/present runtime/frame_generation runtime/window",
    "runtime/state runtime/overlay runtime/translation runtime/openxr runtime/render_pass runtime/reports",
    "runtime/audio runtime/media runtime/mods runtime/netplay runtime/resolution",
    "runtime/input",
    "runtime/menu",
    "runtime/frame",
    "runtime/host",
    "runtime/host/program runtime/debug_server runtime/codegen_host tools translator",
]
EXCEPTIONS = {  # headers that lower layers may include, with the folders that may do so and the reason
    "runtime/netplay/netplay.h": ("runtime", "whether a network session is running, and what it forbids"),
    "runtime/netplay/session.h": ("runtime", "the same"),
    "runtime/overlay/evidence.h": ("runtime", "one flag, tested where code runs"),
    "runtime/overlay/native_code.h": ("runtime/core", "libraries add to the dispatcher's tables"),
    "runtime/mods/texture_banks.h": ("", "asked for every textured triangle"),
    "runtime/mods/mod_runtime.h": ("runtime/gpu", "mods are called at the vertical blank"),
    "runtime/render_pass/render_pass.h": ("runtime/core", "a pass ends before guest code is left by a long jump"),
    "runtime/state/savestate.h": ("runtime/devices/cdrom", "each disc has its own slots"),
    "runtime/devices/memcard/memcard.h": ("launcher", "the only reader of memory cards"),
    "textures/textures.h": ("runtime/render", "the only interface of texture packs"),
    "runtime/opengl/gl_renderer.h": ("runtime/render", "the list of renderers"),
    "runtime/vulkan/vk_renderer.h": ("runtime/render", "the list of renderers"),
    "runtime/state/rewind.h": ("runtime/window", "drawn over the picture while it is shown"),
    "runtime/state/slot_menu.h": ("runtime/window", "the same"),
    "runtime/precision/precision.h": ("runtime", "one flag, tested whenever guest code copies a word"),
    "runtime/gte/enhancements.h": ("runtime/interpreter", "a comparison runs code twice, and only one run counts"),
    "runtime/devices/dma/dma.h": ("runtime/hooks", "results of guest functions aren't kept while DMA is running"),
    "runtime/devices/cdrom/cdrom.h": ("runtime/hooks", "waits are shortened while the game reads the disc"),
    "runtime/devices/mdec/mdec.h": ("runtime/widescreen", "movies keep their shape"),
    "runtime/board/vblank.h": ("runtime/gpu", "in netplay, a frame waits for the exchange with a memory card"),
}
# Code that may include a particular renderer. All other code uses its table (runtime/render/features.h).
RENDERERS = ("runtime/opengl/", "runtime/vulkan/", "runtime/frame_generation/", "runtime/present/gl_")
DRAWING = RENDERERS[:3] + ("runtime/present/", "runtime/render_pass/", "runtime/render/backend.cpp", "runtime/debug_server/")

LAYER_OF = {folder: layer for layer, folders in enumerate(LAYERS) for folder in folders.split()}


def module(file):
    """Returns the nearest folder above a file that belongs to a layer, or None for tests and guest software."""
    return next((str(folder) for folder in Path(file).parents if str(folder) in LAYER_OF), None)


faults, used = [], set()
for path in sorted(file for top in {folder.split("/")[0] for folder in LAYER_OF} for file in (ROOT / top).rglob("*.*")):
    if path.suffix not in (".c", ".cpp", ".h"):
        continue
    name = str(path.relative_to(ROOT))
    here = module(name)
    if not here:
        faults.append(f"{name} belongs to no layer")
    for included in re.findall(r'^#include "(.+)"', path.read_text(), re.MULTILINE):
        if included.endswith("_local.h") and Path(included).parent not in (Path("."), Path(name).parent):
            faults.append(f"{name} may not include the *_local.h of another folder: {included}")
        if included.startswith(RENDERERS) and not name.startswith(DRAWING):
            faults.append(f"{name} may not include the header of a particular renderer: {included}")
        there = module(included)
        if not here or not there or LAYER_OF[there] <= LAYER_OF[here]:
            continue
        used.add(included)
        if included not in EXCEPTIONS or not name.startswith(EXCEPTIONS[included][0]):
            faults.append(f"{here} may not include headers from {there}: {name} includes {included}")
faults += [f"no exception is needed any more for {header}" for header in EXCEPTIONS if header not in used]
sys.exit("\n".join(faults) if faults else 0)

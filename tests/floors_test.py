#!/usr/bin/env python3
"""Checks the layers of docs/design.md, called floors here: a folder may include headers from its own floor and those below.
A folder's *_local.h is for its own files; only tests may include it, too."""
import re
import sys
from pathlib import Path

ROOT = Path(__file__).resolve().parent.parent
FLOORS = [  # from the ground up
    "common platform runtime/include",
    "config mods runtime/disc",
    "launcher",
    "runtime/core runtime/memory runtime/interpreter runtime/hooks runtime/diagnostics",
    "runtime/gte runtime/gpu runtime/precision runtime/widescreen runtime/render",
    "runtime/devices runtime/board",
    "textures runtime/opengl runtime/vulkan runtime/present runtime/frame_generation",
    "runtime/state runtime/overlay runtime/translation runtime/openxr runtime/render_pass runtime/reports",
    "runtime/frame runtime/resolution runtime/host runtime/menu runtime/input runtime/audio runtime/netplay runtime/mods",
    "runtime/host/program runtime/debug_server runtime/codegen_host tools translator",
]
EXCEPTIONS = {  # headers that may be included from below: by whom, and why
    "runtime/netplay/netplay.h": ("runtime", "whether others play along, and what that forbids: everybody may ask"),
    "runtime/netplay/session.h": ("runtime", "the same"),
    "runtime/mods/netplay_profile.h": ("runtime/state", "the same"),
    "runtime/overlay/evidence.h": ("runtime", "one flag, tested where code runs"),
    "runtime/overlay/native_code.h": ("runtime/core", "the dispatcher's tables take in libraries"),
    "runtime/mods/texture_banks.h": ("", "asked for every textured triangle"),
    "runtime/mods/mod_runtime.h": ("runtime/gpu", "mods hear of the vertical blank"),
    "runtime/render_pass/render_pass.h": ("runtime/core", "a pass ends before guest code is left by a long jump"),
    "runtime/state/savestate.h": ("runtime/devices/cdrom", "each disc has its own slots"),
    "runtime/devices/memcard/memcard.h": ("launcher", "the one reader of cards"),
    "textures/textures.h": ("runtime/render", "the one door to texture packs"),
    "runtime/opengl/gl_renderer.h": ("runtime/render", "the list of renderers"),
    "runtime/vulkan/vk_renderer.h": ("runtime/render", "the list of renderers"),
    "runtime/menu/menu_host.h": ("runtime", "drawn over the picture while it is shown"),
    "runtime/menu/osd.h": ("runtime", "the same"),
    "runtime/menu/canvas.h": ("runtime/present", "the same"),
    "runtime/frame/frame.h": ("runtime/render_pass", "whether the latest frame was hurried through"),
    "runtime/frame/cadence.h": ("runtime", "whether the display waits"),
    "runtime/precision/precision.h": ("runtime", "one flag, tested where guest words move"),
    "runtime/gte/enhancements.h": ("runtime/interpreter", "a comparison runs code twice, and only one run counts"),
    "runtime/devices/dma/dma.h": ("runtime/hooks", "nothing can be remembered while words move"),
    "runtime/devices/cdrom/cdrom.h": ("runtime/hooks", "waiting is cut short while the disc loads"),
    "runtime/devices/mdec/mdec.h": ("runtime/widescreen", "movies keep their shape"),
    "runtime/board/vblank.h": ("runtime/gpu", "a session's frame waits for a card's exchange"),
}
# Code that may include a particular renderer. All other code uses its table (runtime/render/features.h).
RENDERERS = ("runtime/opengl/", "runtime/vulkan/", "runtime/frame_generation/", "runtime/present/gl_")
DRAWING = RENDERERS[:3] + ("runtime/present/", "runtime/render_pass/", "runtime/render/backend.cpp", "runtime/debug_server/")

FLOOR_OF = {folder: floor for floor, folders in enumerate(FLOORS) for folder in folders.split()}


def home(file):
    """The nearest folder above a file that is on a floor; None for tests and guest software."""
    return next((str(folder) for folder in Path(file).parents if str(folder) in FLOOR_OF), None)


faults, used = [], set()
for path in sorted(file for top in {folder.split("/")[0] for folder in FLOOR_OF} for file in (ROOT / top).rglob("*.*")):
    if path.suffix not in (".c", ".cpp", ".h"):
        continue
    name = str(path.relative_to(ROOT))
    here = home(name)
    for included in re.findall(r'^#include "(.+)"', path.read_text(), re.MULTILINE):
        if included.endswith("_local.h") and Path(included).parent not in (Path("."), Path(name).parent):
            faults.append(f"{name} may not know what another folder's files share: {included}")
        if included.startswith(RENDERERS) and not name.startswith(DRAWING):
            faults.append(f"{name} may not know a renderer by its name: {included}")
        there = home(included)
        if not here or not there or FLOOR_OF[there] <= FLOOR_OF[here]:
            continue
        used.add(included)
        if included not in EXCEPTIONS or not name.startswith(EXCEPTIONS[included][0]):
            faults.append(f"{here} may not know {there}: {name} includes {included}")
faults += [f"no exception is needed any more for {header}" for header in EXCEPTIONS if header not in used]
sys.exit("\n".join(faults) if faults else 0)

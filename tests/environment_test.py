#!/usr/bin/env python3
"""Checks that docs/environment.md lists exactly the variables that the program reads: it warns of any other as misspelled."""
import re
import sys
from pathlib import Path

ROOT = Path(__file__).resolve().parent.parent
FOLDERS = "common config guest launcher mods platform runtime textures tools translator".split()
NAME = "PSX(?:TOVEL)?_[A-Z0-9_]+"

read = {"PSX_TEST_DISPLAY"}  # read by tests
for path in (file for folder in FOLDERS for file in (ROOT / folder).rglob("*.*") if file.suffix in (".c", ".cpp", ".h")):
    read.update(re.findall(f'"({NAME})"', path.read_text()))
read.remove("PSX_BIOS_MODULE_PUBLISHED")  # only printed by the translator, for its caller
documented = set(re.findall(f"`({NAME})`", (ROOT / "docs/environment.md").read_text()))
sys.exit("\n".join([f"docs/environment.md lacks {name}" for name in sorted(read - documented)] +
                   [f"the program doesn't read {name}" for name in sorted(documented - read)]) or 0)

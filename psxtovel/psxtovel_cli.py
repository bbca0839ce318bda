#!/usr/bin/env python3
"""Makes the program from a player's own disc: translates the game's code, and builds with it.

    psxtovel_cli.py generate --disc IMAGE          writes generated/ and psxtovel/generated/
    psxtovel_cli.py rebuild [--force-pgo --disc IMAGE]
    psxtovel_cli.py ensure-toolchain               whether this machine can build

Run it from anywhere. With --json-progress each line of output is a JSON object with an "event": phase, log, error or result.
"""
import argparse
import json
import os
import shutil
import subprocess
import sys
import tomllib
from pathlib import Path

HERE = Path(__file__).resolve().parent
FILES = {"game": "16", "bios": "8"}  # that functions are spread over
WRONG_DISC = 3  # exit code


class Failure(Exception):
    def __init__(self, message, exit_code=1):
        super().__init__(message)
        self.exit_code = exit_code


def tell(event, message, **more):
    if ARGUMENTS.json_progress:
        print(json.dumps({"event": event, "message": message, **more}, separators=(",", ":"), ensure_ascii=False), flush=True)
    else:
        print(message, flush=True)


def phase(fraction, message):
    tell("phase", message, pct=fraction)


def run(*command, **options):
    """Its output is ours."""
    command = [str(word) for word in command]
    if subprocess.run(command, **options).returncode:
        raise Failure(f"{Path(command[0]).name} failed")


def jobs():
    return str(max(1, len(os.sched_getaffinity(0)) // 2))


def configure(build, *settings):
    generator = [] if (build / "CMakeCache.txt").exists() or not shutil.which("ninja") else ["-G", "Ninja"]
    run("cmake", "-S", ARGUMENTS.project_root, "-B", build, *generator, "-DCMAKE_BUILD_TYPE=Release", *settings,
        stdout=subprocess.DEVNULL)


def make(build, *targets):
    run("cmake", "--build", build, "--parallel", jobs(), "--target", *targets)


def read_config():
    with open(ARGUMENTS.config, "rb") as file:
        return tomllib.load(file)


def seeds():
    """The translator's option for the title's own list of functions, when there is one."""
    folder = ARGUMENTS.config.resolve().parent
    markers = (".gitignore", ".git", "CMakeLists.txt")  # as config/values.cpp finds the project
    project = next((up for up in [folder, *folder.parents][:8] if any((up / name).exists() for name in markers)), folder)
    file = project / read_config()["toveliler"]["seeds"]
    return ["--seeds", file] if file.exists() else []


def extract_program(build, disc, folder):
    """The program that the disc boots, if it is the one that this project is about."""
    result = subprocess.run([build / "bin/disc_program", disc, folder], capture_output=True, text=True)
    if result.returncode:
        raise Failure(result.stderr.strip(), WRONG_DISC)
    program = folder / result.stdout.strip()
    expected = read_config()["game"]["exe"]
    if program.name != Path(expected).name:
        raise Failure(f"the disc boots {program.name}, and this project is made for {expected}", WRONG_DISC)
    return program


def replace_folder(made, place):
    """Never a mixture of old and new sources."""
    place.parent.mkdir(parents=True, exist_ok=True)
    if place.exists():
        shutil.rmtree(place)
    made.rename(place)


def generate():
    root, build = ARGUMENTS.project_root, ARGUMENTS.build_dir
    own_bios = build / "guest/openbios.bin"
    phase(0.05, "Building the translator…")
    if not (build / "CMakeCache.txt").exists():
        configure(build)
    make(build, "translate", "disc_program", "guest_kernel")
    if ARGUMENTS.bios and Path(ARGUMENTS.bios).read_bytes() != own_bios.read_bytes():
        raise Failure("only the program's own BIOS can be translated; choose none")
    work = build / "generate"
    shutil.rmtree(work, ignore_errors=True)
    work.mkdir()
    phase(0.5, "Reading the disc…")
    program = extract_program(build, ARGUMENTS.disc, work)
    name = ARGUMENTS.gen_marker.removesuffix("_dispatch.c") if ARGUMENTS.gen_marker else program.name
    translate = build / "bin/translate"
    phase(0.6, "Translating the game…")
    run(translate, program, "--out", work / "game", "--name", name, "--files", FILES["game"], *seeds())
    phase(0.8, "Translating the BIOS…")
    run(translate, own_bios, "--out", work / "bios", "--name", "OpenBIOS", "--files", FILES["bios"])
    replace_folder(work / "game", root / "generated")
    replace_folder(work / "bios", root / "psxtovel/generated")
    tell("result", "Sources are ready.", generated=str(root / "generated"))


def rebuild():
    build, target = ARGUMENTS.build_dir, ARGUMENTS.target
    sources = f"-DGENERATED_SOURCES={ARGUMENTS.project_root / 'generated'}"
    if ARGUMENTS.force_pgo:
        profile = build / "profile"
        shutil.rmtree(profile, ignore_errors=True)
        configure(build, sources, f"-DPROFILE=generate={profile}")
        make(build, "run_exe")
        run(build / "bin/run_exe", "--disc", ARGUMENTS.disc, "--seconds", "60", stdout=subprocess.DEVNULL, timeout=3600)
        configure(build, sources, f"-DPROFILE=use={profile}")
    else:
        configure(build, sources)
    make(build, target)


def ensure_toolchain():
    missing = [tool for tool in ("cmake", "c++") if not shutil.which(tool)]
    if missing:
        raise Failure("not installed: " + ", ".join(missing))


def read_arguments():
    parser = argparse.ArgumentParser(description=__doc__, formatter_class=argparse.RawDescriptionHelpFormatter)
    parser.add_argument("command", choices=COMMANDS)
    parser.add_argument("--project-root", type=Path, default=HERE.parent)
    parser.add_argument("--config", type=Path, help="the title's game.toml")
    parser.add_argument("--build-dir", type=Path, help="build-release in the project's folder by default")
    parser.add_argument("--disc", type=Path)
    parser.add_argument("--bios")
    parser.add_argument("--gen-marker", help="the name that the game's tables get")
    parser.add_argument("--target", default="psxtovel")
    parser.add_argument("--force-pgo", action="store_true", help="let the compiler learn from a run of the game first")
    parser.add_argument("--no-pgo", dest="force_pgo", action="store_false")
    parser.add_argument("--json-progress", action="store_true")
    arguments = parser.parse_args()
    if not arguments.disc and (arguments.command == "generate" or arguments.force_pgo):
        parser.error("--disc is needed")
    arguments.config = arguments.config or arguments.project_root / "guest/title/game.toml"
    arguments.build_dir = arguments.build_dir or arguments.project_root / "build-release"
    return arguments


COMMANDS = {"generate": generate, "rebuild": rebuild, "ensure-toolchain": ensure_toolchain}
ARGUMENTS = read_arguments()
try:
    COMMANDS[ARGUMENTS.command]()
except (Failure, OSError, subprocess.SubprocessError) as failure:
    tell("error", str(failure))
    sys.exit(getattr(failure, "exit_code", 1))

#!/usr/bin/env python3
"""Builds the program for a player's own disc: translates the game's code, and compiles it in.

    psxtovel_cli.py generate --disc IMAGE          writes generated/ and psxtovel/generated/
    psxtovel_cli.py rebuild [--force-pgo --disc IMAGE]
    psxtovel_cli.py install                        installs the program in the player's folder, and prints its path
    psxtovel_cli.py ensure-toolchain               checks that this machine can build

Run it from anywhere. With --json-progress each line of output is a JSON object with an "event": phase, log, error or result.
"""
import argparse
import contextlib
import ctypes
import fcntl
import json
import os
import shutil
import signal
import subprocess
import sys
import tempfile
from pathlib import Path

HERE = Path(__file__).resolve().parent
# The length of the profiling run in seconds of the game, and the exit code of run_exe after that time.
TRAINING_SECONDS, TIME_IS_OVER = "60", 124
FILES = {"game": "16", "bios": "8"}  # how many C files the functions are spread over
# In order of preference, as in runtime/codegen_host/toolchain.cpp.
COMPILERS = (("cc", "c++"), ("gcc", "g++"), ("clang", "clang++"))
SOURCES = (".c", ".cpp", ".h", ".S", ".ld", ".py", "CMakeLists.txt")
NOT_SOURCES = ("generated", "toolchain")
OWN_TITLE = "guest/title/game.toml"
# Contains the path of a game.toml if the program plays another title. It is beside that program, and beside the title's
# translated code.
TITLE_FILE = "game.cfg"
WRONG_DISC = 3  # exit code if the disc isn't the one that game.toml describes


class Failure(Exception):
    def __init__(self, message, exit_code=1):
        super().__init__(message)
        self.exit_code = exit_code


def tell(event, message, **more):
    if ARGUMENTS.json_progress:
        print(json.dumps({"event": event, "message": message, **more}, separators=(",", ":"), ensure_ascii=False), flush=True)
    else:
        print(message, flush=True, file=sys.stderr if event == "error" else sys.stdout)


def phase(fraction, message):
    tell("phase", message, pct=fraction)


def run(*command, expected=0, **options):
    """Runs a command, whose output appears as part of this program's output."""
    command = [str(word) for word in command]
    if subprocess.run(command, **options).returncode != expected:
        raise Failure(f"{Path(command[0]).name} failed")


def jobs():
    return str(max(1, len(os.sched_getaffinity(0)) // 2))


def find_compilers():
    """Returns the C and C++ compilers. Those beside cmake belong to the same build tools, and are preferred to the system's."""
    cmake = shutil.which("cmake")
    for path in (str(Path(cmake).parent), None) if cmake else ():
        for names in COMPILERS:
            found = [shutil.which(name, path=path) for name in names]
            if all(found):
                return found
    return None


def fresh(build):
    return subprocess.run([HERE.parent / "tools/fresh", build], check=True, stdout=subprocess.PIPE, text=True).stdout.split()


def configure(build, *settings):
    found = find_compilers()
    if not found:
        raise Failure("cmake or a C++ compiler isn't installed")
    root = ARGUMENTS.project_root
    sources = root / "generated" if any(root.glob("generated/*_dispatch.c")) else ""
    # CMake only reads the compilers and the generator when it sets up a new build folder.
    tools = {"CC": found[0], "CXX": found[1]}
    if shutil.which("ninja"):
        tools["CMAKE_GENERATOR"] = "Ninja"
    run("cmake", "-S", root, "-B", build, *fresh(build), "-DCMAKE_BUILD_TYPE=Release", f"-DGENERATED_SOURCES={sources}", *settings,
        env={**os.environ, **tools}, stdout=subprocess.DEVNULL)


def make(build, *targets):
    run("cmake", "--build", build, "--parallel", jobs(), "--target", *targets)


def extract_program(build, disc, folder):
    """Extracts the program that the disc boots. Returns its path, and that of the title's list of functions if there is one.
    Fails if the disc isn't the one that the title's game.toml describes."""
    result = subprocess.run([build / "bin/disc_program", disc, folder, ARGUMENTS.config], capture_output=True, text=True)
    if result.returncode:
        raise Failure(result.stderr.strip(), WRONG_DISC)
    program, *seeds = result.stdout.splitlines()
    return folder / program, seeds


def replace_folder(made, place):
    """Replaces the whole folder, so that it never has a mixture of old and new sources."""
    place.parent.mkdir(parents=True, exist_ok=True)
    if place.exists():
        shutil.rmtree(place)
    made.rename(place)


def check_config():
    """Called before a long build, so that a missing game.toml is noticed at once."""
    if not ARGUMENTS.config.is_file():
        raise Failure(f"game config not found: {ARGUMENTS.config}")


def generate():
    check_config()
    root, build = ARGUMENTS.project_root, ARGUMENTS.build_dir
    own_bios = build / "guest/openbios.bin"
    phase(0.05, "Building the translator…")
    configure(build)
    make(build, "translate", "disc_program", "guest_kernel")
    if ARGUMENTS.bios:
        # This only checks that the image is readable. The program translates other images when they are used.
        ARGUMENTS.bios.read_bytes()
    work = build / "generate"
    shutil.rmtree(work, ignore_errors=True)
    work.mkdir()
    phase(0.5, "Reading the disc…")
    program, seeds = extract_program(build, ARGUMENTS.disc, work)
    name = ARGUMENTS.gen_marker.removesuffix("_dispatch.c") if ARGUMENTS.gen_marker else program.name
    translate = build / "bin/translate"
    phase(0.6, "Translating the game…")
    run(translate, program, "--out", work / "game", "--name", name, "--files", FILES["game"],
        *(word for file in seeds for word in ("--seeds", file)))
    if not is_own_title():
        (work / "game" / TITLE_FILE).write_text(f"{ARGUMENTS.config.resolve()}\n")
    phase(0.8, "Translating the BIOS…")
    run(translate, own_bios, "--out", work / "bios", "--name", "OpenBIOS", "--files", FILES["bios"])
    replace_folder(work / "game", root / "generated")
    replace_folder(work / "bios", root / "psxtovel/generated")
    tell("result", "Sources are ready.", generated=str(root / "generated"))


def is_own_title():
    return ARGUMENTS.config.resolve() == (ARGUMENTS.project_root / OWN_TITLE).resolve()


def rebuild():
    check_config()
    build, target = ARGUMENTS.build_dir, ARGUMENTS.target
    if ARGUMENTS.force_pgo:
        profile = build / "profile"
        shutil.rmtree(profile, ignore_errors=True)
        configure(build, f"-DPROFILE=generate={profile}")
        make(build, "run_exe")
        run(build / "bin/run_exe", "--disc", ARGUMENTS.disc, "--seconds", TRAINING_SECONDS, expected=TIME_IS_OVER,
            stdout=subprocess.DEVNULL, timeout=3600)
        configure(build, f"-DPROFILE=use={profile}")
    else:
        configure(build, "-DPROFILE=")
    make(build, target)
    (build / "bin" / target).touch()  # choose_build compares this date, so it has to change even if nothing was rebuilt
    title = build / "bin" / TITLE_FILE
    title.unlink(missing_ok=True)
    if not is_own_title():
        title.write_text(f"{ARGUMENTS.config.resolve()}\n")


def players_folder():
    """Returns the calling program's folder. Returns ./play's if there is no calling program, or if its folder isn't writable or
    is in a build folder."""
    asking = ARGUMENTS.old_program
    if asking and os.access(asking, os.W_OK) and not (asking.parent / "CMakeCache.txt").exists():
        return asking
    return Path(os.environ.get("XDG_DATA_HOME") or Path.home() / ".local/share") / "psxtovel"


def is_program(file):
    """Returns whether the file is a program. Checks the content, because on some disks every file is marked as executable."""
    with open(file, "rb") as start:
        return start.read(4) == b"\x7fELF" and not file.suffix


def copy_players_files(old, new):
    """Copies settings, memory cards, states and mods, but neither programs nor the code that was compiled for them."""
    for file in old.rglob("*"):
        place = new / file.relative_to(old)
        if file.is_symlink() and file.is_dir() and not place.exists():  # a link to another place, which rglob doesn't follow
            place.parent.mkdir(parents=True, exist_ok=True)
            place.symlink_to(file.resolve())
        is_cached = any(folder.name.endswith("cache") for folder in file.relative_to(old).parents)
        if file.is_file() and not is_program(file) and not is_cached and not place.exists():
            place.parent.mkdir(parents=True, exist_ok=True)
            # Copies to another name first, because a partial copy would never be replaced.
            shutil.copy2(file, f"{place}.part")
            os.replace(f"{place}.part", place)


def project_sources():
    for folder, folders, files in os.walk(ARGUMENTS.project_root):
        folders[:] = [name for name in folders if not name.startswith((".", "build")) and name not in NOT_SOURCES]
        # Hidden files belong to editors.
        yield from (Path(folder) / file for file in files if file.endswith(SOURCES) and not file.startswith("."))


def choose_build():
    """Returns the build for the player's disc or, if the sources have changed since, ./play's build. Doesn't compare the
    builds' dates: ./play updates its own whenever there is something to do, even after a rebuild."""
    programs = [build / "bin" / ARGUMENTS.target for build in (ARGUMENTS.build_dir, ARGUMENTS.project_root / "build")]
    built = [program for program in programs if program.exists()]
    if not built:
        raise Failure("the program hasn't been built yet")
    if len(built) == 2 and any(source.stat().st_mtime > built[0].stat().st_mtime for source in project_sources()):
        print("The sources have changed since the program was built from your disc: generate and rebuild it again",
              file=sys.stderr)
        del built[0]
    return built[0].parent.parent


def install():
    """Installs the program in the player's folder. Writes all files elsewhere first, because the old program may be running, and
    has to stay intact if this fails."""
    target = ARGUMENTS.target
    build = choose_build()
    folder = players_folder()
    folder.mkdir(parents=True, exist_ok=True)
    with contextlib.suppress(OSError):  # not every network disk supports locks
        # The lock is held until this process ends, in case ./play was started twice.
        fcntl.flock(os.open(folder, os.O_RDONLY), fcntl.LOCK_EX)
    if not (folder / target).exists():
        copy_players_files(ARGUMENTS.old_program or ARGUMENTS.project_root / "build/bin", folder)
    for left in folder.glob(".new*"):  # left by an installation that was killed
        shutil.rmtree(left)
    with tempfile.TemporaryDirectory(prefix=".new", dir=folder) as new_folder:
        new = Path(new_folder)
        if fresh(build):
            configure(build)  # if the folder was moved, cmake would look for the files in its old place
        run("cmake", "--install", build, "--prefix", new, stdout=subprocess.DEVNULL)
        title = build / "bin" / TITLE_FILE
        if title.exists():
            shutil.copy2(title, new)
        files = [file for file in new.rglob("*") if not file.is_dir()]
        # Replaces the program and its title file last.
        for file in sorted(files, key=lambda file: file.name in (target, TITLE_FILE)):
            place = folder / file.relative_to(new)
            place.parent.mkdir(parents=True, exist_ok=True)
            shutil.move(file, place)  # works even if the player keeps mods on another disk
        for mod in (folder / "mods/bundled").glob("*/"):
            if not (new / mod.relative_to(folder)).exists():  # the new version no longer has this mod
                shutil.rmtree(mod)
        if not title.exists():
            (folder / TITLE_FILE).unlink(missing_ok=True)
    print(folder / target)


def ensure_toolchain():
    if not find_compilers():
        raise Failure("cmake or a C++ compiler isn't installed")


def end_all_with_starter():
    """Ends the compilers, too, if the launcher is killed during a build. By itself, the kernel would only end this program."""
    get_signal, set_signal, number = 2, 1, ctypes.c_int()  # PR_GET_PDEATHSIG, PR_SET_PDEATHSIG
    prctl = ctypes.CDLL(None).prctl
    if prctl(get_signal, ctypes.byref(number)) or not number.value or os.getpgrp() != os.getpid():
        return  # this program was started by hand

    def end_group(*_):
        signal.signal(signal.SIGTERM, signal.SIG_DFL)
        os.killpg(0, signal.SIGTERM)

    signal.signal(signal.SIGTERM, end_group)
    prctl(set_signal, signal.SIGTERM)


def read_arguments():
    parser = argparse.ArgumentParser(description=__doc__, formatter_class=argparse.RawDescriptionHelpFormatter)
    parser.add_argument("command", choices=COMMANDS)
    parser.add_argument("--project-root", type=Path, default=HERE.parent)
    parser.add_argument("--config", type=Path, help="the title's game.toml")
    parser.add_argument("--build-dir", type=Path, help="default: build-release in the project's folder")
    parser.add_argument("--disc", type=Path)
    parser.add_argument("--bios", type=Path, help="the BIOS image that the program will use")
    parser.add_argument("--gen-marker", help="file name of the generated dispatch table: NAME_dispatch.c")
    parser.add_argument("--target", default="psxtovel")
    parser.add_argument("--old-program", type=Path, metavar="FOLDER",
                        help="the running program's folder, where the new one is installed; default: ./play's folder")
    parser.add_argument("--force-pgo", action="store_true", help="profile a run of the game first, and optimize for it")
    parser.add_argument("--no-pgo", dest="force_pgo", action="store_false")
    parser.add_argument("--json-progress", action="store_true")
    arguments = parser.parse_args()
    if not arguments.disc and (arguments.command == "generate" or arguments.force_pgo):
        parser.error("--disc is required")
    translated = arguments.project_root / "generated" / TITLE_FILE
    if not arguments.config and arguments.command == "rebuild" and translated.exists():
        arguments.config = Path(translated.read_text().rstrip("\n"))
    arguments.config = arguments.config or arguments.project_root / OWN_TITLE
    arguments.build_dir = arguments.build_dir or arguments.project_root / "build-release"
    return arguments


COMMANDS = {"generate": generate, "rebuild": rebuild, "install": install, "ensure-toolchain": ensure_toolchain}
ARGUMENTS = read_arguments()
end_all_with_starter()
try:
    COMMANDS[ARGUMENTS.command]()
except (Failure, OSError, ValueError, subprocess.SubprocessError) as failure:
    tell("error", str(failure))
    sys.exit(getattr(failure, "exit_code", 1))

#!/usr/bin/env python3
"""Inspects and controls a running guest: debug_client.py [--port N] COMMAND [FIELD=VALUE ...]

    debug_client.py get_registers
    debug_client.py read_ram addr=0x80010000 len=64
    debug_client.py host_pause on=1                            on=0 continues, on=0 frames=1 runs a single frame
    debug_client.py vram picture.png
    debug_client.py wtrace_range lo=0x80010844 hi=0x80010848   who writes there? See wtrace_dump
    debug_client.py record_frame frame=300                     who reads and writes what there? See record_frame_dump
    debug_client.py insn_freeze addr=0x800105E0 nth=3          how does the guest get there? See dirty_insn_log
    debug_client.py --list [WORD]                              all commands with their fields, or those with that word

Start the guest with `run_exe --debug-port N`, or the whole program with `psxtovel_debug --debug-port N`. With
PSX_DEBUG_PAUSED=1, it waits at the start for `host_pause on=0`.
Answers are printed as JSON. In them, "func" is the running translated function or, while the guest is interpreted, the
address where the interpreter took over. Most recorders start with the first query about them, whose answer is empty:
let the guest run, and ask again.
To use this as a module: Client(port).
"""
import json
import pathlib
import re
import signal
import socket
import struct
import sys
import time
import zlib

DEFAULT_PORT = 4370


class Refused(Exception):
    """The server refused a command. The message is the server's."""


class Client:
    def __init__(self, port=DEFAULT_PORT, timeout=40):
        self.port, self.timeout = port, timeout

    def send(self, line):
        """Opens a connection, sends a line of bytes, and returns the whole answer."""
        with socket.create_connection(("127.0.0.1", self.port), self.timeout) as connection:
            connection.sendall(line)
            answer = b""
            while piece := connection.recv(1 << 20):
                answer += piece
        return answer

    def ask(self, command, **fields):
        line = self.send(json.dumps({"id": 1, "cmd": command, **fields}).encode() + b"\n")
        if not line:
            raise Refused(f"{command} has no answer")
        answer = json.loads(line)
        if "error" in answer or "err" in answer:
            raise Refused("; ".join(answer[key] for key in ("error", "err", "warning") if key in answer))
        return answer

    # --- Memory ---
    def read(self, address, length):
        return bytes.fromhex(self.ask("read_ram", addr=hex(address), len=length)["hex"])

    def read_word(self, address):
        return struct.unpack("<I", self.read(address, 4))[0]

    def write(self, address, data):
        for offset, byte in enumerate(data):
            self.ask("write_ram", addr=hex(address + offset), val=hex(byte))

    # --- Time ---
    def pause(self):
        self.ask("host_pause", on=1)

    def resume(self):
        self.ask("host_pause", on=0)

    def step(self, frames=1):
        """Lets a paused guest run for some frames, and waits until it is paused again."""
        self.ask("host_pause", on=0, frames=frames)
        while not self.ask("host_pause")["depth"]:
            time.sleep(0.001)

    # --- Video memory ---
    def vram(self, x=0, y=0, width=1024, height=512):
        """Returns rows of 16-bit pixels."""
        rows = []
        for top in range(y, y + height, 128):
            lines = min(128, y + height - top)
            band = [b""] * lines
            for left in range(x, x + width, 128):
                columns = min(128, x + width - left)
                digits = self.ask("vram_peek", x=left, y=top, w=columns, h=lines)["hex"]
                pixels = bytes.fromhex(digits)
                for line in range(lines):
                    band[line] += pixels[2 * columns * line : 2 * columns * (line + 1)]
            rows += [struct.unpack(f">{width}H", line) for line in band]
        return rows

    def save_vram(self, path):
        rows = self.vram()
        lines = (b"\0" + bytes((p >> shift & 31) << 3 for p in row for shift in (0, 5, 10)) for row in rows)
        header = struct.pack(">IIBBBBB", len(rows[0]), len(rows), 8, 2, 0, 0, 0)
        with open(path, "wb") as file:
            file.write(b"\x89PNG\r\n\x1a\n")
            for name, data in ((b"IHDR", header), (b"IDAT", zlib.compress(b"".join(lines))), (b"IEND", b"")):
                file.write(struct.pack(">I", len(data)) + name + data + struct.pack(">I", zlib.crc32(name + data)))


def read_value(text):
    """Converts numbers, true and false. Everything else stays text. So do eight digits, because they are an address."""
    if len(text) == 8 and text.isdecimal():
        return text
    try:
        return json.loads(text)
    except ValueError:
        return text


def fields_of(function, functions, source):
    """Returns the fields that a function of the server reads from the request, itself or through others in its file."""
    body = functions.pop(function, "")
    found = re.findall(r'\b(?:request|r)\.\w+\("(\w+)"|strstr\(request\.line, "\\"(\w+)', body)
    found = [name or other for name, other in found]
    for names in re.findall(r"request\.\w+\((\w+)\[", body):  # the field's name is in a list
        found += re.findall(r'"(\w+)"', re.search(rf"\b{names}\[\w*\] = \{{([^}}]*)", source)[1])
    if re.search(r"request\.\w+\(\w+\.\w+", body):  # the field's name is in a row of a table
        found += re.findall(r'\{"(\w+)", ', body)
    for keys in re.findall(r'request(?:, reply)?((?:, "\w+")+)', body):
        found += re.findall(r"\w+", keys)
    found += ["count", "newest"] * ("ring_list(" in body) + ["frame_lo", "frame_hi"] * ("frames_wanted(" in body)
    for called in re.findall(r"(\w+)(?:<\w+>)?\((?:[^()]*, )?request\b", body):
        found += fields_of(called, functions, source)
    return found


def families(word):
    """Finds the commands with that word in the server's sources, where each file ends with a table of names and functions.
    Yields for each file what it is about, and its commands with their fields."""
    paths = (pathlib.Path(__file__).parent.parent / "runtime/debug_server").glob("*_commands.cpp")
    # The commands that do nothing come last.
    for path in sorted(paths, key=lambda path: (path.name == "absent_commands.cpp", path)):
        source = path.read_text()
        signature = r"^(?:template <[^\n]*> |(?!template))(?:[\w:*&]+ )+(\w+)"
        functions = dict(re.findall(signature + r"(\((?:[^\n]*\}\n|.*?^\}))", source, re.M | re.S))
        table = source[re.search(r"(?:ABSENT|s_commands)\[\]", source).start():]
        rows = {}
        for name, makers in re.findall(r'\{"(\w+)",\s*([^}]*)', table):  # a function, and those that it takes in <>
            if word in name or word in path.name:
                left = dict(functions)
                fields = sum((fields_of(maker, left, source) for maker in re.findall(r"\w+", makers)), [])
                rows[name] = list(dict.fromkeys(fields))
        if rows:
            yield " ".join(re.match(r"(?://.*\n)+", source)[0].replace("//", "").split()), rows


def list_commands(word):
    for about, rows in families(word):
        print(about)
        for name, fields in rows.items():
            print(f"  {name:34}{' '.join(fields)}".rstrip())


def tell_unknown(command, names):
    """Warns of unknown fields, because the server ignores them."""
    for _, rows in families(command):
        for name in names:
            if command in rows and name not in rows[command]:
                known = " ".join(rows[command]) or "none"
                print(f"debug_client: {command} has no field {name}; its fields: {known}", file=sys.stderr)


def main(arguments):
    client = Client()
    if arguments[:1] == ["--port"] and arguments[1:] and arguments[1].isdecimal():
        client.port, arguments = int(arguments[1]), arguments[2:]
    if arguments[:1] == ["--list"]:
        list_commands(arguments[1] if len(arguments) > 1 else "")
        return 0
    if not arguments or arguments[0].startswith("-"):
        print(__doc__.strip())
        return 0 if arguments in (["-h"], ["--help"]) else 2
    command, fields = arguments[0], arguments[1:]
    try:
        if command == "vram":
            client.save_vram(fields[0] if fields else "vram.png")
            return 0
        values = {name: read_value(value) for name, _, value in (field.partition("=") for field in fields)}
        tell_unknown(command, values)
        answer = client.ask(command, **values)
        print(json.dumps(answer))
        return 0 if answer["ok"] else 1
    except ConnectionRefusedError:
        print(f"debug_client: nothing is listening on port {client.port}; psxtovel_debug listens only after PLAY",
              file=sys.stderr)
        return 1
    except (Refused, OSError) as error:
        print(f"debug_client: {error}", file=sys.stderr)
        return 1


if __name__ == "__main__":
    signal.signal(signal.SIGPIPE, signal.SIG_DFL)  # the reader of a pipe may stop early
    sys.exit(main(sys.argv[1:]))

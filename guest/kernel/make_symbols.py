#!/usr/bin/env python3
"""Writes the kernel addresses that the host needs as a C header.

    make_symbols.py NM openbios.elf openbios_symbols.h
"""
import subprocess
import sys

SYMBOLS = {
    'program_ended': "where every program ends, its exit code in v0; also a program's first return address",
    'boot_file_step': 'reached once, when everything is ready for a program',
    'system_error': 'the kernel gives up, with a letter and a number in a0 and a1',
    'exception_handler': 'the vector at 0x80 jumps there',
    'return_from_exception': 'ends with the RFE',
    'call_a': 'the vectors at 0xA0, 0xB0 and 0xC0 jump to these',
    'call_b': None,
    'call_c': None,
    'kernel_start': 'the resident kernel is copied here from kernel_image',
    'kernel_end': None,
    'kernel_image': None,
    'shell_start': 'the shell, likewise',
    'shell_end': None,
    'shell_image': None,
    'pad_clear_vblank': 'software overwrites code in the 0x1990 bytes from here',
}


def main():
    nm, elf, header = sys.argv[1:]
    table = {}
    for line in subprocess.check_output([nm, elf], text=True).splitlines():
        value, _, name = line.split(maxsplit=2)
        table[name] = int(value, 16) & 0xFFFFFFFF  # the tools print addresses with their sign
    with open(header, 'w') as out:
        out.write('/* Addresses in the kernel image, taken from its link. */\n'
                  '#ifndef OPENBIOS_SYMBOLS_H\n#define OPENBIOS_SYMBOLS_H\n\n')
        for name, comment in SYMBOLS.items():
            out.write(f'#define OPENBIOS_{name} 0x{table[name]:08X}u' + (f' /* {comment} */' if comment else '') + '\n')
        out.write('\n#endif\n')


main()

/* A PS-X EXE: one sector of header, then the program's memory image, whole sectors long. */
OUTPUT_FORMAT("elf32-tradlittlemips")
ENTRY(_start)

program_start = 0x80010000;
program_stack = 0x801FFF00;

SECTIONS
{
    .header program_start - 0x800 : {
        QUAD(0x45584520582D5350) /* "PS-X EXE" */
        QUAD(0)
        LONG(_start)
        LONG(_gp)
        LONG(program_start)
        LONG(program_end - program_start)
        LONG(0)
        LONG(0)
        LONG(bss_start)
        LONG(bss_end - bss_start)
        LONG(program_stack)
        LONG(0)
        . = 0x800;
    }

    .program program_start : {
        *(.text.start)
        *(.text .text.*)
        *(.rodata .rodata.*)
        *(.data .data.*)
        _gp = . + 0x7FF0;
        *(.sdata .sdata.* .lit4 .lit8)
        . = ALIGN(0x800);
        program_end = .;
    }

    .bss (NOLOAD) : {
        bss_start = .;
        *(.sbss .sbss.* .scommon .bss .bss.* COMMON)
        . = ALIGN(4);
        bss_end = .;
    }

    /DISCARD/ : { *(.comment .pdr .mdebug.* .reginfo .MIPS.abiflags .gnu.attributes .note.* .eh_frame) }
}

/* The boot program: a PS-X EXE from 0x80010000 to 0x80038FFF. After it comes the memory for one overlay at a time,
 * then everything that starts out as zero. */
OUTPUT_FORMAT("elf32-tradlittlemips")
ENTRY(_start)

program_start = 0x80010000;
program_limit = 0x80039000;
program_stack = 0x801FFF00;

SECTIONS
{
    .header program_start - 0x800 : {
        QUAD(0x45584520582D5350) /* "PS-X EXE" */
        QUAD(0)
        LONG(_start)
        LONG(_gp)
        LONG(program_start)
        LONG(program_limit - program_start)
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
        . = 0x28E00; /* the example in docs/mods.md counts on it */
        *(.lights)
        . = program_limit - program_start;
    }

    .bss 0x80068000 (NOLOAD) : {
        bss_start = .;
        *(.sbss .sbss.* .scommon .bss .bss.* COMMON)
        . = ALIGN(4);
        bss_end = .;
    }
    ASSERT(bss_end <= 0x801F8000, "too little is left for the stack")

    /DISCARD/ : { *(.comment .pdr .mdebug.* .reginfo .MIPS.abiflags .gnu.attributes .note.* .eh_frame) }
}

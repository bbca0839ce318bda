/* An overlay: data first, code from 0x8003A000, then what starts out as zero. */
OUTPUT_FORMAT("elf32-tradlittlemips")

SECTIONS
{
    .data 0xFFFFFFFF80039000 : {
        KEEP(*(.overlay))
        *(.rodata .rodata.*)
        *(.data .data.* .sdata .sdata.*)
    }
    ASSERT(SIZEOF(.data) <= 0x1000, "too much data in front of an overlay's code")

    .text 0xFFFFFFFF8003A000 : {
        *(.text .text.*)
        *(.tables) /* data that has no room in front */
        . = ALIGN(4);
    }

    .bss (NOLOAD) : {
        overlay_bss_start = .;
        *(.sbss .sbss.* .scommon .bss .bss.* COMMON)
        . = ALIGN(4);
        overlay_bss_end = .;
    }
    ASSERT(overlay_bss_end <= 0xFFFFFFFF80068000, "an overlay is too large")

    /DISCARD/ : { *(.comment .pdr .mdebug.* .reginfo .MIPS.abiflags .gnu.attributes .note.* .eh_frame) }
}

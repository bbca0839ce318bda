/* The 512 KiB ROM. Two parts of it are copied to RAM by the reset code and run there: the shell and the resident
 * kernel. Their places in ROM and RAM are known to the host. */
OUTPUT_FORMAT("elf32-tradlittlemips")
ENTRY(reset)

tables = 0x100;
vector_copy = 0;
ram_facts = 0x60;
vector_exception = 0x80;
vector_calls = 0xA0;
boot_argument = 0x180;
table_a = 0x200;

kernel_start = 0x500;
kernel_end = 0x4BA0;
kernel_image = 0xBFC1E4D4;
shell_start = 0x80030000;
shell_image = 0xBFC0A500;

SECTIONS
{
    .rom 0xBFC00000 : AT(0x00000) {
        *reset.o(.text .text.*)
    }
    ASSERT(. <= 0xBFC0A500, "reset code runs into the shell")

    .shell 0x80030000 : AT(0x0A500) {
        *shell*.o(.text.first)
        *shell*.o(.text .text.* .rodata .rodata.*)
        . = ALIGN(32);
        shell_end = .;
    }
    ASSERT(shell_end <= 0x80043D44, "the shell runs into the kernel image")

    /* Software finds the handler H through table C and pad code P through table B, and patches both at fixed
     * distances: H needs its opening sequence, P needs 0x1990 bytes with nothing else in them. */
    .kernel 0x500 : AT(0x1E4D4) {
        *(.text.calls)
        . = 0x674 - 0x500;
        *(.tables)
        *(.rodata.vectors)
        *(.text.exception)
        . = 0xC80 - 0x500;
        *(.text.handler)
        *kernel_resident/*.o(.text .text.* .rodata .rodata.*)
        resident_end = .;
        . = 0x3210 - 0x500;
        *(.pad_patches)
        . = 0x4BA0 - 0x500;
    }

    ASSERT(table_b == table_c + 0x200 && tables_end == table_b + 0x200, "a row is missing in table B or C")
    ASSERT(table_a_image_end == table_a_image + 0x300, "a row is missing in table A")

    .variables 0x4BA0 (NOLOAD) : {
        variables_start = .;
        *kernel_resident/*.o(.bss .bss.* COMMON)
        *kernel_rom/*.o(.bss .bss.* COMMON)
        . = ALIGN(16);
        . += 0x1000 - 24; /* callees may use the words above their frame */
        exception_stack_top = .;
        . += 24;
        . = ALIGN(32);
        variables_end = .;
    }
    ASSERT(variables_end <= 0xDF80, "kernel variables run into memory that software uses")

    .high 0xBFC23000 : AT(0x23000) {
        *kernel_rom/*.o(.text .text.* .rodata .rodata.*)
        *(.table_a)
        high_end = .;
    }
    ASSERT(high_end <= 0xBFC66000, "kernel code runs into the fonts")

    .fonts 0xBFC66000 : AT(0x66000) {
        *(.fonts)
        . = 0x7FFFF - 0x66000;
        BYTE(0)
    }

    /* Initialized variables would have to lie between resident code; nothing may need them. */
    .data : { *(.data .data.* .sdata .sdata.*) }
    ASSERT(SIZEOF(.data) == 0, "kernel code has initialised variables")

    /DISCARD/ : { *(.comment .pdr .mdebug.* .reginfo .MIPS.abiflags .gnu.attributes .note.*) }
}

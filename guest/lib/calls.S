/* One stub for each kernel call in kernel.h. The kernel finds the arguments where the caller left them. */
    .set noreorder

    .macro call table name number
    .globl \name
    .type \name, @function
\name:
    li    $10, 0x\table\()0
    jr    $10
    li    $9, 0x\number
    .size \name, . - \name
    .endm

    .text
    call A todigit 0A
    call A strtoul 0C
    call A strtol 0D
    call A abs 0E
    call A atoi 10
    call A setjmp 13
    call A longjmp 14
    call A strcat 15
    call A strncat 16
    call A strcmp 17
    call A strncmp 18
    call A strcpy 19
    call A strncpy 1A
    call A strlen 1B
    call A strchr 1E
    call A strrchr 1F
    call A strpbrk 20
    call A strspn 21
    call A strcspn 22
    call A strtok 23
    call A strstr 24
    call A toupper 25
    call A tolower 26
    call A memcpy 2A
    call A memset 2B
    call A memmove 2C
    call A memcmp 2D
    call A memchr 2E
    call A rand 2F
    call A srand 30
    call A qsort 31
    call A malloc 33
    call A free 34
    call A lsearch 35
    call A bsearch 36
    call A calloc 37
    call A realloc 38
    call A InitHeap 39
    call A printf 3F
    call A LoadTest 41
    call A Load 42
    call A Exec 43
    call A FlushCache 44
    call A LoadExec 51
    call A _bu_init 70
    call A CdAsyncSeekL 78
    call A CdAsyncGetStatus 7C
    call A CdAsyncReadSector 7E
    call A CdAsyncSetMode 81
    call A SetConf 9C
    call A GetConf 9D
    call A CdGetLbn A4
    call A CdReadSector A5
    call A CdGetStatus A6
    call A _card_info AB
    call A _card_load AC
    call A _card_write_test AF
    call A GetSystemInfo B4

    call B init_timer 02
    call B get_timer 03
    call B enable_timer_irq 04
    call B disable_timer_irq 05
    call B restart_timer 06
    call B DeliverEvent 07
    call B OpenEvent 08
    call B CloseEvent 09
    call B WaitEvent 0A
    call B TestEvent 0B
    call B EnableEvent 0C
    call B DisableEvent 0D
    call B OpenTh 0E
    call B CloseTh 0F
    call B ChangeTh 10
    call B InitPAD 12
    call B StartPAD 13
    call B StopPAD 14
    call B PAD_init 15
    call B PAD_dr 16
    call B ReturnFromException 17
    call B ResetEntryInt 18
    call B HookEntryInt 19
    call B UnDeliverEvent 20
    call B open 32
    call B lseek 33
    call B read 34
    call B write 35
    call B close 36
    call B exit 38
    call B getchar 3C
    call B putchar 3D
    call B puts 3F
    call B cd 40
    call B format 41
    call B firstfile 42
    call B nextfile 43
    call B rename 44
    call B erase 45
    call B undelete 46
    call B AddDrv 47
    call B DelDrv 48
    call B InitCARD 4A
    call B StartCARD 4B
    call B StopCARD 4C
    call B _card_write 4E
    call B _card_read 4F
    call B _new_card 50
    call B KanjiGlyph 51
    call B errno 54
    call B error 55
    call B GetC0Table 56
    call B GetB0Table 57
    call B ChangeClearPAD 5B
    call B _card_status 5C
    call B _card_wait 5D

    call C SysEnqIntRP 02
    call C SysDeqIntRP 03
    call C ChangeClearRCnt 0A

    .macro system name number
    .globl \name
    .type \name, @function
\name:
    li    $4, \number
    syscall
    jr    $31
    nop
    .size \name, . - \name
    .endm

    system EnterCriticalSection 1
    system ExitCriticalSection 2

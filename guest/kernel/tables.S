/* The functions behind the three call vectors, by number. Entries of 0 are unused numbers. */

    .macro functions names:vararg
    .irp name, \names
    .word \name
    .endr
    .endm

    .macro nothing count
    .rept \count
    .word return_zero
    .endr
    .endm

    .macro stops count
    .rept \count
    .word hang
    .endr
    .endm

/* Table B follows table C, so that C80 and up repeat it. */
    .section .tables, "a"
    .globl table_c, table_b
table_c:
    functions install_timer_handlers, install_syscall_handler, chain_add, chain_remove          /* 00 */
    functions find_free_event, find_free_thread, exception_handler, write_exception_vector      /* 04 */
    functions clear_kernel_heap, clear_kernel_variables, clear_on_timer, hang                   /* 08 */
    functions install_default_handler, clear_on_default                                         /* 0C */
    nothing 4                                                                                   /* 0E */
    functions install_devices, reopen_console                                                   /* 12 */
    nothing 1                                                                                   /* 14 */
    functions console_input, console_scan, console_buffer_get, console_buffer_put, io_abort     /* 15 */
    functions card_find_mode_set, choose_console, write_table_a, card_find_mode_get             /* 1A */
    .fill 0x80 - 0x1E, 4, 0

table_b:
    functions kernel_allocate, kernel_free, timer_start, timer_count                            /* 00 */
    functions timer_interrupt_on, timer_interrupt_off, timer_restart                            /* 04 */
    functions deliver_event, open_event, close_event, wait_event                                /* 07 */
    functions test_event, enable_event, disable_event                                           /* 0B */
    functions open_thread, close_thread, change_thread, 0                                       /* 0E */
    functions pad_init, pad_start, pad_stop, pad_init_direct, pad_read_direct                   /* 12 */
    functions return_from_exception, reset_exit, hook_exit                                      /* 17 */
    stops 6                                                                                     /* 1A */
    functions undeliver_event                                                                   /* 20 */
    stops 3                                                                                     /* 21 */
    .fill 6, 4, 0                                                                               /* 24 */
    stops 2                                                                                     /* 2A */
    .fill 6, 4, 0                                                                               /* 2C */
    functions file_open, file_seek, file_read, file_write, file_close, file_control             /* 32 */
    functions end_program, file_is_console, file_get_character, file_put_character              /* 38 */
    functions console_read_character, console_character, console_read_line, console_put_text    /* 3C */
    functions directory_change, device_format, file_first, file_next                            /* 40 */
    functions file_rename, file_erase, file_undelete                                            /* 44 */
    functions device_add, device_delete, devices_list                                           /* 47 */
    functions card_init, card_start, card_stop, card_info_start                                 /* 4A */
    functions card_write, card_read, card_accept_new                                            /* 4E */
    functions glyph_address, hang, glyph_offset                                                 /* 51 */
    functions last_error_get, file_error, get_table_c, get_table_b                              /* 54 */
    functions card_last_port, device_test, hang, pad_clear_vblank                               /* 58 */
    functions card_status, card_wait                                                            /* 5C */
    .fill 0x80 - 0x5E, 4, 0
    .globl tables_end
tables_end:

/* Table A is written to 0x200 at start-up. */
    .section .table_a, "a"
    .globl table_a_image
table_a_image:
    functions file_open, file_seek, file_read, file_write, file_close, file_control             /* 00 */
    functions end_program, file_is_console, file_get_character, file_put_character              /* 06 */
    functions to_digit, return_zero, text_to_unsigned, text_to_signed                           /* 0A */
    functions absolute, absolute, text_to_int, text_to_int, text_to_number                      /* 0E */
    functions set_jump, jump_to_buffer                                                          /* 13 */
    functions text_append, text_append_within, text_compare, text_compare_within                /* 15 */
    functions text_copy, text_copy_within, text_length                                          /* 19 */
    functions text_find, text_find_last, text_find, text_find_last                              /* 1C */
    functions text_find_any, text_span, text_span_until, text_token, text_find_text             /* 20 */
    functions to_upper, to_lower                                                                /* 25 */
    functions copy_bytes_from, clear_bytes, compare_bytes                                       /* 27 */
    functions copy_bytes, fill_bytes, move_bytes, compare_bytes, find_byte                      /* 2A */
    functions random_next, random_seed, sort, return_zero                                       /* 2F */
    functions heap_allocate, heap_free, search_linear, search_sorted                            /* 33 */
    functions heap_allocate_clear, heap_resize, heap_init, end_program                          /* 37 */
    functions console_read_character, console_put, console_read_line, console_put_text, print   /* 3B */
    functions unresolved_exception                                                              /* 40 */
    functions load_header, load_program, run_program, flush_cache, write_call_vectors           /* 41 */
    functions gpu_upload, gpu_upload_by_dma, gpu_control, gpu_draw_word, gpu_draw_words         /* 46 */
    functions gpu_send_list, gpu_abort_dma, gpu_status, gpu_sync                                /* 4B */
    stops 2                                                                                     /* 4F */
    functions load_and_run                                                                      /* 51 */
    stops 2                                                                                     /* 52 */
    functions disc_start, card_files_start, disc_remove_handlers                                /* 54 */
    nothing 4                                                                                   /* 57 */
    functions return_zero, console_open, console_in_out, console_ioctl                          /* 5B */
    functions disc_file_open, disc_file_read, return_zero                                       /* 5F */
    functions disc_file_first, disc_file_next, disc_change_directory                            /* 62 */
    functions card_file_open, card_file_read, card_file_write, card_file_close                  /* 65 */
    functions card_file_first, card_file_next, card_file_erase, card_file_undelete              /* 69 */
    functions card_format, card_file_rename, card_error_clear                                   /* 6D */
    functions card_files_start, disc_start, disc_remove_handlers                                /* 70 */
    nothing 5                                                                                   /* 73 */
    functions disc_seek_start                                                                   /* 78 */
    nothing 3                                                                                   /* 79 */
    functions disc_status_start                                                                 /* 7C */
    nothing 1                                                                                   /* 7D */
    functions disc_read_start                                                                   /* 7E */
    nothing 2                                                                                   /* 7F */
    functions disc_mode_start                                                                   /* 81 */
    nothing 14                                                                                  /* 82 */
    functions disc_check_interrupt, disc_check_dma, disc_act_interrupt, disc_act_dma            /* 90 */
    functions disc_last_error, disc_reset                                                       /* 94 */
    functions disc_add_device, card_add_device, add_real_console, add_dummy_console             /* 96 */
    stops 2                                                                                     /* 9A */
    functions set_configuration, get_configuration, return_zero, set_memory                     /* 9C */
    functions warm_boot, system_error                                                           /* A0 */
    functions disc_install_handlers, disc_remove_handlers                                       /* A2 */
    functions disc_find, disc_read_wait, disc_status_wait                                       /* A4 */
    functions card_done, card_write_failed, card_busy, card_removed                             /* A7 */
    functions card_info, card_load, card_format_automatically, card_late_error                  /* AB */
    functions card_write_test                                                                   /* AF */
    nothing 2                                                                                   /* B0 */
    functions io_abort_jump                                                                     /* B2 */
    nothing 1                                                                                   /* B3 */
    functions system_information                                                                /* B4 */
    .fill 0xC0 - 0xB5, 4, 0
    .globl table_a_image_end
table_a_image_end:

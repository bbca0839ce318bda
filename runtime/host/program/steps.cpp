// Runs the program from start-up to the end, step by step.
#include "runtime/host/program/start_steps.h"
#include "runtime/host/run_exit.h"

// The order matters, because steps use what earlier ones have prepared.
static constexpr StartStep STEPS[] = {
    read_environment_file,
    ensure_utf8_locale,
    start_regional_program,
    begin_log,
    warn_of_unknown_variables,
    audit_mods,
    check_code_generator,
    read_arguments,
    report_crashes,
    read_title,
    read_player_settings,
    read_mods,
    check_disc_only,
    register_bios_images,
    look_for_game_mode,
    choose_state_folder,
    use_mods_of_game,
    show_launcher,
    choose_disc,
    follow_disc,
    use_mods_of_game,
    apply_choices,
    keep_game_options,
    translate_texts,
    choose_bios,
    translate_bios,
    list_code_for_mods,
    activate_mods,
    announce_bios,
    choose_renderer,
    power_on,
    watch_own_kernel,
    start_overlays,
    insert_disc,
    expect_game,
    apply_title,
    describe_screen,
    set_up_disc_mods,
    plug_in_pads_and_cards,
    choose_resolution,
    watch_for_freezes,
    open_session,
    apply_look,
    attach_menu,
    start_netplay,
    plan_bios_calls,
    prepare_savestates,
    announce_run,
};

int run_steps(Start& start, std::span<const StartStep> steps) {
    for (const StartStep step : steps)
        if (const int exit_code = step(start); exit_code != GO_ON) return exit_code;
    return GO_ON;
}

int run_program(int argc, char** argv, StartStep last) {
    Start start;
    start.argc = argc;
    start.argv = argv;
    start.code = &g_translated_code;
    if (const int exit_code = run_steps(start, STEPS); exit_code != GO_ON) return exit_code;
    if (const int exit_code = last ? last(start) : GO_ON; exit_code != GO_ON) return exit_code;
    return run_and_exit(start.cpu);
}

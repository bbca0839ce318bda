// The program: start-up, the run, the end.
#include "runtime/host/program/start_steps.h"
#include "runtime/host/run_exit.h"

// Start-up, in the order that counts. Comments keep the places of what isn't here yet.
static constexpr StartStep STEPS[] = {
    // Another region's program
    begin_log,
    audit_mods,
    check_code_generator,
    report_crashes,
    read_arguments,
    read_title,
    read_player_settings,
    choose_state_folder,
    keep_game_options,
    translate_texts,
    read_mods,
    look_for_game_mode,
    // The launcher
    choose_disc,
    choose_bios,
    activate_mods,
    power_on,
    start_overlays,
    insert_disc,
    apply_title,
    describe_screen,
    bring_mods_to_the_disc,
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

int main(int argc, char** argv) {
    Start start;
    start.argc = argc;
    start.argv = argv;
    for (const StartStep step : STEPS)
        if (const int exit_code = step(start); exit_code != GO_ON) return exit_code;
    return run_and_exit(start.cpu);
}

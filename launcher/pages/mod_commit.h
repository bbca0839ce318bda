// PLAY applies the player's selection of mods. If that takes long, it runs on a thread of its own while the window shows
// progress.
#pragma once

#include "launcher/model/model.h"

#include <atomic>
#include <thread>

// Applies the mods at once, on this thread. False: the launcher stays open, and the model's error says why.
bool mod_commit_launch(LauncherModel* model);
void mod_note_error(LauncherModel* model); // copies the provider's last error to the model

struct LauncherModCommitJob {
    std::thread thread;
    std::atomic<bool> done = false; // set last by the thread: `ok` and `error_text` can then be read
    bool running = false, start_pending = false;
    bool ok = false;
    const TovelLauncherCModProvider* provider = nullptr;
    std::string path, error_text;

    void arm(const TovelLauncherCModProvider* mods, const char* game);
    void start(); // call arm first
};

// Preparation by the provider before PLAY is pressed, identified by its revision.
struct LauncherModPreparation {
    enum Answer { READY = 1, QUEUED, FAILED };

    LauncherModCommitJob job;
    const TovelLauncherCModProvider* provider = nullptr; // of the last preparation, like `path` and `revision`
    std::string path, error_text;
    u64 revision = 0;
    bool observing = false, launch_after_commit = false, failed = false;
    bool close_requested = false; // close the window when the job is done

    bool read_revision(const TovelLauncherCModProvider* mods, u64& out);
    void observe(const TovelLauncherCModProvider* mods, const char* game, u64 new_revision);
    Answer request(const TovelLauncherCModProvider* mods, const char* game, bool launch);
};

// The open window's preparation; null if there is no window.
extern LauncherModPreparation* s_launch_commit;
void mod_play(LauncherModel* model);                  // call when PLAY was pressed and nothing else prevents it
void mod_prepare_in_background(LauncherModel* model); // call in every idle frame

// Applies the player's selection of mods when PLAY is pressed. If that takes long, it runs on a thread of its own while the
// window shows progress.
#pragma once

#include "launcher/model/model.h"

#include <atomic>
#include <thread>

// Applies the mods at once, on this thread. Returns false if the launcher has to stay open. The model's error then says why.
bool mod_commit_launch(LauncherModel* model);
void mod_note_error(LauncherModel* model); // copies the provider's last error to the model

struct LauncherModCommitJob {
    std::thread thread;
    // The thread sets this last. After that, `ok` and `error_text` can be read.
    std::atomic<bool> done = false;
    bool running = false, start_pending = false;
    bool ok = false;
    const TovelLauncherCModProvider* provider = nullptr;
    std::string path, error_text;

    void arm(const TovelLauncherCModProvider* mods, const char* game);
    void start(); // requires a call to arm()
};

// Prepares mods before PLAY is pressed. The provider's revision tells whether they have to be prepared again.
struct LauncherModPreparation {
    enum Answer { READY = 1, QUEUED, FAILED };

    LauncherModCommitJob job;
    // `provider`, `path` and `revision` are those of the last preparation.
    const TovelLauncherCModProvider* provider = nullptr;
    std::string path, error_text;
    u64 revision = 0;
    bool observing = false, launch_after_commit = false, failed = false;
    bool close_requested = false; // set if the window has to close when the job is done

    bool read_revision(const TovelLauncherCModProvider* mods, u64& out);
    void observe(const TovelLauncherCModProvider* mods, const char* game, u64 new_revision);
    Answer request(const TovelLauncherCModProvider* mods, const char* game, bool launch);
};

// The preparation for the open window, or null if there is no window.
extern LauncherModPreparation* s_launch_commit;
void mod_play(LauncherModel* model);                  // call this when PLAY was pressed and nothing else prevents it
void mod_prepare_in_background(LauncherModel* model); // call this in every idle frame

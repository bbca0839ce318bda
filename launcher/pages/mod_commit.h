// PLAY takes the player's choice of mods into force. That may take long, then it runs on a thread of its own while the
// window tells so.
#pragma once

#include "launcher/model/model.h"

#include <atomic>
#include <thread>

// At once, on this thread. False: the launcher stays open, and the model's error says why.
bool mod_commit_launch(LauncherModel* model);
void mod_note_error(LauncherModel* model); // the provider's last one becomes the model's

struct LauncherModCommitJob {
    std::thread thread;
    std::atomic<bool> done = false; // the thread's last word: then `ok` and `error_text` can be read
    bool running = false, start_pending = false;
    bool ok = false;
    const TovelLauncherCModProvider* provider = nullptr;
    std::string path, error_text;

    void arm(const TovelLauncherCModProvider* mods, const char* game);
    void start(); // once armed
};

// What a provider prepares ahead of PLAY, known by its revision.
struct LauncherModPreparation {
    enum Answer { READY = 1, QUEUED, FAILED };

    LauncherModCommitJob job;
    const TovelLauncherCModProvider* provider = nullptr; // observed, with path and revision
    std::string path, error_text;
    u64 revision = 0;
    bool observing = false, launch_after_commit = false, failed = false;
    bool close_requested = false; // the window shall close when the job is done

    bool read_revision(const TovelLauncherCModProvider* mods, u64& out);
    void observe(const TovelLauncherCModProvider* mods, const char* game, u64 new_revision);
    Answer request(const TovelLauncherCModProvider* mods, const char* game, bool launch);
};

// Of the window that is open; null: none is.
extern LauncherModPreparation* s_launch_commit;
void mod_play(LauncherModel* model);                  // PLAY was pressed, and nothing else is in the way
void mod_prepare_in_background(LauncherModel* model); // every frame in which nothing else happens

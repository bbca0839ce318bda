// Writes pictures as PNG files on a thread of its own. Existing files are kept. If a file can't be written, this picture and
// all later ones are dropped until take_error() is called.
#pragma once

#include "common/texture_images.h"

#include <condition_variable>
#include <deque>
#include <mutex>
#include <thread>

class DumpWriter {
public:
    // Waits until all queued pictures are written.
    ~DumpWriter();

    // Queues a picture. Waits while the queue is full.
    void write(const std::string& path, TextureImage image);
    // Waits until all queued pictures are written.
    void finish();
    // Returns what went wrong since the last call, or "" if nothing did.
    std::string take_error();

private:
    struct Job {
        std::string path;
        TextureImage image;
    };
    void run();

    std::mutex mutex_;
    std::condition_variable changed_;
    std::deque<Job> jobs_;
    std::thread worker_;
    u64 waiting_bytes_ = 0;
    bool busy_ = false, stop_ = false;
    std::string error_;
};

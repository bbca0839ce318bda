// Writes pictures as PNG files on a thread of its own. Existing files are kept. If one can't be written, it and all later ones
// are dropped until take_error() is called.
#pragma once

#include "common/texture_images.h"

#include <condition_variable>
#include <deque>
#include <mutex>
#include <thread>

class DumpWriter {
public:
    ~DumpWriter(); // writes what is waiting first

    void write(const std::string& path, TextureImage image); // waits while the queue is full
    void finish();                                           // waits until everything is written
    std::string take_error();                                // what went wrong since the last call; empty: nothing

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

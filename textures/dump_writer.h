// Writes pictures as PNG files on a thread of its own. What is there already stays as it is. When one can't be written, it and all
// that follow are dropped, until someone has asked for the error.
#pragma once

#include "common/texture_images.h"

#include <condition_variable>
#include <deque>
#include <mutex>
#include <thread>

class DumpWriter {
public:
    ~DumpWriter(); // writes what is waiting first

    void write(const std::string& path, TextureImage image); // waits while too much is waiting
    void finish();                                           // waits for all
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

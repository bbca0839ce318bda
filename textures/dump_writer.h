// Writes pictures as PNG files on a thread of its own. What is there already stays as it is.
#pragma once

#include "textures/texture_images.h"

#include <condition_variable>
#include <deque>
#include <mutex>
#include <thread>

class DumpWriter {
public:
    ~DumpWriter(); // writes what is waiting first

    // Waits while too much is waiting. False: an earlier one failed, and `error` says how.
    bool write(const std::string& path, TextureImage image, std::string* error);
    bool finish(std::string* error); // waits for all
    std::string error();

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
    std::string error_; // the first
};

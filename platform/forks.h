// Handles libraries that fork this program, for example to show a message box in parallel.
#pragma once

// While an object of this class exists, processes that its thread forks end when this program does, and at SIGINT, SIGTERM and
// SIGHUP.
class TiedForks {
public:
    TiedForks();
    ~TiedForks();
    TiedForks(const TiedForks&) = delete;
    TiedForks& operator=(const TiedForks&) = delete;
};

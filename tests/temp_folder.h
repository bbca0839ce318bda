// A temporary folder for one test, deleted at its end. Tests run in parallel, and repeatedly, on the same machine.
#pragma once

#include <unistd.h>

#include <atomic>
#include <filesystem>
#include <fstream>
#include <string>

struct TempFolder {
    std::filesystem::path path;
    TempFolder() {
        static std::atomic<int> count;
        path = std::filesystem::temp_directory_path() / ("psxtovel_test_" + std::to_string(getpid()) + "_" + std::to_string(count++));
        std::filesystem::create_directories(path);
    }
    ~TempFolder() { std::filesystem::remove_all(path); }
    std::filesystem::path write(const std::string& name, const std::string& content) const {
        std::filesystem::create_directories((path / name).parent_path());
        std::ofstream(path / name, std::ios::binary) << content;
        return path / name;
    }
};

// A folder of a test's own, which goes away with it: tests of one machine run side by side, and again and again.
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

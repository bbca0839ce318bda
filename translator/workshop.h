// Makes libraries out of C sources, with the machine's compiler.
#pragma once

#include "translator/tables.h"

#include <atomic>
#include <thread>

// Calls work(0) to work(count - 1), some of them at a time.
template <typename F> void for_all(size_t count, u32 jobs, F work) {
    std::atomic<size_t> next = 0;
    std::vector<std::thread> workers;
    for (u32 i = 0; i < jobs && i < count; i++)
        workers.emplace_back([&] {
            for (size_t job; (job = next++) < count;) work(job);
        });
    for (std::thread& worker : workers) worker.join();
}

class Workshop {
public:
    // The folder that the libraries go to, and the compiler; empty: whichever the machine has.
    explicit Workshop(const std::string& folder, const std::string& compiler = "");
    ~Workshop();
    // Leaves NAME.so there, and NAME.ranges: the manifest, with a line about the library's file. From any thread.
    bool make(const std::string& name, const std::vector<SourceFile>& sources, const std::string& manifest, u32 jobs,
              std::string& error);

private:
    void clean_up_after_others();
    bool compile(const std::string& name, const std::vector<SourceFile>& sources, u32 jobs, std::string& error);
    bool run_compiler(const std::vector<std::string>& arguments, std::string& error) const;
    bool publish(const std::string& name, std::string manifest, std::string& error);
    std::string folder_, work_;
    std::vector<std::string> compilers_;
};

// Compiles C sources into libraries, with the machine's compiler.
#pragma once

#include "translator/tables.h"

class Workshop {
public:
    // Libraries go to `folder`. If `compiler` is empty, uses whichever compiler the machine has.
    explicit Workshop(const std::string& folder, const std::string& compiler = "");
    ~Workshop();
    // Compiles the sources, and writes NAME.so and NAME.ranges to the folder. The latter has the manifest, and a line for the
    // library's size and checksum. Can be called from any thread.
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

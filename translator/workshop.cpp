#include "translator/workshop.h"

#include "common/crc32.h"
#include "platform/files.h"
#include "platform/process.h"
#include "platform/threads.h"
#include "translator/library.h"
#include "translator/text.h"

#include <algorithm>
#include <cstring>
#include <filesystem>
#include <link.h>
#include <mutex>
#include <unistd.h>

namespace fs = std::filesystem;

Workshop::Workshop(const std::string& folder, const std::string& compiler)
    : folder_(folder), work_(folder + format("/work.%d", getpid())), compilers_{"gcc", "cc", "clang", "tcc"} {
    process_end_all_with_starter();
    if (!compiler.empty()) compilers_ = {compiler};
    clean_up_after_others();
    for (const LibraryHeader* header = LIBRARY_HEADERS; header->path; header++) {
        const std::string path = work_ + "/" + header->path;
        std::error_code error;
        fs::create_directories(fs::path(path).parent_path(), error);
        write_file_fast(path, header->text, strlen(header->text));
    }
}

Workshop::~Workshop() {
    std::error_code error;
    fs::remove_all(work_, error);
}

bool Workshop::make(const std::string& name, const std::vector<SourceFile>& sources, const std::string& manifest, u32 jobs,
                    std::string& error) {
    return compile(name, sources, jobs, error) && publish(name, manifest, error);
}

// Deletes the work folders of processes that were killed.
void Workshop::clean_up_after_others() {
    std::error_code error;
    for (const fs::directory_entry& entry : fs::directory_iterator(folder_, error)) {
        const std::string name = entry.path().filename().string();
        if (name.rfind("work.", 0) == 0 && !fs::exists("/proc/" + name.substr(5))) fs::remove_all(entry.path(), error);
    }
}

bool Workshop::run_compiler(const std::vector<std::string>& arguments, std::string& error) const {
    enum { TIMEOUT_MS = 600000 };
    for (const std::string& compiler : compilers_) {
        ProcessStart start;
        start.arguments = {compiler};
        start.arguments.insert(start.arguments.end(), arguments.begin(), arguments.end());
        start.environment = {"TMPDIR=" + work_}; // if the compiler is killed, its temporary files are removed with the folder
        start.stays_with_us = true;
        const ProcessResult result = process_run(start, TIMEOUT_MS, 4096);
        error = result.started ? result.output : result.error;
        if (result.started) return result.exit_code == 0;
    }
    return false;
}

bool Workshop::compile(const std::string& name, const std::vector<SourceFile>& sources, u32 jobs, std::string& error) {
    std::mutex lock;
    std::vector<std::string> link = {"-shared", "-s", "-o", work_ + "/" + name + ".so"};
    bool went_well = true;
    share_work(sources.size(), jobs, [&](size_t i) {
        const std::string source = work_ + "/" + sources[i].name, object = source + ".o";
        std::string fault;
        // -fcommon is needed because each source of a library defines the pointers to the runtime's functions.
        const bool is_made =
            write_file_fast(source, sources[i].text.data(), sources[i].text.size(), &fault) &&
            run_compiler({"-c", "-O2", "-w", "-fPIC", "-fvisibility=hidden", "-fcommon", "-I", work_, source, "-o", object},
                         fault);
        std::lock_guard guard(lock);
        link.push_back(object);
        if (!is_made) error = fault;
        went_well &= is_made;
    });
    return went_well && run_compiler(link, error);
}

// Adds a program header that says that the library doesn't need an executable stack. tcc leaves it out, and newer systems then
// refuse to load the library. Returns false if there is such a header already.
static bool add_stack_header(std::vector<u8>& library) {
    ElfW(Ehdr) file;
    memcpy(&file, library.data(), sizeof file);
    std::vector<ElfW(Phdr)> headers(file.e_phnum);
    memcpy(headers.data(), library.data() + file.e_phoff, headers.size() * sizeof headers[0]);
    if (std::ranges::count(headers, ElfW(Word)(PT_GNU_STACK), &ElfW(Phdr)::p_type)) return false;
    headers.push_back({});
    headers.back().p_type = PT_GNU_STACK;
    headers.back().p_flags = PF_R | PF_W;
    constexpr size_t PAGE = 4096; // the new table needs a page of its own, because the loader clears the end of the last one
    file.e_phoff = (library.size() + PAGE - 1) / PAGE * PAGE;
    file.e_phnum++;
    memcpy(library.data(), &file, sizeof file);
    library.resize(file.e_phoff + headers.size() * sizeof headers[0]);
    memcpy(library.data() + file.e_phoff, headers.data(), headers.size() * sizeof headers[0]);
    return true;
}

// Moves a compiled library to its folder. The manifest is written first, so that a library is complete as soon as it exists.
bool Workshop::publish(const std::string& name, std::string manifest, std::string& error) {
    enum : u32 { LARGEST = 256 << 20 };
    const std::string made = work_ + "/" + name + ".so";
    std::vector<u8> library;
    if (read_file(made, library, LARGEST, &error) != FileRead::ok) return false;
    if (add_stack_header(library) && !write_file_fast(made, library.data(), library.size(), &error)) return false;
    manifest += format("# psxtovel overlay library %zX %08X\n", library.size(), crc32_compute(library.data(), library.size()));
    if (!write_file_fast(folder_ + "/" + name + ".ranges", manifest.data(), manifest.size(), &error)) return false;
    std::error_code failed;
    fs::rename(made, folder_ + "/" + name + ".so", failed);
    error = failed.message();
    return !failed;
}

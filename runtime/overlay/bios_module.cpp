#include "runtime/overlay/bios_module.h"

#include "common/log.h"
#include "overlay_codegen_hash.h"
#include "platform/files.h"
#include "platform/libraries.h"
#include "platform/process.h"
#include "runtime/overlay/compiler.h"
#include "runtime/overlay/overlay_local.h"

#include <algorithm>
#include <cstdio>
#include <filesystem>
#include <thread>

static std::string library_path(const BiosModuleSource& source) {
    enum { MODULE_ABI = 2 };
    char name[200];
    snprintf(name, sizeof name, "/bios/%s/bm%d_%08x_f0/%s_%08X.so", overlay_loader_arch_abi(), MODULE_ABI,
             PSX_OVERLAY_CODEGEN_HASH, source.image->image_id, source.image->crc32);
    return source.cache + name;
}

bool psx_bios_module_supported() {
    return !autocompile_own_tool().empty() && (autocompile_toolchain_available() || !find_program("tcc").empty());
}
bool psx_bios_module_is_cached(const BiosModuleSource& source) { return file_exists(library_path(source)); }

static const PsxBiosBackend* find_loaded(const PsxBiosImage& image) {
    for (int i = 0; const PsxBiosBackend* backend = psx_bios_registered(i); i++)
        if (backend->tables && backend->image->size == image.size && backend->image->crc32 == image.crc32) return backend;
    return nullptr;
}

static bool is_for(const PsxBiosBackend* made, const PsxBiosImage& image) {
    return made && made->image && made->tables && made->image->size == image.size && made->image->crc32 == image.crc32;
}

// Completes a library's backend with what the library can't know: the image's name, and our dispatcher.
static const PsxBiosBackend* complete(const PsxBiosBackend& made, const PsxBiosImage& known) {
    auto* image = new PsxBiosImage(*made.image); // never freed, just like the library
    image->image_id = known.image_id;
    image->deliver_event_ret = known.deliver_event_ret;
    image->bundled = 0;
    auto* backend = new PsxBiosBackend(made);
    backend->image = image;
    backend->dispatch = OpenBIOS_psx_dispatch;
    backend->dispatch_call = OpenBIOS_psx_dispatch_call;
    return backend;
}

static const PsxBiosBackend* connect(void* library, const PsxBiosImage& known, std::string& error) {
    const auto abi = reinterpret_cast<u32 (*)()>(library_symbol(library, "overlay_abi"));
    const auto init = reinterpret_cast<void (*)(PsxOverlayCallbacks*)>(library_symbol(library, "overlay_init"));
    const auto backend = reinterpret_cast<const PsxBiosBackend* (*)()>(library_symbol(library, "psx_bios_module_backend"));
    error = "not a BIOS module (exports missing)";
    if (!abi || !init || !backend) return nullptr;
    error = "it was made for another runtime";
    if (abi() != PSX_OVERLAY_ABI) return nullptr;
    error = "it was made from another image";
    if (!is_for(backend(), known)) return nullptr;
    init(overlay_loader_callbacks());
    const PsxBiosBackend* complete_backend = complete(*backend(), known);
    if (psx_bios_register(complete_backend)) return complete_backend;
    error = "backend registry full";
    return nullptr;
}

static const PsxBiosBackend* load(const std::string& path, const PsxBiosImage& known, std::string& error) {
    void* library = library_is_whole(path, error) ? library_open(path, &error) : nullptr;
    const PsxBiosBackend* backend = library ? connect(library, known, error) : nullptr;
    if (!backend) library_close(library);
    return backend;
}

// The translator reports its steps; any other line is an error message.
static bool report_step(const std::string& line, const BiosModuleProgress& progress) {
    static constexpr struct {
        const char* begins;
        float fraction;
        const char* text; // null to report the line itself
    } STEPS[] = {{"dump:", 0.05f, nullptr},
                 {"emit:", 0.15f, "Toveliling your BIOS image…"},
                 {"compile:", 0.3f, "Compiling the BIOS backend (this is the long step)…"},
                 {"self-check:", 0.9f, "Checking the built backend…"},
                 {"PSX_BIOS_MODULE_PUBLISHED", 1, "BIOS backend ready."}};
    for (const auto& step : STEPS)
        if (line.starts_with(step.begins)) {
            if (progress) progress(step.fraction, step.text ? step.text : line.c_str());
            return true;
        }
    return false;
}

bool psx_bios_module_make(const BiosModuleSource& source, std::string& error, const BiosModuleProgress& progress) {
    error = "the translator or a C compiler is missing";
    if (!psx_bios_module_supported()) return false;
    char kernel[16];
    snprintf(kernel, sizeof kernel, "%X", source.image->kbless_rom_off);
    ProcessStart start;
    start.arguments = {autocompile_own_tool(),
                       source.file,
                       "--library",
                       library_path(source),
                       "--kernel",
                       kernel,
                       "--jobs",
                       std::to_string(std::clamp(std::thread::hardware_concurrency(), 1u, 16u))};
    start.environment = {overlay_codegen_variable()};
    start.low_priority = true;
    log_info("translating the BIOS %s (one-time; this can take a while)", source.image->image_id);
    if (progress) progress(0.02f, "Starting the BIOS build…");
    error.clear();
    const auto take = [&](const std::string& line) {
        if (!report_step(line, progress)) error += line + "\n";
    };
    return process_run_lines(start, take, error) == 0;
}

const PsxBiosBackend* psx_bios_module_acquire(const BiosModuleSource& source, std::string& error) {
    if (const PsxBiosBackend* loaded = find_loaded(*source.image)) return loaded;
    const std::string path = library_path(source);
    if (file_exists(path)) {
        if (const PsxBiosBackend* backend = load(path, *source.image, error)) return backend;
        log_warn("cached module %s rejected: %s (rebuilding)", path.c_str(), error.c_str());
        std::error_code failed;
        std::filesystem::remove(path, failed);
    }
    return psx_bios_module_make(source, error) ? load(path, *source.image, error) : nullptr;
}

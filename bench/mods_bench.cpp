// Measures the launcher's mod pages with 200 packages, and the parser with long lines, as programs that
// generate manifests write them.
#include "common/toml_text.h"
#include "launcher/mod_provider.h"
#include "runtime/mods/launcher_provider.h"
#include "runtime/mods/mod_runtime.h"
#include "tests/mod_rig.h"

#include <benchmark/benchmark.h>

namespace {

const TovelLauncherCModProvider& provider() {
    static ModsFolder s_folder;
    const TovelLauncherCModProvider* table = mod_runtime_launcher_provider();
    if (table->package_count(nullptr)) return *table;
    for (int i = 0; i < 200; i++) {
        const std::string id = "p" + std::to_string(100 + i);
        std::string manifest = manifest_head(id);
        for (int f = 0; f < 10; f++)
            manifest += feature("f" + std::to_string(f), f % 2) + "[[patch]]\nfeature = \"f" + std::to_string(f) +
                        "\"\ntarget = \"main_exe\"\naddress = " + std::to_string((10 * i + f) * 4) +
                        "\nexpected = \"00000000\"\nreplace = \"01000000\"\n";
        s_folder.add(id, manifest);
    }
    mod_runtime_initialize(s_folder.folder.path / "mods", "GAME", 0, {}, nullptr);
    mod_runtime_commit(s_folder.folder.write("disc.iso", "disc"), nullptr, true);
    return *table;
}

void page(benchmark::State& state) {
    const TovelLauncherCModProvider& mods = provider();
    TovelLauncherCModFeature feature;
    TovelLauncherCModPackage package;
    for (auto _ : state) {
        for (int i = 0; i < mods.feature_count(nullptr); i++) mods.feature_get(nullptr, i, &feature);
        for (int i = 0; i < mods.package_count(nullptr); i++) mods.package_get(nullptr, i, &package);
    }
}
BENCHMARK(page)->Unit(benchmark::kMillisecond);

void click(benchmark::State& state) {
    const TovelLauncherCModProvider& mods = provider();
    int on = 0;
    for (auto _ : state)
        if (!mods.feature_enable(nullptr, "p150", "f4", on = !on)) state.SkipWithError(mods.error(nullptr));
}
BENCHMARK(click)->Unit(benchmark::kMillisecond);

void one_line(benchmark::State& state, const std::string& entry, int count) {
    std::string text = "x = [";
    while (count--) text += entry;
    for (auto _ : state) benchmark::DoNotOptimize(parse_toml(text + "]\n", "list"));
}
BENCHMARK_CAPTURE(one_line, fields, "{offset = 1, replace = \"ff\"}, ", 16000)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(one_line, numbers, "1, ", 200000)->Unit(benchmark::kMillisecond);

} // namespace

// Tests the text files that describe post-processing effects.
#include "runtime/present/effect_chain.h"
#include "tests/temp_folder.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>

namespace {

struct Mistake {
    const char *text, *error;
};
const Mistake MISTAKES[] = {
    {"", "line 0: empty preset"},
    {"# one\n\n\t# three\n", "line 3: empty preset"},
    {"pfx 2\n", "line 1: expected 'pfx 1' first"},
    {"pass a\n", "line 1: expected 'pfx 1' first"},
    {"\n pfx 1 # version\n", "line 2: no passes"},
    {"pfx 1\nscale 1", "line 2: 'scale' outside a pass"},
    {"pfx 1\npass\n", "line 2: pass needs a name"},
    {"pfx 1\npass a\npass b\npass a", "line 4: duplicate pass 'a'"},
    {"pfx 1\npass a\nsparkle", "line 3: unknown directive 'sparkle'"},
    {"pfx 1\npass a\nshader # nothing", "line 3: shader needs an argument"},
    {"pfx 1\npass a\nshader a.frag", "line 3: built-in presets take built-in shaders only: 'a.frag'"},
    {"pfx 1\npass a\nshader builtin:a", "line 3: unknown built-in shader 'a'"},
    {"pfx 1\npass a\ninput u_tex", "line 3: input <sampler> <source>"},
    {"pfx 1\npass a\ninput u_tex previous", "line 3: the first pass has no previous"},
    {"pfx 1\npass a\ninput u_tex a", "line 3: unknown input 'a' (source, mask, depth, history, previous or an earlier pass)"},
    {"pfx 1\npass a\nscale 0", "line 3: scale must be in (0, 4]"},
    {"pfx 1\npass a\nscale 4.01", "line 3: scale must be in (0, 4]"},
    {"pfx 1\npass a\nscale nan", "line 3: scale must be in (0, 4]"},
    {"pfx 1\npass a\nformat rgb", "line 3: format must be rgba8 or rgba16f"},
    {"pfx 1\npass a\nfilter cubic", "line 3: filter must be linear or nearest"},
    {"pfx 1\npass a\nblend add", "line 3: blend must be replace or screen"},
    {"pfx 1\npass a\ngenerated no", "line 3: generated must be reuse or run"},
    {"pfx 1\npass a\nuniform", "line 3: uniform needs a name"},
    {"pfx 1\npass a\nuniform u", "line 3: uniform 'u' needs 1..4 values"},
    {"pfx 1\npass a\nuniform u 1 2px", "line 3: bad number '2px'"},
    {"pfx 1\npass a\nuniform u 1e99", "line 3: bad number '1e99'"},
    {"pfx 1\npass a\n", "pass 'a' has no shader"},
    {"pfx 1\npass a\nshader builtin:blur\nblend screen\npass b\nshader builtin:blur", "pass 'a': only the last pass may blend"},
};

TEST(EffectChain, SaysWhatIsWrongAndWhere) {
    for (const Mistake& m : MISTAKES) {
        PfxChain chain;
        std::string error;
        EXPECT_FALSE(pfx_chain_parse(m.text, "test", pfx_builtin_only, "", chain, error)) << m.text;
        EXPECT_EQ(error, m.error);
        EXPECT_TRUE(chain.passes.empty());
    }
}

TEST(EffectChain, HasLimits) {
    const auto repeated = [](const char* line, int count) {
        std::string text = "pfx 1\npass first\nshader builtin:blur\n";
        for (int i = 0; i < count; i++) text += std::string(line) + std::to_string(i) + " source\n";
        return text;
    };
    PfxChain chain;
    std::string error;
    const auto parse = [&](const std::string& text) { return pfx_chain_parse(text, "", pfx_builtin_only, "", chain, error); };
    EXPECT_FALSE(parse(repeated("pass p", 16)));
    EXPECT_EQ(error, "line 19: more than 16 passes");
    EXPECT_TRUE(parse(repeated("input u_", 4)));
    EXPECT_FALSE(parse(repeated("input u_", 5)));
    EXPECT_EQ(error, "line 8: more than 4 inputs");
    std::string uniforms = "pfx 1\npass a\n";
    for (int i = 0; i < 9; i++) uniforms += "uniform u 1\n";
    EXPECT_FALSE(parse(uniforms));
    EXPECT_EQ(error, "line 11: more than 8 uniforms");
}

TEST(EffectChain, ReadsAWholeChain) {
    constexpr char TEXT[] = "pfx 1\r\n"
                            "pass one # soft\r\n"
                            "  shader builtin:blur\r\n"
                            "\tinput u_tex source_down\r\n"
                            "  input u_old history\r\n"
                            "  uniform u_dir 1 0 # across\r\n"
                            "  uniform u_all 1 2 3 4 5\r\n"
                            "  scale 0.5x\r\n"
                            "  format rgba16f\r\n"
                            "  filter nearest\r\n"
                            "  generated reuse\r\n"
                            "pass two\r\n"
                            "  shader builtin:bloom_composite\r\n"
                            "  input u_bloom previous\r\n"
                            "  input u_mask mask\r\n"
                            "  input u_first one\r\n"
                            "  scale 2\r\n"
                            "  generated reuse\r\n"
                            "  blend screen\r\n";
    PfxChain chain;
    std::string error;
    ASSERT_TRUE(pfx_chain_parse(TEXT, "test", pfx_builtin_only, "", chain, error)) << error;
    ASSERT_EQ(chain.passes.size(), 2u);
    EXPECT_TRUE(chain.uses_mask);
    EXPECT_FALSE(chain.uses_depth);
    const PfxPass &one = chain.passes[0], &two = chain.passes[1];
    EXPECT_EQ(one.scale, 0.5f);
    EXPECT_TRUE(one.is_float && one.nearest && !one.reruns && !one.screened);
    EXPECT_TRUE(one.reads(PfxInput::HISTORY) && one.reads(PfxInput::PICTURE_DOWN) && !one.reads(PfxInput::PICTURE));
    EXPECT_EQ(one.uniforms[0].count, 2);
    EXPECT_EQ(one.uniforms[1].count, 4);
    EXPECT_EQ(two.inputs[0].source, 0);
    EXPECT_EQ(two.inputs[2].source, 0);
    EXPECT_TRUE(two.screened);
    EXPECT_EQ(two.scale, 1); // the last pass fills the window, and is drawn every time
    EXPECT_TRUE(two.reruns);

    // The shader declares u_dir itself, but not u_all.
    const std::string program = pfx_pass_program(one);
    EXPECT_EQ(program.find("uniform vec2 u_dir;"), program.rfind("uniform vec2 u_dir;"));
    EXPECT_NE(program.find("uniform vec4 u_all;\n"), std::string::npos);
    EXPECT_NE(program.find("uniform sampler2D u_old;\n"), std::string::npos);

    const float values[] = {3, 4, 5};
    EXPECT_EQ(pfx_chain_set_uniform(chain, "u_dir", 3, values), 1);
    EXPECT_EQ(chain.passes[0].uniforms[0].values[2], 5);
    EXPECT_EQ(pfx_chain_set_uniform(chain, "u_none", 1, values), 0);
}

TEST(EffectChain, HasBuiltInPresets) {
    PfxChain chain;
    std::string error;
    for (const char* name : {"fxaa", "fxaa_hq", "bloom"}) EXPECT_TRUE(pfx_chain_builtin(name, chain, error)) << error;
    EXPECT_EQ(chain.passes.size(), 8u);
    EXPECT_TRUE(chain.uses_mask);
    EXPECT_FALSE(pfx_chain_builtin("sparkle", chain, error));
    EXPECT_EQ(error, "unknown preset 'sparkle'");
}

TEST(EffectChain, FindsShadersBesideItsFile) {
    namespace fs = std::filesystem;
    const TempFolder own;
    const fs::path& folder = own.path;
    std::ofstream(folder / "mine.frag") << "\xEF\xBB\xBFvoid main() { o = vec4(1); }"; // with a byte order mark
    std::ofstream(folder / "chain.pfx") << "\xEF\xBB\xBFpfx 1\npass a\nshader mine.frag\n";
    std::ofstream(folder / "lost.pfx") << "pfx 1\npass a\nshader lost.frag\n";
    std::ofstream(folder / "large.pfx") << std::string((1 << 20) + 1, '#');

    PfxChain chain;
    std::string error;
    const auto load = [&](const char* name) { return pfx_chain_load_file(folder / name, chain, error); };
    EXPECT_TRUE(load("chain.pfx")) << error;
    EXPECT_EQ(chain.passes[0].shader, "void main() { o = vec4(1); }");
    EXPECT_FALSE(load("lost.pfx"));
    EXPECT_EQ(error, "line 3: cannot open '" + (folder / "lost.frag").string() + "'");
    EXPECT_FALSE(load("large.pfx"));
    EXPECT_EQ(error, "'" + (folder / "large.pfx").string() + "' too large");
    EXPECT_FALSE(load("none.pfx"));
    EXPECT_FALSE(load("."));
}

} // namespace

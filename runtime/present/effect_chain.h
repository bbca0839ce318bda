// Effects on the finished picture, described in a small text file: a series of full-screen passes, each with a fragment shader,
// its inputs and the size of its result.
//
//     pfx 1
//     pass soften                       # names the pass for later ones
//         shader blur.frag              # a file beside this one, or builtin:NAME
//         input u_tex source            # source, source_down, mask, depth, history, previous or an earlier pass
//         uniform u_dir 1 0
//         scale 0.5                     # of the window's picture; also: format, filter, generated
//     pass sharpen
//         ...                           # the last pass draws into the window; also: blend
//
// Independent of any graphics library.
#pragma once

#include "common/types.h"
#include <string>
#include <vector>

struct PfxInput {
    // What a sampler reads: one of these, or the number of an earlier pass.
    enum : int {
        PICTURE = -1,
        MASK = -2,         // white where the picture may glow
        PICTURE_DOWN = -3, // the picture, scaled to the pass's own size
        DEPTH = -4,        // the guest's screen depth, 0 where there is none
        HISTORY = -5,      // this pass's result for the last real frame
    };
    std::string sampler;
    int source;
};

struct PfxUniform {
    std::string name;
    int count; // 1 to 4
    float values[4];
};

struct PfxPass {
    std::string name;
    std::string shader;
    float scale = 1; // size of the result, relative to the output
    bool is_float = false;
    bool nearest = false;
    // If true, the pass also runs for generated pictures. If false, these use the pass's result for the last real picture.
    bool reruns = true;
    bool screened = false; // true if the result lightens the window's picture instead of replacing it
    std::vector<PfxInput> inputs;
    std::vector<PfxUniform> uniforms;

    bool reads(int source) const;
};

struct PfxChain {
    std::string name;
    std::vector<PfxPass> passes;
    bool uses_mask = false, uses_depth = false;
};

// Loads a chain from a file. If the chain can't be used, returns false and leaves it empty. `error` then says why, with the
// line if possible.
bool pfx_chain_load_file(const std::string& path, PfxChain& chain, std::string& error);
bool pfx_chain_builtin(const std::string& name, PfxChain& chain, std::string& error); // loads bloom, fxaa or fxaa_hq

// Loads the text of the shader that a `shader` line names.
using PfxShaderLoader = bool (*)(const std::string& argument, const std::string& folder, std::string& shader,
                                 std::string& error);
bool pfx_builtin_only(const std::string& argument, const std::string& folder, std::string& shader, std::string& error);
bool pfx_file_loader(const std::string& argument, const std::string& folder, std::string& shader, std::string& error);
bool pfx_chain_parse(const std::string& text, const std::string& name, PfxShaderLoader loader, const std::string& folder,
                     PfxChain& chain, std::string& error);

// Sets every uniform of that name in the chain. Returns how many there are.
int pfx_chain_set_uniform(PfxChain& chain, const std::string& name, int count, const float* values);

// Returns the pass's fragment shader as it is compiled: with declarations of its inputs and uniforms.
std::string pfx_pass_program(const PfxPass& pass);

// --- Built-in effects (effect_presets.cpp) ---
const char* pfx_builtin_shader(const std::string& name); // returns null if there is no such shader
const char* pfx_builtin_preset(const std::string& name);

#include "runtime/present/effect_chain.h"

#include "platform/files.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <cstdarg>
#include <cstdio>

constexpr size_t MOST_PASSES = 16, MOST_INPUTS = 4, MOST_UNIFORMS = 8;
constexpr size_t NAME_LENGTH = 31, KEYWORD_LENGTH = 15, PATH_LENGTH = 511;
constexpr u64 LARGEST_FILE = 1 << 20;

bool PfxPass::reads(int source) const {
    return std::any_of(inputs.begin(), inputs.end(), [=](const PfxInput& i) { return i.source == source; });
}

// --- Words ---

namespace {

struct Parser {
    const std::string& text;
    PfxShaderLoader loader;
    const std::string& folder;
    PfxChain& chain;
    std::string& error;
    size_t at = 0;
    int line = 0;

    bool fail(const char* format, ...) __attribute__((format(printf, 2, 3)));
    bool next_line();
    std::string word(size_t most = NAME_LENGTH);
    PfxPass& pass() { return chain.passes.back(); }
};

bool Parser::fail(const char* format, ...) {
    char message[200];
    va_list arguments;
    va_start(arguments, format);
    vsnprintf(message, sizeof message, format, arguments);
    va_end(arguments);
    error = "line " + std::to_string(line) + ": " + message;
    return false;
}

bool Parser::next_line() {
    if (line > 0) at = text.find('\n', at);
    if (line > 0 && at != std::string::npos) at++;
    if (at >= text.size()) return false;
    line++;
    return true;
}

// Returns the next word of the line, cut to `most` letters. Returns "" at the end of the line.
std::string Parser::word(size_t most) {
    at = std::min(text.find_first_not_of(" \t", at), text.size());
    const size_t end = std::min(text.find_first_of(" \t\r\n#", at), text.size());
    const std::string found = text.substr(at, std::min(end - at, most));
    at = end;
    return found;
}

// Reads the number at the beginning of a word. With `whole`, nothing else may follow it.
bool to_number(const std::string& word, bool whole, float& number) {
    const char* const begin = word.c_str() + (word[0] == '+');
    const char* const end = word.c_str() + word.size();
    const auto [stop, problem] = std::from_chars(begin, end, number);
    return problem == std::errc() && std::isfinite(number) && (!whole || stop == end);
}

// --- Lines ---

bool add_pass(Parser& p) {
    std::vector<PfxPass>& passes = p.chain.passes;
    if (passes.size() == MOST_PASSES) return p.fail("more than %zu passes", MOST_PASSES);
    const std::string name = p.word();
    if (name.empty()) return p.fail("pass needs a name");
    for (const PfxPass& other : passes)
        if (other.name == name) return p.fail("duplicate pass '%s'", name.c_str());
    passes.emplace_back().name = name;
    return true;
}

bool set_shader(Parser& p) {
    const std::string argument = p.word(PATH_LENGTH);
    if (argument.empty()) return p.fail("shader needs an argument");
    std::string problem;
    return p.loader(argument, p.folder, p.pass().shader, problem) || p.fail("%s", problem.c_str());
}

bool find_source(Parser& p, const std::string& word, int& source) {
    static constexpr struct {
        const char* word;
        int source;
    } SOURCES[] = {{"source", PfxInput::PICTURE},
                   {"source_down", PfxInput::PICTURE_DOWN},
                   {"mask", PfxInput::MASK},
                   {"depth", PfxInput::DEPTH},
                   {"history", PfxInput::HISTORY}};
    for (const auto& s : SOURCES) {
        if (word != s.word) continue;
        source = s.source;
        return true;
    }
    const int current = int(p.chain.passes.size()) - 1;
    if (word == "previous") {
        source = current - 1;
        return current > 0 || p.fail("the first pass has no previous");
    }
    for (source = 0; source < current; source++)
        if (p.chain.passes[source].name == word) return true;
    return p.fail("unknown input '%s' (source, mask, depth, history, previous or an earlier pass)", word.c_str());
}

bool add_input(Parser& p) {
    const std::string sampler = p.word(), word = p.word();
    if (word.empty()) return p.fail("input <sampler> <source>");
    if (p.pass().inputs.size() == MOST_INPUTS) return p.fail("more than %zu inputs", MOST_INPUTS);
    int source;
    if (!find_source(p, word, source)) return false;
    p.pass().inputs.push_back({sampler, source});
    p.chain.uses_mask |= source == PfxInput::MASK;
    p.chain.uses_depth |= source == PfxInput::DEPTH;
    return true;
}

bool set_scale(Parser& p) {
    float scale = 0;
    if (!to_number(p.word(), false, scale) || scale <= 0 || scale > 4) return p.fail("scale must be in (0, 4]");
    p.pass().scale = scale;
    return true;
}

bool add_uniform(Parser& p) {
    if (p.pass().uniforms.size() == MOST_UNIFORMS) return p.fail("more than %zu uniforms", MOST_UNIFORMS);
    PfxUniform u = {p.word(), 0, {}};
    if (u.name.empty()) return p.fail("uniform needs a name");
    while (u.count < 4) {
        const std::string value = p.word();
        if (value.empty()) break;
        if (!to_number(value, true, u.values[u.count++])) return p.fail("bad number '%s'", value.c_str());
    }
    if (!u.count) return p.fail("uniform '%s' needs 1..4 values", u.name.c_str());
    p.pass().uniforms.push_back(u);
    return true;
}

// A directive that chooses between two words. The second word sets the field.
struct Choice {
    const char* directive;
    const char *off, *on;
    bool PfxPass::*field;
};
constexpr Choice CHOICES[] = {
    {"format", "rgba8", "rgba16f", &PfxPass::is_float},
    {"filter", "linear", "nearest", &PfxPass::nearest},
    {"blend", "replace", "screen", &PfxPass::screened},
    {"generated", "reuse", "run", &PfxPass::reruns},
};

bool choose(Parser& p, const Choice& choice) {
    const std::string word = p.word(KEYWORD_LENGTH);
    const bool on = word == choice.on;
    if (!on && word != choice.off) return p.fail("%s must be %s or %s", choice.directive, choice.off, choice.on);
    p.pass().*choice.field = on;
    return true;
}

bool read_directive(Parser& p, const std::string& word) {
    if (word == "pass") return add_pass(p);
    if (p.chain.passes.empty()) return p.fail("'%s' outside a pass", word.c_str());
    if (word == "shader") return set_shader(p);
    if (word == "input") return add_input(p);
    if (word == "scale") return set_scale(p);
    if (word == "uniform") return add_uniform(p);
    for (const Choice& choice : CHOICES)
        if (word == choice.directive) return choose(p, choice);
    return p.fail("unknown directive '%s'", word.c_str());
}

bool read_lines(Parser& p) {
    bool has_header = false;
    while (p.next_line()) {
        const std::string word = p.word();
        if (word.empty()) continue;
        if (has_header) {
            if (!read_directive(p, word)) return false;
        } else if (word != "pfx" || p.word(KEYWORD_LENGTH) != "1") {
            return p.fail("expected 'pfx 1' first");
        }
        has_header = true;
    }
    if (!has_header) return p.fail("empty preset");
    return !p.chain.passes.empty() || p.fail("no passes");
}

bool check_passes(PfxChain& chain, std::string& error) {
    for (const PfxPass& pass : chain.passes)
        if (pass.shader.empty()) {
            error = "pass '" + pass.name + "' has no shader";
            return false;
        }
    for (const PfxPass& pass : chain.passes)
        if (pass.screened && &pass != &chain.passes.back()) {
            error = "pass '" + pass.name + "': only the last pass may blend";
            return false;
        }
    chain.passes.back().scale = 1;
    chain.passes.back().reruns = true;
    return true;
}

} // namespace

// --- Chains ---

bool pfx_chain_parse(const std::string& text, const std::string& name, PfxShaderLoader loader, const std::string& folder,
                     PfxChain& chain, std::string& error) {
    chain = {};
    chain.name = name.substr(0, NAME_LENGTH);
    error.clear();
    Parser parser = {text, loader, folder, chain, error};
    if (read_lines(parser) && check_passes(chain, error)) return true;
    chain = {};
    return false;
}

static bool read_source(const std::string& path, std::string& text, std::string& error) {
    const i64 size = file_size(path);
    if (size > i64(LARGEST_FILE))
        error = "'" + path + "' too large";
    else if (read_text_file(path, text, LARGEST_FILE) != FileRead::ok)
        error = "cannot open '" + path + "'";
    else
        return true;
    return false;
}

bool pfx_chain_load_file(const std::string& path, PfxChain& chain, std::string& error) {
    chain = {};
    std::string text;
    if (!read_source(path, text, error)) return false;
    const size_t separator = path.find_last_of("/\\");
    const std::string folder = separator == std::string::npos ? "" : path.substr(0, separator);
    return pfx_chain_parse(text, path, pfx_file_loader, folder, chain, error);
}

bool pfx_chain_builtin(const std::string& name, PfxChain& chain, std::string& error) {
    if (const char* text = pfx_builtin_preset(name)) return pfx_chain_parse(text, name, pfx_builtin_only, "", chain, error);
    chain = {};
    error = "unknown preset '" + name + "'";
    return false;
}

int pfx_chain_set_uniform(PfxChain& chain, const std::string& name, int count, const float* values) {
    int changed = 0;
    for (PfxPass& pass : chain.passes)
        for (PfxUniform& u : pass.uniforms) {
            if (u.name != name) continue;
            u.count = std::clamp(count, 1, 4);
            std::copy_n(values, u.count, u.values);
            changed++;
        }
    return changed;
}

// --- Shaders ---

constexpr char BUILTIN[] = "builtin:";

static bool is_builtin(const std::string& argument) { return argument.starts_with(BUILTIN); }

bool pfx_builtin_only(const std::string& argument, const std::string&, std::string& shader, std::string& error) {
    if (!is_builtin(argument)) {
        error = "built-in presets take built-in shaders only: '" + argument + "'";
        return false;
    }
    const std::string name = argument.substr(sizeof BUILTIN - 1);
    const char* text = pfx_builtin_shader(name);
    if (text)
        shader = text;
    else
        error = "unknown built-in shader '" + name + "'";
    return text != nullptr;
}

static bool is_absolute(const std::string& path) {
    return path[0] == '/' || path[0] == '\\' || (path.size() > 1 && path[1] == ':');
}

bool pfx_file_loader(const std::string& argument, const std::string& folder, std::string& shader, std::string& error) {
    if (is_builtin(argument)) return pfx_builtin_only(argument, folder, shader, error);
    const bool beside = !is_absolute(argument) && !folder.empty();
    return read_source(beside ? folder + "/" + argument : argument, shader, error);
}

std::string pfx_pass_program(const PfxPass& pass) {
    std::string text = "#version 330\n"
                       "in vec2 v_uv; out vec4 o;\n"
                       "uniform vec2 u_rcp; uniform vec2 u_size; uniform ivec2 u_org;\n"
                       "uniform float u_time; uniform vec4 u_proj;\n";
    for (const PfxInput& input : pass.inputs) text += "uniform sampler2D " + input.sampler + ";\n";
    // Uniforms that the shader declares itself aren't declared twice.
    static constexpr const char* TYPES[] = {"float", "vec2", "vec3", "vec4"};
    for (const PfxUniform& u : pass.uniforms) {
        const std::string declaration = std::string(TYPES[u.count - 1]) + " " + u.name + ";";
        if (pass.shader.find(declaration) == std::string::npos) text += "uniform " + declaration + "\n";
    }
    return text + "#line 1\n" + pass.shader; // makes errors refer to the lines of the shader's own file
}

#include "tools/make_disc/layout.h"

#include <fstream>
#include <stdexcept>

namespace {

// Splits a line at blanks, except within double quotes. '#' starts a comment.
std::vector<std::string> split(const std::string& line) {
    std::vector<std::string> words;
    bool quoted = false, in_word = false;
    for (const char c : line) {
        const bool blank = c == ' ' || c == '\t' || c == '\r';
        if (!quoted && c == '#' && !in_word) break;
        if (!quoted && blank) {
            in_word = false;
            continue;
        }
        if (!in_word) words.emplace_back();
        in_word = true;
        if (c == '"')
            quoted = !quoted;
        else
            words.back() += c;
    }
    return words;
}

} // namespace

void LayoutLine::fail(const std::string& why) const { throw std::runtime_error(place_ + ": " + why); }

std::string LayoutLine::text(const std::string& name, const std::string& otherwise) {
    const auto found = settings_.extract(name);
    return found ? found.mapped() : otherwise;
}

double LayoutLine::number(const std::string& name, double otherwise, double least, double most) {
    const std::string value = text(name);
    if (value.empty()) return otherwise;
    size_t used = 0;
    double result = 0;
    try {
        result = std::stod(value, &used);
    } catch (const std::logic_error&) {
    }
    if (used != value.size() || !(result >= least && result <= most)) fail(name + "=" + value + " is invalid");
    return result;
}

void LayoutLine::expect_words(size_t least, size_t most) const {
    if (words.size() < least) fail("\"" + keyword + "\" needs more arguments");
    if (words.size() > most) fail("unexpected \"" + words[most] + "\"");
}

void LayoutLine::expect_no_more_settings() const {
    if (!settings_.empty()) fail("\"" + keyword + "\" has no setting " + settings_.begin()->first);
}

std::vector<LayoutLine> read_layout(const std::filesystem::path& file) {
    std::vector<LayoutLine> lines;
    std::ifstream stream(file);
    std::string text;
    for (int number = 1; std::getline(stream, text); number++) {
        const std::vector<std::string> words = split(text);
        if (words.empty()) continue;
        LayoutLine& line = lines.emplace_back();
        line.place_ = file.filename().string() + ":" + std::to_string(number);
        line.keyword = words[0];
        for (size_t i = 1; i < words.size(); i++) {
            const size_t equals = words[i].find('=');
            if (equals == std::string::npos)
                line.words.push_back(words[i]);
            else
                line.settings_[words[i].substr(0, equals)] = words[i].substr(equals + 1);
        }
    }
    return lines;
}

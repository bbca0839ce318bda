// Reads the lines of a "disc.layout". Each line has a keyword, more words, and settings in the form name=value.
#pragma once

#include <filesystem>
#include <map>
#include <string>
#include <vector>

class LayoutLine {
public:
    std::string keyword;
    std::vector<std::string> words; // the words after the keyword

    // Returns a setting's value, or `otherwise` if the line doesn't have it. Throws if it is out of bounds.
    double number(const std::string& name, double otherwise, double least, double most);
    std::string text(const std::string& name, const std::string& otherwise = {});
    // These functions throw std::runtime_error if the line has too many or too few words, or settings that nothing has read.
    void expect_words(size_t least, size_t most) const;
    void expect_no_more_settings() const;
    [[noreturn]] void fail(const std::string& why) const;

private:
    friend std::vector<LayoutLine> read_layout(const std::filesystem::path& file);
    std::string place_; // such as "disc.layout:3"
    std::map<std::string, std::string> settings_;
};

// Returns the lines of the file, or none if there is no such file.
std::vector<LayoutLine> read_layout(const std::filesystem::path& file);

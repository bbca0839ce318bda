// Compares commands of the geometry engine with recordings from a real console. Each recording has the registers before a
// command, the command, and all 64 registers after it.
#include "runtime/gte/gte.h"

#include <gtest/gtest.h>

#include <array>
#include <filesystem>
#include <sstream>
#include <zlib.h>

namespace {

using Registers = std::array<u32, 64>; // data registers, followed by control registers

bool parse(std::istream& in, Registers& out) {
    std::string word;
    if (!(in >> word)) return false;
    std::istringstream list(word);
    list >> std::hex;
    for (size_t i = 0; i < out.size(); i++) {
        if (i && list.get() != ',') return false;
        if (!(list >> out[i])) return false;
    }
    return list.peek() == EOF;
}

std::string difference(const Registers& got, const Registers& want) {
    std::ostringstream text;
    text << std::hex;
    for (size_t i = 0; i < got.size(); i++)
        if (got[i] != want[i])
            text << "\n  " << (i < 32 ? "data " : "control ") << std::dec << i % 32 << std::hex << ": " << got[i]
                 << ", console " << want[i];
    return text.str();
}

Registers run(u32 command, const Registers& before) {
    CPUState cpu{};
    for (u32 i = 0; i < 32; i++) gte_write_data(&cpu, i, before[i]);
    for (u32 i = 0; i < 32; i++) gte_write_ctrl(&cpu, i, before[32 + i]);
    gte_execute(&cpu, command);
    Registers after;
    for (u32 i = 0; i < 32; i++) after[i] = gte_read_data(&cpu, i);
    for (u32 i = 0; i < 32; i++) after[32 + i] = gte_read_ctrl(&cpu, i);
    return after;
}

TEST(GteVectors, EveryRegisterAgreesWithTheConsole) {
    const std::string path = std::filesystem::path(__FILE__).parent_path() / "data/gte_vectors.txt.gz";
    const gzFile packed = gzopen(path.c_str(), "rb");
    ASSERT_TRUE(packed) << "cannot read " << path;
    std::string text(1 << 20, '\0');
    text.resize(size_t(std::max(gzread(packed, text.data(), unsigned(text.size())), 0)));
    gzclose(packed);
    std::istringstream file(text);
    int rows = 0, number = 0;
    for (std::string line; std::getline(file, line);) {
        number++;
        if (line.empty() || line[0] == '#') continue;
        std::istringstream in(line);
        std::string name;
        u32 command;
        Registers before, after;
        ASSERT_TRUE(in >> name >> std::hex >> command && parse(in, before) && parse(in, after))
            << "line " << number << " is damaged";
        rows++;
        const std::string wrong = difference(run(command, before), after);
        EXPECT_TRUE(wrong.empty()) << "line " << number << ", " << name << wrong;
    }
    EXPECT_GT(rows, 0) << "no commands in " << path;
}

} // namespace

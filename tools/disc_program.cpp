// disc_program IMAGE FOLDER: copies the program that a disc boots to a folder, and prints its name.
#include "platform/files.h"
#include "runtime/disc/disc_path.h"
#include "runtime/disc/iso_reader.h"
#include "runtime/host/boot_program.h"

#include <cstdio>

int main(int argc, char** argv) {
    if (argc != 3) return fputs("disc_program IMAGE FOLDER\n", stderr), 2;
    const std::filesystem::path image = PSXTovelV4::resolve_disc_path(argv[1]).mount_path;
    const BootProgram program = find_boot_program(image);
    PS1::ISOReader disc;
    if (program.file.empty() || !disc.Open(image)) return fprintf(stderr, "%s: no disc that boots a program\n", argv[1]), 1;
    std::vector<u8> bytes(disc.GetFileSize(program.file));
    const std::string name = program.file.substr(program.file.find_last_of("/\\") + 1);
    std::string error = "it can't be read from the disc";
    if (disc.ReadFile(program.file, bytes.data(), bytes.size()) != bytes.size() ||
        !write_file_atomic(std::string(argv[2]) + "/" + name, bytes.data(), bytes.size(), &error))
        return fprintf(stderr, "%s: %s\n", name.c_str(), error.c_str()), 1;
    puts(name.c_str());
}

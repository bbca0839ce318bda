// The program that players start.
#include "runtime/host/program/start_steps.h"

int main(int argc, char** argv) { return run_program(argc, argv); }

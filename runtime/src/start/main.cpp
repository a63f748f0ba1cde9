/*
 * Hands the arguments to RuntimeMain, whose result becomes the exit code.
 */
#include "start/runtime_main.h"

int main(int argc, char** argv) { return RuntimeMain(argc, argv); }

// The recorder: one process for each recording. All of it stands in its library.
#include "recorder/takebox_av/takebox_av.h"

int main(int argc, char** argv) { return takebox_av_program(argc, argv); }

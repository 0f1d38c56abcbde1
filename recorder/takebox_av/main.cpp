// The recorder. All of it stands in its library, whose functions the readers that it loads call too.
#include "recorder/takebox_av/takebox_av.h"

int main(int argc, char** argv) { return takebox_av_program(argc, argv); }

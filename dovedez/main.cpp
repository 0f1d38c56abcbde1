// The driver of the volume controller on the I/O port: one program, and one process for each subcommand.
#include "dovedez/main/personalities.h"
#include "dovedez/utils/systemd.h"

int main(int argc, char** argv) {
  const dovedez::main::Options options = dovedez::main::parse_args_or_exit(argc, argv);
  dovedez::main::init_logging(options);
  dovedez::utils::take_notify_socket();
  return dovedez::main::block_on(options);
}

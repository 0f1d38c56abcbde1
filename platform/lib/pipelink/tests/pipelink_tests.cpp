#include <csignal>
#include <fcntl.h>
#include <gmock/gmock.h>
#include <sys/stat.h>

#include "base/file_descriptor.h"
#include "base/files.h"
#include "base/tests/support.h"
#include "glib_support/error.h"
#include "glib_support/handles.h"
#include "platform/lib/pipelink/pipelink.h"

namespace {

using namespace std::string_literals;
using testing::ElementsAre;

class Pipelink : public testing::Test {
 protected:
  Pipelink() {
    std::signal(SIGPIPE, SIG_IGN);
    for (const auto& fifo : {out, in}) mkfifo(fifo.c_str(), 0600);
  }

  void open_link() {
    const auto note = [](pipelink*, GVariant* given, int type, void* self, const GError* error) {
      const glib_support::Variant payload(given);
      const glib_support::Text text(given ? g_variant_print(given, false) : g_strdup("-"));
      static_cast<Pipelink*>(self)->heard.push_back(error ? "error" : std::to_string(type) + text.get());
    };
    link.reset(pipelink_open(out.c_str(), in.c_str(), note, this, 0, 0, error));
  }

  void connect() {
    peer_in = base::FileDescriptor(open(out.c_str(), O_RDONLY | O_NONBLOCK));
    open_link();
    peer_out = base::FileDescriptor(open(in.c_str(), O_WRONLY));
  }

  void peer_sends(const std::string& bytes) {
    EXPECT_TRUE(base::write_all(peer_out.get(), bytes));
    deliver();
  }
  void deliver() {
    while (g_main_context_iteration(nullptr, false)) continue;
  }

  const base::TemporaryDirectory folder;
  const std::string out = folder / "out", in = folder / "in";
  const std::string limits = "\5\0\0\0\3\0\0\0\4\0\0\0(u)\7\0\0\0"s, stop = "\1\0\0\0\0\0\0\0\0\0\0\0"s;
  base::FileDescriptor peer_in, peer_out;
  base::Owned<pipelink, pipelink_close> link;
  glib_support::ErrorOut error;
  std::vector<std::string> heard;
};

TEST_F(Pipelink, MessagesInPiecesAndThePeersLastWords) {
  connect();
  for (char byte : limits) peer_sends({byte});
  EXPECT_TRUE(base::write_all(peer_out.get(), stop));
  peer_in = {};
  deliver();
  EXPECT_THAT(heard, ElementsAre("5(7,)", "1-", "error"));
  EXPECT_FALSE(pipelink_write_gvariant(link.get(), nullptr, 1, error));
}

TEST_F(Pipelink, NonsenseEndsIt) {
  connect();
  peer_sends("\5\0\0\0\2\0\0\0\0\0\0\0(u"s + stop);
  peer_sends(stop);
  EXPECT_THAT(heard, ElementsAre("error"));
}

TEST_F(Pipelink, NeverWaitsForEver) {
  open_link();
  EXPECT_FALSE(link);
  connect();
  while (pipelink_write_gvariant(link.get(), g_variant_new("(u)", 7), 5, error)) continue;
  std::string first(limits.size(), ' ');
  EXPECT_EQ(read(peer_in.get(), first.data(), first.size()), first.size());
  EXPECT_EQ(first, limits);
}

}  // namespace

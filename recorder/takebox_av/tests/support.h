// What the recorder's tests share: packets and stream settings made by hand.
#pragma once

#include <cstdint>
#include <map>
#include <string>

#include "glib_support/handles.h"
#include "recorder/readers/readerkit/packet.h"

namespace recorder {

inline constexpr std::int64_t second = 1'000'000;

struct PacketShape {
  std::int64_t time = 0, duration = second;
  int stream = 0, size = 100;
  bool key = true;
  std::int64_t wall_clock = 0;
};

inline Packet packet_of(PacketShape shape) {
  Packet packet(av_packet_alloc());
  av_new_packet(packet.get(), shape.size);
  std::fill_n(packet->data, shape.size, 'a');
  packet->pts = packet->dts = shape.time;
  packet->duration = shape.duration;
  packet->stream_index = shape.stream;
  packet->flags = shape.key ? AV_PKT_FLAG_KEY : 0;
  packet->pos = shape.wall_clock;
  return packet;
}

inline glib_support::HashTable settings_of(std::map<std::string, std::string> settings) {
  if (settings.contains("extradata")) settings["extradatasize"] = std::to_string(settings["extradata"].size());
  glib_support::HashTable table(g_hash_table_new_full(g_str_hash, g_str_equal, g_free, g_free));
  for (const auto& [key, value] : settings) {
    g_hash_table_insert(table.get(), g_strdup(key.c_str()), g_memdup2(value.c_str(), value.size() + 1));
  }
  return table;
}

}  // namespace recorder

#include "recorder/takebox_av/encryption/segment_encryptor.h"

#include <algorithm>
#include <bit>

namespace recorder {
namespace {

namespace tfhd {
constexpr std::uint32_t description_index = 0x2, default_duration = 0x8, default_size = 0x10, base_is_moof = 0x20000;
}
namespace trun {
constexpr std::uint32_t data_offset = 0x1, first_flags = 0x4, duration = 0x100, size = 0x200, per_sample = 0xf00;
constexpr std::size_t data_offset_at = 8;
}  // namespace trun

// Each of these flags stands for a field of four bytes.
std::size_t field_bytes(std::uint32_t flags) { return 4 * std::popcount(flags); }

std::uint32_t default_sample_size(const Box& header, std::uint32_t of_track) {
  if (!(header.flags() & tfhd::default_size)) return of_track;
  return header.body.get(8 + field_bytes(header.flags() & (tfhd::description_index | tfhd::default_duration)));
}

// Calls `visit` with each sample's offset from the start of the "moof" and its size.
void for_each_sample(const Box& run, std::uint32_t default_size, auto visit) {
  const std::uint32_t flags = run.flags();
  if (!(flags & trun::data_offset)) throw UnfitBox("a run has no offset");
  std::size_t offset = run.body.get(trun::data_offset_at);
  std::size_t size_at = 8 + field_bytes(flags & (trun::data_offset | trun::first_flags | trun::duration));
  for (std::uint32_t left = run.body.get(4); left > 0; --left, size_at += field_bytes(flags & trun::per_sample)) {
    const std::uint32_t size = flags & trun::size ? run.body.get(size_at) : default_size;
    visit(offset, size);
    offset += size;
  }
}

void move_runs(const Box& moof, std::uint32_t by) {
  for (const Box& traf : boxes_in(moof.body.from(0))) {
    if (traf.type != "traf") continue;
    for (const Box& run : boxes_in(traf.body.from(0))) {
      if (run.type == "trun") run.body.set(trun::data_offset_at, run.body.get(trun::data_offset_at) + by);
    }
  }
}

// The index that stands before a fragment has one reference, to it.
void lengthen_reference(const Box& sidx, std::uint32_t by) {
  const std::size_t count_at = sidx.version() == 0 ? 22 : 30;
  if (sidx.body.get<std::uint16_t>(count_at) != 1) throw UnfitBox("an index names several fragments");
  sidx.body.set(count_at + 2, sidx.body.get(count_at + 2) + by);
}

std::optional<NalLayout> nal_layout(const Box& entry) {
  constexpr std::size_t visual_fields = 78;
  for (const Box& box : boxes_in(entry.body.from(visual_fields))) {
    if (box.type == "avcC") return NalLayout{(box.body.get<std::uint8_t>(4) & 3u) + 1, 1};
    if (box.type == "hvcC") return NalLayout{(box.body.get<std::uint8_t>(21) & 3u) + 1, 2};
  }
  return std::nullopt;
}

}  // namespace

SegmentEncryptor::SegmentEncryptor(SampleCipher cipher, const Key& key_id, Bytes pssh_boxes)
    : cipher_(std::move(cipher)), key_id_(key_id), pssh_boxes_(std::move(pssh_boxes)) {}

std::expected<void, std::string> SegmentEncryptor::encrypt(std::span<std::uint8_t> clear, std::uint64_t position,
                                                           const Write& write) try {
  Bytes out;  // all but the samples, which are not worth a copy
  BoxWriter writer(out);
  std::vector<std::pair<std::size_t, std::size_t>>
      indexes;  // place and size in `out` of those that await their fragment
  const std::vector<Box> boxes = boxes_in(clear);
  for (auto box = boxes.begin(); box != boxes.end(); ++box) {
    if (box->type == "moov") {
      const std::size_t before = out.size();
      write_header_box(*box, writer);
      growth_ += out.size() - before - box->whole.size();
    } else if (box->type == "moof") {
      const Box& moof = *box;
      if (++box == boxes.end() || box->type != "mdat") throw UnfitBox("a fragment has no samples");
      const std::uint64_t moof_position = position + (moof.whole.data() - clear.data());
      moved_to_[moof_position] = moof_position + growth_;
      const std::uint32_t growth = write_fragment(moof, *box, out);
      for (auto [at, size] : indexes) lengthen_reference(box_in(Fields(out).part(at, size), "sidx"), growth);
      indexes.clear();
      growth_ += growth;
      write(out);
      write(box->whole);
      out.clear();
    } else {
      if (box->type == "mdat") throw UnfitBox("samples outside a fragment");
      if (box->type == "mfra") mend_random_access(*box);
      if (box->type == "sidx") indexes.emplace_back(out.size(), box->whole.size());
      writer.bytes(box->whole);
    }
  }
  write(out);
  return {};
} catch (const std::runtime_error& error) {
  return std::unexpected(error.what());
}

void SegmentEncryptor::write_header_box(const Box& box, BoxWriter& out) {
  if (box.type == "tkhd") described_ = &tracks_[box.body.get(box.version() == 0 ? 12 : 20)];
  if (box.type == "vmhd") describes_video_ = true;
  if (box.type == "smhd") describes_video_ = false;
  if (box.type == "trex") tracks_[box.body.get(4)].default_sample_size = box.body.get(16);
  if (box.type == "stsd") {
    return out.box(box.type, [&] {
      out.bytes(box.body.part(0, 8));
      for (const Box& entry : boxes_in(box.body.from(8))) write_sample_entry(entry, out);
    });
  }
  constexpr std::array<std::string_view, 6> containers{"moov", "mvex", "trak", "mdia", "minf", "stbl"};
  if (std::ranges::find(containers, box.type) == containers.end()) return out.bytes(box.whole);
  out.box(box.type, [&] {
    for (const Box& child : boxes_in(box.body.from(0))) write_header_box(child, out);
    if (box.type == "moov") out.bytes(pssh_boxes_);
  });
}

void SegmentEncryptor::write_sample_entry(const Box& entry, BoxWriter& out) {
  if (!described_) throw UnfitBox("a sample entry outside a track");
  if (describes_video_) described_->layout = nal_layout(entry);
  out.box(describes_video_ ? "encv" : "enca", [&] {
    out.bytes(entry.body.from(0));
    out.box("sinf", [&] {
      out.box("frma", [&] { out.text(entry.type); });
      out.box("schm", [&] {
        out.number(0);
        out.text("cenc");
        out.number(0x10000);  // the scheme's version, 1.0
      });
      out.box("schi", [&] {
        out.box("tenc", [&] {
          out.number(0);
          out.number(1 << 8 | SampleCipher::vector_size);  // every sample is protected
          out.bytes(key_id_);
        });
      });
    });
  });
}

std::uint32_t SegmentEncryptor::write_fragment(const Box& moof, const Box& mdat, Bytes& out) {
  BoxWriter writer(out);
  const std::size_t moof_at = out.size();
  std::size_t encrypted = 0;
  writer.box("moof", [&] {
    for (const Box& child : boxes_in(moof.body.from(0))) {
      if (child.type == "traf") {
        writer.box("traf", [&] { encrypted += write_track_fragment(child, moof, mdat, moof_at, out); });
      } else {
        writer.bytes(child.whole);
      }
    }
  });
  if (encrypted != mdat.body.size()) throw UnfitBox("a fragment holds more than its samples");
  const std::uint32_t growth = out.size() - moof_at - moof.whole.size();
  move_runs(box_in(Fields(out).from(moof_at), "moof"), growth);
  return growth;
}

// Encrypts the track's samples where they lie, and returns the sum of their sizes.
std::size_t SegmentEncryptor::write_track_fragment(const Box& traf, const Box& moof, const Box& mdat,
                                                   std::size_t moof_at, Bytes& out) {
  const Box header = box_in(traf.body.from(0), "tfhd");
  const auto track = tracks_.find(header.body.get(4));
  if (track == tracks_.end() || !(header.flags() & tfhd::base_is_moof)) throw UnfitBox("a track fragment is unknown");
  const auto& [layout, sample_size] = track->second;

  Bytes entries, entry_sizes;
  BoxWriter entry_writer(entries);
  const std::size_t samples_at = mdat.body.from(0).data() - moof.whole.data();
  std::size_t encrypted = 0;
  for (const Box& run : boxes_in(traf.body.from(0))) {
    if (run.type != "trun") continue;
    for_each_sample(run, default_sample_size(header, sample_size), [&](std::size_t offset, std::size_t size) {
      const std::size_t before = entries.size();
      cipher_.encrypt(mdat.body.part(offset - samples_at, size), layout, entry_writer);
      entry_sizes.push_back(entries.size() - before);
      encrypted += size;
    });
  }

  BoxWriter writer(out);
  writer.bytes(traf.body.from(0));
  writer.box("saiz", [&] {
    writer.number(0);
    writer.number<std::uint8_t>(layout ? 0 : SampleCipher::vector_size);  // the size of all entries, if they have one
    writer.number(entry_sizes.size());
    if (layout) writer.bytes(entry_sizes);
  });
  writer.box("saio", [&] {
    constexpr std::size_t to_first_entry = 4 + 16;  // this field, and the head of "senc"
    writer.number(0);
    writer.number(1);
    writer.number(writer.position() + to_first_entry - moof_at);
  });
  writer.box("senc", [&] {
    constexpr std::uint32_t has_subsamples = 2;
    writer.number(layout ? has_subsamples : 0);
    writer.number(entry_sizes.size());
    writer.bytes(entries);
  });
  return encrypted;
}

void SegmentEncryptor::mend_random_access(const Box& mfra) const {
  for (const Box& tfra : boxes_in(mfra.body.from(0))) {
    if (tfra.type != "tfra") continue;
    // An entry: time and position with 64 bits each, then three numbers of one byte.
    constexpr std::size_t entries_at = 16, entry_size = 19, position_at = 8;
    if (tfra.version() != 1 || tfra.body.get(8) != 0) throw UnfitBox("a random access table has another form");
    for (std::size_t entry = 0; entry < tfra.body.get(12); ++entry) {
      const std::size_t at = entries_at + entry * entry_size + position_at;
      const auto moved = moved_to_.find(tfra.body.get<std::uint64_t>(at));
      if (moved == moved_to_.end()) throw UnfitBox("a random access table names no fragment");
      tfra.body.set<std::uint64_t>(at, moved->second);
    }
  }
}

}  // namespace recorder

// The site as its file said at one moment, with its records found by id. An index is made when it is first asked, so a
// reader pays only for what it uses. Belongs to the task that read it; pointers into it last as long as it does, also
// across a move.
#pragma once

#include <optional>
#include <span>
#include <string>
#include <unordered_map>
#include <vector>

#include "zoa-edge-api/records/errors.h"
#include "zoa-edge-api/records/site_records.h"

namespace zoa_edge_api {

// Tells one content of a file from the next.
struct FileStamp {
  std::uint64_t inode;
  std::int64_t size, seconds, nanoseconds;  // of the last change

  bool operator==(const FileStamp&) const = default;
};
std::optional<FileStamp> stamp_of(const std::string& path);

class AudioSite : public AudioSiteData {
 public:
  explicit AudioSite(AudioSiteData data) : AudioSiteData(std::move(data)) {}
  AudioSite(AudioSite&&) = default;
  AudioSite& operator=(AudioSite&&) = default;

  std::optional<FileStamp> stamp;  // from before the reading

  // Each gives the first in the file's order, or null.
  const Device* device(const Uuid& id) const;
  const Zone* zone(const Uuid& id) const;
  const Source* source(const Uuid& id) const;
  const ExternalSource* external_source(const Uuid& id) const;
  const SourceSelection* source_selection(const Uuid& id) const;
  const DestinationConfig* destination_config(const Uuid& id) const;
  const ClassSetting* class_setting(const Uuid& id) const;
  const SourceSelection* selection_of_source(const Uuid& source) const;

  std::span<const Source* const> sources_of_device(const Uuid& device) const;  // in the file's order

 private:
  template <class T>
  using Index = std::unordered_map<Uuid, const T*>;

  mutable Index<Device> devices_;
  mutable Index<Zone> zones_;
  mutable Index<Source> sources_;
  mutable Index<ExternalSource> external_sources_;
  mutable Index<SourceSelection> source_selections_, selections_by_source_;
  mutable Index<DestinationConfig> destination_configs_;
  mutable Index<ClassSetting> class_settings_;
  mutable std::unordered_map<Uuid, std::vector<const Source*>> sources_by_device_;
};

// Reads the file anew; a few milliseconds for a large site, on the caller's thread.
Result<AudioSite> read_audio_site_file(const std::string& path);

}  // namespace zoa_edge_api

#include "trackvault/tk_shared/content_error.h"

namespace trackvault::tk_shared {

using audio_common::ApiErrorKind;

namespace {

ApiError invalid_parameters(std::string reason, std::string message, json::Object extra = {}) {
  return {ApiErrorKind::InvalidParameters, std::move(reason), std::move(message), std::move(extra)};
}
ApiError invalid_state(std::string reason, std::string message, json::Object extra = {}) {
  return {ApiErrorKind::InvalidState, std::move(reason), std::move(message), std::move(extra)};
}

json::Object at(StorageLocation location) { return {{"storageLocation", json::value(location)}}; }

}  // namespace

ApiError incompatible_tags_error(const TagSelection& tracklist_tags, const TagSelection& track_tags) {
  const std::string tracklist = tracklist_tags.debug_text();
  const std::string track = track_tags.debug_text();
  // The message quotes what is quoted already; the extra members hold it as it is.
  return invalid_parameters("IncompatibleTags",
                            fmt::format("tracklist and track have incompatible {} and {} respectively",
                                        json::compact(tracklist), json::compact(track)),
                            {{"tracklistTag", tracklist}, {"trackTag", track}});
}

ApiError invalid_multipart_upload_error(std::string_view message) {
  return invalid_parameters("InvalidMultipartUpload", fmt::format("Error while uploading file, message: {}", message));
}

ApiError io_error(std::string_view message) {
  return invalid_state("IOError", fmt::format("Error while doing disk IO: {}", message));
}

ApiError already_external_error() {
  return invalid_state("AlreadyExternal", "Storage location is already set to External.");
}

ApiError storage_available_but_tampered_error(StorageLocation location) {
  return invalid_state("StorageAvailableButTampered",
                       "Storage is available, but has been tampered with. A file has been deleted without going "
                       "through trackvault API, which is forbidden.",
                       at(location));
}

ApiError storage_not_available_error(std::string_view message, StorageLocation location) {
  return invalid_state("StorageNotAvailable", fmt::format("Error while attempting to access storage: {}", message),
                       at(location));
}

ApiError not_enough_storage_space_error(std::string_view message, StorageLocation location) {
  return invalid_state("NotEnoughStorageSpace", fmt::format("Error while attempting to write storage: {}", message),
                       at(location));
}

ApiError id_already_in_use_error(std::string_view id, std::string_view resource_type) {
  return invalid_state("IdAlreadyInUse",
                       fmt::format("The id: {}, is already in used by a resource of type: {}", id, resource_type));
}

ApiError invalid_source_name_error(std::string_view id) {
  return invalid_parameters("InvalidSourceName",
                            fmt::format("The id: {}, is invalid. It must contain only [a-zA-Z0-9] and must have "
                                        "length in interval [1,30] inclusive.",
                                        id));
}

ApiError malformed_uuid_error(std::string_view id) {
  return invalid_parameters("MalformedUuid", fmt::format("The id: {} is malformed and cannot be parsed as uuid.", id));
}

ApiError unsupported_parameter_combination_error() {
  return invalid_parameters("UnsupportedParameterCombination",
                            "It's not allowed to add content to libraries. Libraries automatically contain all tracks "
                            "with matching tags. Check api doc for more information.");
}

ApiError invalid_tracklist_tags_error(std::string_view message) {
  return invalid_parameters("InvalidTracklistTags", std::string(message));
}

ApiError invalid_center_content_error(std::string_view message) {
  return invalid_parameters("InvalidCenterContent", std::string(message));
}

ApiError center_content_download_error(std::string_view message) {
  return invalid_state("CenterContentDownloadError", std::string(message));
}

}  // namespace trackvault::tk_shared

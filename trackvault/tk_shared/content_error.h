// The store's own errors, each as the API error that its clients see. The reason is the name in front of
// "_error": `id_already_in_use_error` gives "IdAlreadyInUse".
#pragma once

#include <string_view>

#include "audio_common/api_error.h"
#include "trackvault/tk_shared/storage_location.h"
#include "trackvault/tk_shared/tags.h"

namespace trackvault::tk_shared {

using audio_common::ApiError;

ApiError incompatible_tags_error(const TagSelection& tracklist_tags, const TagSelection& track_tags);
ApiError invalid_multipart_upload_error(std::string_view message);
ApiError io_error(std::string_view message);
ApiError already_external_error();
ApiError storage_available_but_tampered_error(StorageLocation location);
ApiError storage_not_available_error(std::string_view message, StorageLocation location);
ApiError not_enough_storage_space_error(std::string_view message, StorageLocation location);
ApiError id_already_in_use_error(std::string_view id, std::string_view resource_type);
ApiError invalid_source_name_error(std::string_view id);
ApiError malformed_uuid_error(std::string_view id);
ApiError unsupported_parameter_combination_error();
ApiError invalid_tracklist_tags_error(std::string_view message);
ApiError invalid_center_content_error(std::string_view message);
ApiError center_content_download_error(std::string_view message);

}  // namespace trackvault::tk_shared

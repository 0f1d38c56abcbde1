#include "trackvault/tk_webserver/upload.h"

#include <algorithm>
#include <fcntl.h>
#include <unistd.h>

#include "audio_common/logging.h"
#include "base/files.h"
#include "base/text.h"
#include "http/multipart.h"
#include "json/utf8.h"
#include "trackvault/storage/reserved_folder.h"

namespace trackvault::tk_webserver {

namespace {

using namespace storage;
using audio_common::blocking;
using base::FileDescriptor;
using http::Refusal;

// Why the store takes nothing, in words for the person who uploads.
ApiError error_of(const UploadDirResult& refused) {
  if (const auto* failed = std::get_if<upload_dir::CreateFailed>(&refused)) {
    return io_error(fmt::format("Technical issue: path: {}, message: {}.", failed->path, failed->error));
  }
  const auto* full = std::get_if<upload_dir::NotEnoughSpace>(&refused);
  if (!full) {
    return storage_not_available_error(
        "External storage is unavailable and trackvault is configured to use external storage. This configuration "
        "happens automatically if external storage availibility is detected before first upload. Make sure that "
        "external storage is connected/inserted on the storage web page.",
        StorageLocation::External);
  }
  return not_enough_storage_space_error(
      full->location == StorageLocation::External
          ? "Not enough space available on external storage. It is possible to extend the storage capacity by "
            "replacing the external storage. It is VERY IMPORTANT to copy all files to the new external storage using "
            "a computer before inserting it, and to do it at a time when INTERRUPTION of sound is acceptable."
          : "Not enough space available on internal storage. If the product has external storage capability, it is "
            "possible to acquire more space by inserting external storage, followed by a migrate API call.",
      full->location);
}

// "filename*" is taken as it stands, without its charset.
std::optional<std::string> client_file_name(const http::Headers& part) {
  const auto disposition = part.find("content-disposition");
  if (!disposition || json::valid_utf8(*disposition) != *disposition) return std::nullopt;
  auto extended = http::header_parameter(*disposition, "filename*");
  if (!extended) return http::header_parameter(*disposition, "filename");
  for (const std::string_view charset : {"UTF-8''", "utf-8''"}) {
    if (extended->starts_with(charset)) return extended->substr(charset.size());
  }
  return extended;
}

// Goes into the stored file's name, where it tells the decoder what to expect.
std::string_view safe_extension(std::string_view file_name) {
  const std::size_t dot = file_name.rfind('.');
  if (dot == file_name.npos) return "noext";
  const std::string_view extension = file_name.substr(dot + 1);
  if (extension.size() > 16) return "toolongext";
  return std::ranges::all_of(extension, base::is_letter_or_digit) ? extension : "nonasciialphanum";
}

// The current part's content as a file on the disk; its size.
Task<Result<std::uint64_t>> save_part(http::MultipartReader& parts, const std::string& path) {
  const auto failed = [&](std::error_code cause) {
    return std::unexpected(audio_common::failed_to_save_file_error(path, cause.message()));
  };
  const auto last_error = [] { return std::error_code(errno, std::system_category()); };

  FileDescriptor file;
  std::error_code fault;
  const auto create = [&] {
    file = FileDescriptor(::open(path.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0644));
    if (!file) fault = last_error();
  };
  co_await blocking(create);
  if (fault) co_return failed(fault);

  std::uint64_t size = 0;
  for (;;) {
    const auto content = co_await parts.read();
    if (!content) co_return std::unexpected(invalid_multipart_upload_error(content.error()));
    if (content->empty()) break;
    size += content->size();
    const auto write = [&] { return base::write_all(file.get(), *content); };
    const auto written = co_await blocking(write);
    if (!written) co_return failed(written.error());
  }
  const auto finish = [&] {
    if (::fsync(file.get()) != 0) fault = last_error();
  };
  co_await blocking(finish);
  if (fault) co_return failed(fault);
  co_return size;
}

Task<Result<std::vector<UploadedFile>>> save_parts(http::Request& request, const std::string& folder) {
  const auto boundary = http::header_parameter(request.headers.find("content-type").value_or(""), "boundary");
  if (!boundary) {
    co_return std::unexpected(invalid_multipart_upload_error("No \"boundary\" found in request"));
  }
  http::MultipartReader parts(request.body, *boundary);
  std::vector<UploadedFile> files;
  for (;;) {
    const auto part = co_await parts.next_part();
    if (!part) co_return std::unexpected(invalid_multipart_upload_error(part.error()));
    if (!*part) co_return files;
    auto name = client_file_name(**part);
    if (!name) co_return std::unexpected(audio_common::resource_id_not_found_error("file_name", "uploads"));
    std::string path = fmt::format("{}/{}.{}", folder, text(audio_common::random_uuid()), safe_extension(*name));
    const auto size = co_await save_part(parts, path);
    if (!size) co_return std::unexpected(size.error());
    files.push_back({std::move(*name), std::string(request.parameters[0]), std::move(path), *size});
  }
}

Task<std::expected<std::vector<UploadedTrack>, Refusal>> handle_upload(http::Request& request, TrackStorage& storage) {
  const auto content_type = request.header("content-type");
  if (!content_type) co_return std::unexpected(content_type.error());
  if (!http::MediaType::parse(*content_type)) {
    co_return std::unexpected(Refusal(http::Rejection::Kind::invalid_header, "content-type"));
  }
  const auto length = request.number_header("content-length");
  if (!length) co_return std::unexpected(length.error());

  // For the whole form at once, so that an upload which can't fit fails before it has cost anything.
  const UploadDirResult prepared = storage.prepare_upload(*length);
  const auto* ready = std::get_if<upload_dir::Ready>(&prepared);
  if (!ready) {
    // Who asks before sending hasn't sent anything yet.
    if (!request.headers.find("expect")) co_await request.body.discard();
    co_return std::unexpected(Refusal(error_of(prepared)));
  }
  ReservedFolder folder(storage, ready->path, *length);
  const std::error_code uncreated = co_await folder.create();
  if (uncreated) {
    co_return std::unexpected(Refusal(audio_common::failed_to_save_file_error(folder.path(), uncreated.message())));
  }
  auto files = co_await save_parts(request, folder.path());
  if (!files) co_return std::unexpected(Refusal(std::move(files.error())));
  auto tracks = co_await storage.add_tracks(std::move(*files));
  if (!tracks) co_return std::unexpected(Refusal(std::move(tracks.error())));
  co_return std::move(*tracks);
}

}  // namespace

Task<http::Reply> upload_and_reply(http::Request& request, content_store::Trackvault& store) {
  auto tracks = co_await handle_upload(request, store.track_storage());
  if (tracks) co_return http::json_response(json::compact(*tracks));
  audio_common::log::warn("tk_webserver::routes", "Failed to upload file: {}", debug_text(tracks.error()));
  co_return std::unexpected(std::move(tracks.error()));
}

http::Response upload_test_page() {
  return http::html_response(R"(<!DOCTYPE html>
<html>
  <head>
    <meta charset=utf-8>
    <title>Upload Test</title>
  </head>
  <body>
    <form method="post" enctype="multipart/form-data">
      <input type="file" name="file">
      <input type="submit" value="Submit">
    </form>
  </body>
</html>
)");
}

}  // namespace trackvault::tk_webserver

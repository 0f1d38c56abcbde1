#include "platform/lib/tivan/tivan.h"

#include <cerrno>
#include <cstdlib>
#include <functional>
#include <memory>
#include <numeric>
#include <sys/mman.h>
#include <utility>

#include "base/file_descriptor.h"
#include "platform/lib/tivan/model.h"

struct tivanDevice {
  const char* name;
  bool wants_flat_input = false;
};

struct tivanConnection {
  std::vector<const tivanDevice*> devices;
};

struct tivanModel {
  platform::tivan::Model model;
  const tivanDevice* device;
};

struct tivanTensor {
  base::FileDescriptor file;
  size_t size;
  tivanTensorDims dims;
  tivanTensorPitches pitches;
  bool is_output;
};

struct tivanJobRequest {
  const tivanModel* model;
  const tivanTensor *input, *output;
};

namespace {

constexpr size_t largest_model_file = 64 << 20;
constexpr tivanDevice devices[] = {{"cpu-tflite"},          {"ambarella-cvflow"},       {"n9-dlpu-native", true},
                                   {"dizo-n8-dlpu-native"}, {"google-edge-tpu-tflite"}, {"dizo-n7-gpu-tflite"},
                                   {"mt-dlpu-native"}};

bool is_faulty(const char* name) {
  const char* folder = std::getenv("TIVAN_FAULTS");
  return folder && access((std::string(folder) + '/' + name).c_str(), F_OK) == 0;
}

// Whether the condition fails; the error is set then.
bool refuses(bool condition, const char* message, tivanError** error, int code = EINVAL) {
  if (!condition && error && !*error) *error = new tivanError{code, message};
  return !condition;
}

// The start of every operation.
bool fails(const char* function, bool has_arguments, tivanError** error) {
  return refuses(has_arguments, "Invalid argument", error) || refuses(!is_faulty(function), "Made to fail", error, EIO);
}

size_t elements_in(const tivanTensorDims& dims) {
  return std::accumulate(dims.dims, dims.dims + dims.len, size_t{1}, std::multiplies());
}

tivanTensor** allocate(size_t elements, size_t element_size, bool is_output, size_t* count, tivanError** error) {
  const size_t size = elements * element_size;
  base::FileDescriptor file(memfd_create("tivan-tensor", MFD_CLOEXEC));
  if (refuses(file && ftruncate(file.get(), size) == 0, "No memory file", error, ENOMEM)) return nullptr;
  *count = 1;
  return new tivanTensor* [1] {
    new tivanTensor { std::move(file), size, {{1, elements}, 2}, {{size, size}, 2}, is_output }
  };
}

}  // namespace

void tivanClearError(tivanError** error) {
  if (error) delete std::exchange(*error, nullptr);
}

bool tivanConnect(tivanConnection** connection, tivanError** error) {
  if (fails(__func__, connection, error)) return false;
  *connection = new tivanConnection;
  for (const tivanDevice& device : devices)
    if (!is_faulty(device.name)) (*connection)->devices.push_back(&device);
  return true;
}

bool tivanDisconnect(tivanConnection** connection, tivanError**) {
  if (connection) delete std::exchange(*connection, nullptr);
  return true;
}

const tivanDevice* tivanGetDevice(tivanConnection* connection, const char* name, uint32_t instance,
                                  tivanError** error) {
  if (fails(__func__, connection && name, error)) return nullptr;
  for (const tivanDevice* device : connection->devices)
    if (std::string_view(device->name) == name && instance == 0) return device;
  refuses(false, "No such device", error, ENODEV);
  return nullptr;
}

const tivanDevice* const* tivanListDevices(tivanConnection* connection, size_t* count, tivanError** error) {
  if (fails(__func__, connection && count, error)) return nullptr;
  *count = connection->devices.size();
  return connection->devices.data();
}

const char* tivanGetDeviceName(const tivanDevice* device, tivanError** error) {
  return fails(__func__, device, error) ? nullptr : device->name;
}

tivanModel* tivanLoadModel(tivanConnection* connection, int fd, const tivanDevice* device, int access, const char* name,
                           const tivanParameters*, tivanError** error) {
  if (fails(__func__, connection && device && name && access == TIVAN_ACCESS_PRIVATE, error)) return nullptr;
  std::string text;
  char piece[4096];
  for (ssize_t count; text.size() < largest_model_file && (count = read(fd, piece, sizeof piece)) > 0;)
    text.append(piece, count);
  auto model = platform::tivan::Model::parse(text);
  if (refuses(model.has_value(), "Not a model that this stand-in can compute", error, ENOTSUP)) return nullptr;
  return new tivanModel{std::move(*model), device};
}

void tivanDestroyModel(tivanModel** model) {
  if (model) delete std::exchange(*model, nullptr);
}

tivanTensor** tivanAllocModelInputs(tivanConnection* connection, const tivanModel* model, uint32_t, size_t* count,
                                    const tivanParameters*, tivanError** error) {
  if (fails(__func__, connection && model && count, error)) return nullptr;
  return allocate(model->model.inputs(), sizeof(float), false, count, error);
}

tivanTensor** tivanAllocModelOutputs(tivanConnection* connection, const tivanModel* model, uint32_t, size_t* count,
                                     const tivanParameters*, tivanError** error) {
  if (fails(__func__, connection && model && count, error)) return nullptr;
  return allocate(model->model.outputs(), model->model.output_element_size(), true, count, error);
}

bool tivanDestroyTensors(tivanConnection* connection, tivanTensor*** tensors, size_t count, tivanError** error) {
  if (refuses(connection && tensors && *tensors, "Invalid argument", error)) return false;
  const std::unique_ptr<tivanTensor*[]> list(std::exchange(*tensors, nullptr));
  for (size_t i = 0; i < count; ++i) delete list[i];
  return true;
}

tivanJobRequest* tivanCreateJobRequest(const tivanModel* model, tivanTensor** inputs, size_t input_count,
                                       tivanTensor** outputs, size_t output_count, const tivanParameters*,
                                       tivanError** error) {
  if (fails(__func__, model && inputs && outputs && input_count == 1 && output_count == 1, error)) return nullptr;
  const bool fit = inputs[0]->size == model->model.inputs() * sizeof(float) &&
                   outputs[0]->size == model->model.outputs() * model->model.output_element_size();
  if (refuses(fit, "The tensors do not fit the model", error)) return nullptr;
  return new tivanJobRequest{model, inputs[0], outputs[0]};
}

bool tivanRunJob(tivanConnection* connection, const tivanJobRequest* job, tivanError** error) {
  if (fails(__func__, connection && job, error)) return false;
  const tivanTensor& from = *job->input;
  const bool is_flat = from.dims.len == 1 && from.pitches.len == 0;
  if (refuses(is_flat || !from.is_output || !job->model->device->wants_flat_input, "The input is not flat", error))
    return false;

  std::vector<float> input(from.size / sizeof(float));
  if (refuses(std::cmp_equal(pread(from.file.get(), input.data(), from.size, 0), from.size), "Can't read", error, EIO))
    return false;
  const std::string output = job->model->model.run(input);
  return !refuses(std::cmp_equal(pwrite(job->output->file.get(), output.data(), output.size(), 0), output.size()),
                  "Can't write", error, EIO);
}

void tivanDestroyJobRequest(tivanJobRequest** job) {
  if (job) delete std::exchange(*job, nullptr);
}

const tivanTensorDims* tivanGetTensorDims(const tivanTensor* tensor, tivanError** error) {
  return fails(__func__, tensor, error) ? nullptr : &tensor->dims;
}

bool tivanSetTensorDims(tivanTensor* tensor, const tivanTensorDims* dims, tivanError** error) {
  if (fails(__func__, tensor && dims && dims->len <= TIVAN_MOST_DIMS, error)) return false;
  if (refuses(elements_in(*dims) == elements_in(tensor->dims), "Another number of elements", error)) return false;
  tensor->dims = *dims;
  return true;
}

const tivanTensorPitches* tivanGetTensorPitches(const tivanTensor* tensor, tivanError** error) {
  return fails(__func__, tensor, error) ? nullptr : &tensor->pitches;
}

bool tivanSetTensorPitches(tivanTensor* tensor, const tivanTensorPitches* pitches, tivanError** error) {
  if (fails(__func__, tensor && pitches && pitches->len <= TIVAN_MOST_DIMS, error)) return false;
  tensor->pitches = *pitches;
  return true;
}

bool tivanGetTensorFdSize(const tivanTensor* tensor, size_t* size, tivanError** error) {
  if (fails(__func__, tensor && size, error)) return false;
  *size = tensor->size;
  return true;
}

int tivanGetTensorFd(const tivanTensor* tensor, tivanError** error) {
  return fails(__func__, tensor, error) ? TIVAN_INVALID_FD : tensor->file.get();
}

int64_t tivanGetTensorFdOffset(const tivanTensor* tensor, tivanError** error) {
  return fails(__func__, tensor, error) ? -1 : 0;
}

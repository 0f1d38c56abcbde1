#include "analytics/earnet/stage.h"

#include <functional>
#include <numeric>

namespace analytics::earnet {

Tensors::~Tensors() {
  io_.reset();
  if (handles_) tivanDestroyTensors(connection_, &handles_, count_, ErrorOut());
}

bool Tensors::adopt(tivanConnection* connection, tivanTensor** handles, size_t count) {
  connection_ = connection;
  handles_ = handles;
  count_ = count;
  io_.reset(tensor_io_create(handles, static_cast<int>(count)));
  return io_ || fail("tensor_io_create failed");
}

bool Stage::load(base::FileDescriptor model_file, const char* device_name) {
  model_file_ = std::move(model_file);
  ErrorOut error;
  const tivanDevice* device = tivanGetDevice(connection_, device_name, 0, error);
  if (!device) return fail("Error: could not get device (%d): %s", error.code(), error.message());
  model_.reset(tivanLoadModel(connection_, model_file_.get(), device, TIVAN_ACCESS_PRIVATE, name_, nullptr, error));
  return model_ || fail("Error loading model: %s", error.message());
}

bool Stage::allocate(Tensors& tensors, decltype(tivanAllocModelInputs) function, const char* direction) {
  ErrorOut error;
  size_t count = 0;
  tivanTensor** handles = function(connection_, model_.get(), 0, &count, nullptr, error);
  if (handles) return tensors.adopt(connection_, handles, count);
  return fail("Failed to allocate %s tensors for %s model: (%d): %s", direction, name_, error.code(), error.message());
}

bool Stage::allocate_inputs() { return allocate(inputs_, tivanAllocModelInputs, "input"); }
bool Stage::allocate_outputs() { return allocate(outputs_, tivanAllocModelOutputs, "output"); }

bool Stage::run(const Tensors& inputs) {
  ErrorOut error;
  const auto in = inputs.handles(), out = outputs_.handles();
  if (!job_)
    job_.reset(tivanCreateJobRequest(model_.get(), in.data(), in.size(), out.data(), out.size(), nullptr, error));
  if (!job_) return fail("Could not create jobreq(%d): %s", error.code(), error.message());
  return tivanRunJob(connection_, job_.get(), error) ||
         fail("Unable to run model job on %s(%d): %s", name_, error.code(), error.message());
}

Flattened::Flattened(tivanTensor* tensor) : tensor_(tensor) {
  ErrorOut error;
  if (const tivanTensorDims* dims = tivanGetTensorDims(tensor, error)) {
    dims_ = *dims;
    const tivanTensorDims flat{{std::accumulate(dims->dims, dims->dims + dims->len, size_t{1}, std::multiplies())}, 1};
    if (!tivanSetTensorDims(tensor, &flat, error))
      syslog(LOG_WARNING, "Could not set tivan dim %zu: %s (%d)", flat.dims[0], error.message(), error.code());
  } else {
    fail("Error getting tensor dims: %s (%d)", error.message(), error.code());
  }
  if (const tivanTensorPitches* pitches = tivanGetTensorPitches(tensor, error)) {
    pitches_ = *pitches;
    const tivanTensorPitches none{};
    if (!tivanSetTensorPitches(tensor, &none, error))
      fail("Could not set tivan pitches: %s (%d)", error.message(), error.code());
  } else {
    fail("Error getting tensor pitches: %s (%d)", error.message(), error.code());
  }
}

Flattened::~Flattened() {
  ErrorOut error;
  if (dims_ && !tivanSetTensorDims(tensor_, &*dims_, error))
    fail("Could not RESET tivan dims: %s (%d)", error.message(), error.code());
  if (pitches_ && !tivanSetTensorPitches(tensor_, &*pitches_, error))
    fail("Could not RESET tivan pitches: %s (%d)", error.message(), error.code());
}

}  // namespace analytics::earnet

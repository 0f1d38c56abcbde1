// One model on the inference service, with its tensors. Belongs to a detector, whose connection must outlive it. A
// function that answers false has logged why.
#pragma once

#include <optional>
#include <span>

#include "analytics/earnet/earnet.h"
#include "analytics/earnet/service.h"
#include "base/file_descriptor.h"

namespace analytics::earnet {

class Tensors {
 public:
  Tensors() = default;
  Tensors(const Tensors&) = delete;
  ~Tensors();

  // Takes what the service has allocated.
  bool adopt(tivanConnection* connection, tivanTensor** handles, size_t count);
  bool map() { return tensor_io_map_memory(io_.get()) == 0; }

  std::span<tivanTensor*> handles() const { return {handles_, count_}; }
  tivanTensor* first() const { return handles_[0]; }
  // Of the first one, once it is mapped.
  std::span<std::byte> memory() const {
    return {static_cast<std::byte*>(io_->maps[0].address), static_cast<size_t>(io_->maps[0].size)};
  }

 private:
  tivanConnection* connection_ = nullptr;
  tivanTensor** handles_ = nullptr;
  size_t count_ = 0;
  base::Owned<tensor_io, tensor_io_delete> io_;
};

class Stage {
 public:
  Stage(const char* name, tivanConnection* connection) : name_(name), connection_(connection) {}

  bool load(base::FileDescriptor model_file, const char* device_name);
  bool allocate_inputs();
  bool allocate_outputs();
  // Always with the same inputs: its own, or the outputs of the stage before.
  bool run(const Tensors& inputs);

  Tensors& inputs() { return inputs_; }
  Tensors& outputs() { return outputs_; }

 private:
  bool allocate(Tensors& tensors, decltype(tivanAllocModelInputs) function, const char* direction);

  const char* name_;
  tivanConnection* connection_;
  base::FileDescriptor model_file_;
  Model model_;
  JobRequest job_;
  Tensors outputs_, inputs_;
};

// While it lives, the tensor has one dimension and no pitches. Failures are logged, and change nothing else.
class Flattened {
 public:
  explicit Flattened(tivanTensor* tensor);
  Flattened(const Flattened&) = delete;
  ~Flattened();

 private:
  tivanTensor* tensor_;
  std::optional<tivanTensorDims> dims_;
  std::optional<tivanTensorPitches> pitches_;
};

}  // namespace analytics::earnet

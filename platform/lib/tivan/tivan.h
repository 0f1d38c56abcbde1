/* libtivan: the client of the device's inference service. This stand-in computes in the caller's own process, and only
 * the two tiny kinds of model of model.h; every other file is refused.
 *
 * A connection and what was made through it are used by one thread at a time. A call that fails answers false or NULL
 * and, unless `error` is NULL, leaves an error there, which tivanClearError frees.
 *
 * To make it fail: TIVAN_FAULTS names a folder. A function fails, and a device is missing, while a file of its name is
 * in there. */
#ifndef TIVAN_H
#define TIVAN_H

#include <limits.h>
#include <stdbool.h>
#include <stddef.h>
#include <stdint.h>

#ifdef __cplusplus
extern "C" {
#endif

typedef struct tivanConnection tivanConnection;
typedef struct tivanDevice tivanDevice;
typedef struct tivanModel tivanModel;
typedef struct tivanTensor tivanTensor;
typedef struct tivanJobRequest tivanJobRequest;
typedef struct tivanParameters tivanParameters; /* there are none here: pass NULL */

typedef struct tivanError {
  int code;
  const char* message;
} tivanError;

enum { TIVAN_ACCESS_PRIVATE = 1, TIVAN_MOST_DIMS = 12, TIVAN_INVALID_FD = INT_MIN };

typedef struct tivanTensorDims {
  size_t dims[TIVAN_MOST_DIMS];
  size_t len;
} tivanTensorDims;

/* The bytes that each dimension spans as a whole: five floats of shape 1 x 5 have 20 and 20. */
typedef struct tivanTensorPitches {
  size_t pitches[TIVAN_MOST_DIMS];
  size_t len;
} tivanTensorPitches;

void tivanClearError(tivanError** error);

bool tivanConnect(tivanConnection** connection, tivanError** error);
bool tivanDisconnect(tivanConnection** connection, tivanError** error);

/* Devices and their list belong to the connection. */
const tivanDevice* tivanGetDevice(tivanConnection* connection, const char* name, uint32_t instance, tivanError** error);
const tivanDevice* const* tivanListDevices(tivanConnection* connection, size_t* count, tivanError** error);
const char* tivanGetDeviceName(const tivanDevice* device, tivanError** error);

/* Reads the file from where it stands; the descriptor stays the caller's. */
tivanModel* tivanLoadModel(tivanConnection* connection, int fd, const tivanDevice* device, int access, const char* name,
                           const tivanParameters* parameters, tivanError** error);
void tivanDestroyModel(tivanModel** model);

tivanTensor** tivanAllocModelInputs(tivanConnection* connection, const tivanModel* model, uint32_t fd_properties,
                                    size_t* count, const tivanParameters* parameters, tivanError** error);
tivanTensor** tivanAllocModelOutputs(tivanConnection* connection, const tivanModel* model, uint32_t fd_properties,
                                     size_t* count, const tivanParameters* parameters, tivanError** error);
bool tivanDestroyTensors(tivanConnection* connection, tivanTensor*** tensors, size_t count, tivanError** error);

/* The model and the tensors must be there whenever the job runs. */
tivanJobRequest* tivanCreateJobRequest(const tivanModel* model, tivanTensor** inputs, size_t input_count,
                                       tivanTensor** outputs, size_t output_count, const tivanParameters* parameters,
                                       tivanError** error);
bool tivanRunJob(tivanConnection* connection, const tivanJobRequest* job, tivanError** error);
void tivanDestroyJobRequest(tivanJobRequest** job);

const tivanTensorDims* tivanGetTensorDims(const tivanTensor* tensor, tivanError** error);
bool tivanSetTensorDims(tivanTensor* tensor, const tivanTensorDims* dims, tivanError** error);
const tivanTensorPitches* tivanGetTensorPitches(const tivanTensor* tensor, tivanError** error);
bool tivanSetTensorPitches(tivanTensor* tensor, const tivanTensorPitches* pitches, tivanError** error);
/* The tensor's memory file, which stays its own. */
bool tivanGetTensorFdSize(const tivanTensor* tensor, size_t* size, tivanError** error);
int tivanGetTensorFd(const tivanTensor* tensor, tivanError** error);
int64_t tivanGetTensorFdOffset(const tivanTensor* tensor, tivanError** error);

#ifdef __cplusplus
}
#endif

#endif

/* libexaudio: noise and echo suppression for speech at 48 kHz. A state belongs to one thread at a time; only init and
 * exit allocate.
 *
 * A parameter block is a text of these lines, and of comments that begin with "#":
 *   microphones 0 1    the inputs whose mean makes an output; one line for each output
 *   reference 4        the input that carries what the loudspeaker plays
 *   tail 100           the longest echo, in ms
 * Both suppressions are off at first, and then the microphones are copied. Outputs beyond the block's are silent. */
#pragma once

#include <stddef.h>
#include <stdint.h>

#ifdef __cplusplus
extern "C" {
#endif

enum { EXAUDIO_INPUTS = 8, EXAUDIO_OUTPUTS = 2, EXAUDIO_FRAMES = 64 };
enum { EXAUDIO_OK, EXAUDIO_INVALID_INDEX, EXAUDIO_FAILED };

typedef struct exaudio_process_state {
  /* The caller's; NULL for a channel that isn't used. An output may be an input's buffer. */
  const float* inputs[EXAUDIO_INPUTS];
  float* outputs[EXAUDIO_OUTPUTS];
  struct exaudio_kit* kit;
} exaudio_process_state;

int exaudio_process_init(exaudio_process_state* state, const void* parameters, size_t size);
void exaudio_process_exit(exaudio_process_state* state);
/* code: block << 24 | group << 16 | index. The two switches and the output gain take effect; curves are accepted. */
int exaudio_process_set_param(exaudio_process_state* state, uint32_t code, float value);
/* Exactly EXAUDIO_FRAMES. */
void exaudio_process_proc(exaudio_process_state* state);

#ifdef __cplusplus
}
#endif

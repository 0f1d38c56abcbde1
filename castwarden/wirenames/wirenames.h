/* libwirenames: the texts by which the audio routing service's JSON names audio types and the states of streams.
 * The texts that are returned are constants; a value without one gives "INVALID". Any thread may call. */
#ifndef WIRENAMES_H
#define WIRENAMES_H

#ifdef __cplusplus
extern "C" {
#endif

const char* aj_audio_type_to_str(unsigned type);
/* The first type with whose name the text begins, or -1. */
int aj_audio_type_from_str(const char* text);
const char* aj_stream_activeness_to_str(unsigned activeness);
const char* aj_stream_state_to_str(unsigned state);

#ifdef __cplusplus
}
#endif

#endif

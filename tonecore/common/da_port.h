/* What a call of the DSP API acts on: the product (the base port), a device, one of its outputs or inputs, or a channel
 * of that. A plain value. */
#pragma once

#include "da_types.h"

#ifdef __cplusplus
extern "C" {
#endif

/* Any negative member is not set. */
typedef struct da_port {
  int32_t device, output, input, channel;
  int32_t connection_type, signaling_type;
} da_port;

/* NULL stands for neither. */
typedef struct da_port_props {
  int32_t connection_type, signaling_type;
} da_port_props;

/* What follows from the members. An output or input needs a device, and all below need one of the two. */
enum {
  DA_PORT_DEVICE,
  DA_PORT_OUTPUT,
  DA_PORT_INPUT,
  DA_PORT_CHANNEL,
  DA_PORT_IO,
  DA_PORT_BASE,
  DA_PORT_CONNECTION_TYPE,
  DA_PORT_SIGNALING_TYPE,
};
bool da_port_has_state(const da_port* port, int state);

da_port da_port_base(void);
da_port da_port_device(int device);
da_port da_port_device_output(int device, int output);
da_port da_port_device_output_props(int device, int output, const da_port_props* props);
da_port da_port_device_input(int device, int input);
da_port da_port_device_input_props(int device, int input, const da_port_props* props);
da_port da_port_device_output_channel(int device, int output, int channel);
da_port da_port_device_output_channel_props(int device, int output, int channel, const da_port_props* props);
da_port da_port_device_input_channel(int device, int input, int channel);
da_port da_port_device_input_channel_props(int device, int input, int channel, const da_port_props* props);
/* What is no direction gives the base port. */
da_port da_port_device_direction(int device, int direction, int index);
da_port da_port_device_direction_props(int device, int direction, int index, const da_port_props* props);
da_port da_port_device_direction_channel(int device, int direction, int index, int channel);
da_port da_port_device_direction_channel_props(int device, int direction, int index, int channel,
                                               const da_port_props* props);

/* DA_UNSET for NULL. */
int da_port_get_device(const da_port* port);
int da_port_get_output(const da_port* port);
int da_port_get_input(const da_port* port);
int da_port_get_channel(const da_port* port);
int da_port_get_connection_type(const da_port* port);
int da_port_get_signaling_type(const da_port* port);
int da_port_get_direction(const da_port* port);
bool da_port_set_connection_type(da_port* port, int type);
bool da_port_set_signaling_type(da_port* port, int type);

/* From a channel to its output or input, and from there to the device. False above that. */
bool da_port_level_up(const da_port* port, da_port* higher);
/* For messages; to be freed with free. May be NULL. */
char* da_strport(const da_port* port);

/* Whether settings are logged as they are set: one flag for the process, at first true. Not locked. */
void port_util_set_logging(bool enabled);
bool port_util_is_logging_enabled(void);

#ifdef __cplusplus
}
#endif

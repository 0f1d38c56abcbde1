/* libmixdesk: the audio routing service's calls. Each sends a JSON text and waits for one, which the caller frees with
 * free; NULL when the call failed. */
#ifndef MIXDESK_H
#define MIXDESK_H

#include <stdbool.h>
#include <systemd/sd-bus.h>

#ifdef __cplusplus
extern "C" {
#endif

char* com_dizo_MixDesk_DeviceInfo_Get(sd_bus* bus, const char* request);
char* com_dizo_MixDesk_Take_Ownership(sd_bus* bus, const char* request);
char* com_dizo_MixDesk_Remove_Ownership(sd_bus* bus, const char* request);
char* com_dizo_MixDesk_Recv_Set(sd_bus* bus, const char* request);
char* com_dizo_MixDesk_Recv_Get_Status(sd_bus* bus, const char* request);
char* com_dizo_MixDesk_Send_Get(sd_bus* bus, const char* request);
char* com_dizo_MixDesk_Send_Set(sd_bus* bus, const char* request);

/* Whether the reply tells of success. For a refusal *message may receive a text, to be freed with free. */
bool mix_desk_dbus_check_call_successful(const char* reply, char** message);

#ifdef __cplusplus
}
#endif

#endif

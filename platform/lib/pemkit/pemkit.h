/* libpemkit: the device's certificates. Each is a file in the store's root, named by its id; sets are folders there. */
#ifndef PEMKIT_H
#define PEMKIT_H

#ifdef __cplusplus
extern "C" {
#endif

/* A constant, with its final "/". */
const char* pemkit_get_cert_root_path(void);

/* The certificate's PEM text, to be freed with g_free; NULL when there is none. The second argument is not used. */
char* pemkit_get_pem(const char* id, void* unused);

#ifdef __cplusplus
}
#endif

#endif

/* libivlog: says where a program's GLib log lines go. Call one of the two, once, before the first line.
 * Lines of the level debug are written only with G_MESSAGES_DEBUG in the environment. */
#ifndef IVLOG_H
#define IVLOG_H

#ifdef __cplusplus
extern "C" {
#endif

void iv_log_stdout(void);
/* Also to standard error, since a development machine may have no system log. */
void iv_log_syslog(void);

#ifdef __cplusplus
}
#endif

#endif

"""Multicast paging. It stays switched off, as it is shipped: while it is on, the site takes no import."""

SHOWN = [('castwarden', 'castwarden.service',
          './run busctl call com.dizo.CastWarden /com/dizo/CastWarden com.dizo.DeviceConfig1 Add ssss "" "" "" '
          '\'{"data": {"label": "Hall", "ipAddress": "239.1.2.3", "port": 6000}}\'')]

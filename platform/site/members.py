"""Lets devices reach each other as the members of a site do: over HTTPS, with a password and certificates of one CA.

    authority = Authority(folder)
    old, new = Site(https=authority.admit()), Site(https=authority.admit())
    new.https['address'], new.https['user'], new.https['password']
"""

import pathlib
import secrets
import socket
import subprocess


def _new_certificate(subject, key, certificate, *options):
    subprocess.run(['openssl', 'req', '-x509', '-newkey', 'ec', '-pkeyopt', 'ec_paramgen_curve:P-256', '-noenc',
                    '-days', '365', '-subj', f'/CN={subject}', '-keyout', key, '-out', certificate, *options],
                   check=True, capture_output=True)


class Authority:
    def __init__(self, folder):
        self._folder = pathlib.Path(folder)
        self._key, self._certificate = self._folder / 'ca.key', self._folder / 'ca.pem'
        _new_certificate('Audio site', self._key, self._certificate)

    def admit(self):
        """What a new device needs: a free port on 127.0.0.1, an account, and the texts of its key and certificates."""
        key, certificate = self._folder / 'device.key', self._folder / 'device.pem'
        _new_certificate('Loudspeaker', key, certificate, '-CA', self._certificate, '-CAkey', self._key,
                         '-addext', 'basicConstraints=CA:FALSE', '-addext', 'subjectAltName=IP:127.0.0.1')
        with socket.create_server(('127.0.0.1', 0)) as probe:
            address = f'127.0.0.1:{probe.getsockname()[1]}'
        return {'address': address, 'user': 'admin', 'password': secrets.token_urlsafe(12), 'key': key.read_text(),
                'certificate': certificate.read_text(), 'authority': self._certificate.read_text()}

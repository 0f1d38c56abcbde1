"""The replication service: the set-up program's upgrade script, and the web server's port for other devices."""

import shutil

SHOWN = [('zoa-edge-replicate', 'zoa-edge-replicate.socket', '{web}/quirn/zoa-edge-replicate/status')]

CERTIFICATES = '/etc/vereviz/certificates/AUDIOSITE'


def prepare(machine):
    https = machine.settings['https']
    machine.link('/usr/lib/conf-migrate/upgrade-run.d/sitewright-upgrade', '/usr/bin/sitewright')
    machine.write('/run/sitewright/address', https['address'] if https else 'localhost')
    if not https:
        return
    machine.write(f'{CERTIFICATES}/ca.pem', https['authority'])
    machine.write(f'{CERTIFICATES}/client.pem', https['certificate'])
    for name, text in ('key.pem', https['key']), ('users', f'{https["user"]}:{{PLAIN}}{https["password"]}\n'):
        machine.write(f'/run/web/{name}', text, 0o600)
        shutil.chown(f'/run/web/{name}', 'web')
    machine.write('/run/web/https.conf', f'''listen {https['address']} ssl;
ssl_certificate {CERTIFICATES}/client.pem;
ssl_certificate_key /run/web/key.pem;
auth_basic $realm;
auth_basic_user_file /run/web/users;
''')

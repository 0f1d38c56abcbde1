"""Brings up the site that ./run shows, says where things are, and waits for Ctrl-C."""

import contextlib
import signal
import socket
import sys

import sample
from local_site import SOURCE, Failed, Site


def free_port():
    for port in range(8080, 8100):
        with socket.socket() as probe, contextlib.suppress(OSError):
            probe.setsockopt(socket.SOL_SOCKET, socket.SO_REUSEADDR, 1)
            probe.bind(('127.0.0.1', port))
            return port
    raise Failed('No port from 8080 to 8099 is free for the web server.')


def main():
    port = free_port()
    with Site(SOURCE / 'build/site', port=port) as site:
        states = site.ask('states')
        if all(states.get(f'{name}.service', {}).get('state') == 'active' for name in ('trackvault', 'cuecaster')):
            sample.fill(site)
        print(f'Site {site.id} is up. Ctrl-C ends it.\n')
        for name in sorted(name for name in states if name.endswith('.socket')):
            service = name.removesuffix('.socket')
            print(f"  {service:12} {states[f'{service}.service']['state']:8} http://localhost:{port}/quirn/{service}/")
        print(f'\n  {site.directory}/vereviz is the device\'s /etc/vereviz, log/ beside it has what the programs say.',
              flush=True)
        site.wait()


if __name__ == '__main__':
    signal.signal(signal.SIGTERM, signal.default_int_handler)
    try:
        main()
        sys.exit('The site has ended by itself: see build/site/log/site.log')
    except KeyboardInterrupt:
        print('\nThe site has ended.')
    except Failed as failure:
        sys.exit(str(failure))

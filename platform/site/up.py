"""Brings up the site that ./run shows, says where things are and what is playing, until Ctrl-C."""

import contextlib
import os
import shutil
import signal
import socket
import subprocess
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


@contextlib.contextmanager
def speaker(recording):
    """Plays what the sample player plays on this machine's own sound card, if there is one."""
    if not os.path.exists('/dev/snd') or not shutil.which('aplay'):
        yield False
        return
    follow = 'tail -q -F -c +45 "$0" | aplay -q -t raw -f S16_LE -r 48000 -c 2'
    player = subprocess.Popen(['sh', '-c', follow, recording], stderr=subprocess.DEVNULL, start_new_session=True)
    try:
        yield True
    finally:
        os.killpg(player.pid, signal.SIGTERM)
        player.wait()


def now_playing(site):
    """Player and title of every track that plays."""
    found = {}
    for player, state in site.expect('trackvault', 'GET', '/v1/state/players').json().items():
        current = state.get('current') or {}
        if state['status'] == 'Playing' and current.get('kind') == 'Track':
            track = site.http('trackvault', 'GET', f'/v1/db/tracks/{current["data"]["row"]["trackId"]}').json()
            found[player] = track.get('title') or track.get('filename') or 'a track without a title'
    return found


def report(site):
    """A line for every change, until the site's machine ends."""
    last = {}
    while not site.wait(timeout=2):
        with contextlib.suppress(OSError, Failed):  # the store may be on its way up again
            playing = now_playing(site)
            for player, title in playing.items():
                if last.get(player) != title:
                    print(f'  {player} plays "{title}"', flush=True)
            last = playing


def main():
    port = free_port()
    with Site(SOURCE / 'build/site', port=port) as site:
        states = site.ask('states')
        print(f'Site {site.id} is up. Ctrl-C ends it.\n')
        for name in sorted(name for name in states if name.endswith('.socket')):
            service = name.removesuffix('.socket')
            print(f"  {service:12} {states[f'{service}.service']['state']:8} http://localhost:{port}/quirn/{service}/")
        print(f'\n  {site.directory}/vereviz is the device\'s /etc/vereviz, log/ beside it has what the programs say.',
              flush=True)
        if any(states.get(f'{name}.service', {}).get('state') != 'active' for name in ('trackvault', 'cuecaster')):
            site.wait()
            return
        sample.fill(site)
        recording = site.directory / 'sound/subdevice-0.wav'
        with speaker(recording) as heard:
            print(f'  What is played is {"heard, and " if heard else ""}kept in {recording}\n', flush=True)
            report(site)


if __name__ == '__main__':
    for end in signal.SIGTERM, signal.SIGINT:  # a script's background job starts with the second one ignored
        signal.signal(end, signal.default_int_handler)
    try:
        main()
        sys.exit('The site has ended by itself: see build/site/log/site.log')
    except KeyboardInterrupt:
        print('\nThe site has ended.')
    except Failed as failure:
        sys.exit(str(failure))

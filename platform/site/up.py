"""./run: brings a site up, says where things are and what is playing, until Ctrl-C; or runs a command in it."""

import contextlib
import os
import shutil
import signal
import socket
import subprocess
import sys

import fittings
from local_site import SOURCE, Failed, Site

DIRECTORY = SOURCE / 'build/site'


def free_port():
    for port in range(8080, 8100):
        with socket.socket() as probe, contextlib.suppress(OSError):
            probe.setsockopt(socket.SOL_SOCKET, socket.SO_REUSEADDR, 1)
            probe.bind(('127.0.0.1', port))
            return port
    raise Failed('No port from 8080 to 8099 is free for the web server.')


@contextlib.contextmanager
def speaker(recording):
    """Plays what is added to a recording on this machine's own sound card, if there is one."""
    if not os.path.exists('/dev/snd') or not shutil.which('aplay'):
        yield
        return
    follow = 'tail -q -F -c +45 "$0" | aplay -q -t raw -f S16_LE -r 48000 -c 2'
    player = subprocess.Popen(['sh', '-c', follow, recording], stderr=subprocess.DEVNULL, start_new_session=True)
    try:
        yield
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


def follow(site):
    """Lets every source be heard, with a line for every new track, until the site's machine ends."""
    heard, last = set(), {}
    with contextlib.ExitStack() as speakers:
        while not site.wait(timeout=1):
            with contextlib.suppress(OSError, Failed):  # the store may be on its way up again
                files = {name: f'sound/subdevice-{number}.wav'
                         for name, number in site.service('mix_desk', 'subdevices').items()}
                for file in set(files.values()) - heard:
                    speakers.enter_context(speaker(site.directory / file))
                    heard.add(file)
                playing = now_playing(site)
                for player, title in playing.items():
                    if last.get(player) != title:
                        print(f'  {player} plays "{title}" into {files.get(player, "nothing")}', flush=True)
                last = playing


def show(site, port):
    states = site.ask('states')
    print(f'Site {site.id} is up. Ctrl-C ends it.\n')
    for program, unit, example in (row for rows in fittings.each('SHOWN') for row in rows):
        state = states.get(unit, {}).get('state', 'inactive') if unit else 'on call'
        print(f'  {program:19}{state:9}{example.replace("{web}", f"http://localhost:{port}")}')
    print(f"\n  In {site.directory}, vereviz/ is the device's /etc/vereviz, and log/ has what the programs say.\n",
          flush=True)


def main():
    port = free_port()
    with Site(DIRECTORY, port=port) as site:
        for fill in fittings.each('fill'):
            try:
                fill(site)
            except (OSError, Failed) as failure:  # the rest of the site is worth showing
                print(f'No sample from {fill.__module__}: {failure}', file=sys.stderr)
        show(site, port)
        follow(site)


def enter(words):
    try:
        words = Site(DIRECTORY).entered(*words)
    except OSError:
        sys.exit('No site is running: start one with ./run, in another terminal.')
    signal.signal(signal.SIGPIPE, signal.SIG_DFL)  # Python ignores it, and the command would inherit that
    os.execvp(words[0], words)


if __name__ == '__main__':
    if sys.argv[1:]:
        enter(sys.argv[1:])
    for end in signal.SIGTERM, signal.SIGINT:  # a script's background job starts with the second one ignored
        signal.signal(end, signal.default_int_handler)
    try:
        main()
        sys.exit('The site has ended by itself: see build/site/log/site.log')
    except KeyboardInterrupt:
        print('\nThe site has ended.')
    except Failed as failure:
        sys.exit(str(failure))

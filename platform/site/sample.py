"""Gives a new site something to play, through the services' APIs: tracks in its music library, players, schedules."""

import subprocess
import uuid

PLAYER = 'mainMusicPlayer'
CENTER_PLAYERS = 'adPlayer', 'announcementPlayer'
WORKING_HOURS = '08:00', '20:00'
# Title, format, notes a second, and the melody in half-tones above A3.
TUNES = [
    ('Morning', 'mp3', 5, [0, 4, 7, 12, 16, 12, 7, 4, -3, 0, 4, 9, 12, 9, 4, 0]),
    ('Noon', 'flac', 6, [3, 7, 10, 15, 10, 7, 5, 8, 12, 17, 12, 8]),
    ('Evening', 'ogg', 4, [-5, 2, 7, 10, 14, 10, 7, 2, -7, 0, 5, 8, 12, 8, 5, 0]),
]


def make_tracks(folder):
    """Half a minute each, plucked strings with an echo; made once."""
    folder.mkdir(exist_ok=True)
    paths, makers = [], []
    for title, extension, speed, notes in TUNES:
        paths.append(folder / f'{title}.{extension}')
        if paths[-1].exists():
            continue
        frequency = '+'.join(f'eq(ld(1),{index})*{220 * 2 ** (note / 12):.2f}' for index, note in enumerate(notes))
        sound = (f'st(0,t*{speed});st(1,mod(floor(ld(0)),{len(notes)}));st(2,2*PI*t*({frequency}));'
                 '0.35*exp(-4*mod(ld(0),1))*(sin(ld(2))+0.3*sin(2*ld(2)))')
        makers.append(subprocess.Popen([
            'ffmpeg', '-v', 'error', '-y', '-f', 'lavfi', '-i', f"aevalsrc='{sound}':s=44100:d=30", '-ac', '2',
            '-af', 'aecho=0.8:0.7:120|240:0.4|0.25', '-metadata', f'title={title}', '-metadata', 'artist=Sample',
            paths[-1]]))
    if any([maker.wait() for maker in makers]):
        raise ChildProcessError('ffmpeg could not make the sample tracks.')
    return paths


def upload(site, library, paths):
    boundary = uuid.uuid4().hex
    parts = [f'--{boundary}\r\nContent-Disposition: form-data; name="file"; filename="{path.name}"\r\n\r\n'.encode()
             + path.read_bytes() + b'\r\n' for path in paths]
    site.expect('trackvault', 'POST', f'/upload/{library}', b''.join(parts) + f'--{boundary}--\r\n'.encode(),
                {'Content-Type': f'multipart/form-data; boundary={boundary}'})


def execute(site, method, path, body):
    site.expect('trackvault', 'POST', '/execute',
                {'jsonrpc': '2.0', 'id': 1, 'method': method, 'params': {'path': path, 'body': body}})


def serve_center(site):
    """What the center's schedules need, as a device's set-up makes it: their players, the working hours that relative
    times count from, and the permission to call over the external broker."""
    if CENTER_PLAYERS[0] in site.expect('trackvault', 'GET', '/v1/db/players').json():
        return
    for player in CENTER_PLAYERS:
        execute(site, 'create', 'db/players', {'id': player, 'data': {}})
    opening, closing = WORKING_HOURS
    site.expect('cuecaster', 'PUT', '/configuration/schedules/workingHours', {
        'niceName': 'Working hours', 'owner': 'sample', 'enabled': True, 'applyTo': [],
        'entries': {'day': {'events': {
            'AbsoluteEvents': {'day': {'Interval': {'start': opening, 'end': closing}}}}}}})
    execute(site, 'set', 'db/allowApiCallsOverExternalMqtt', True)


def fill(site):
    """Only a site without players is new; what its user made of it stays."""
    if site.expect('trackvault', 'GET', '/v1/db/players').json():
        return
    upload(site, 'music', make_tracks(site.directory / 'sample'))
    execute(site, 'create', 'db/players', {'id': PLAYER, 'data': {}})
    site.expect('cuecaster', 'PUT', '/configuration/schedules/sample', {
        'niceName': 'Music all day', 'owner': 'sample', 'enabled': True,
        'applyTo': [{'service': 'trackvault', 'schedulableInstance': PLAYER}],
        'entries': {'day': {'activityIds': ['music'], 'defaultIndex': 0, 'events': {
            'AbsoluteEvents': {'day': {'Interval': {'start': '00:00', 'end': '23:59:59'}}}}}}})
    serve_center(site)

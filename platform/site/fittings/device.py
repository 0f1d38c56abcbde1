"""The device's sound devices, its log and its web server's addresses."""


def prepare(machine):
    from services.mix_desk import LOOPBACKS

    # What the audio routing service hands out: one subdevice of card 1 for each source.
    machine.write('/etc/asound.conf', ''.join(f'''pcm.loopback{number} {{
  type plug
  slave {{
    pcm 'hw:1,0,{number}'
    format S16_LE
    rate 48000
    channels 2
  }}
}}
''' for number in range(LOOPBACKS)))
    machine.link('/dev/log', '/run/syslog')
    port = machine.settings['port']
    machine.write('/run/web/listen.conf', 'listen unix:/run/web/http;' + (f' listen 127.0.0.1:{port};' if port else ''))

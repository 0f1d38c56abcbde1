"""Sound tuning: the product's description, its backends, and what the two plug-ins need."""

import json

HWID = '7A1'  # as the bus tells it too
PRODUCT = {
    'backends': [{'lib': 'pw'}, {'lib': 'sim', 'device': '/run/tonecore_sim'}],
    'api_1_amp_gain': {'gain': 0, 'poe_offsets': {'3': 'mute', '4': -3, '6': 0}},
}

SHOWN = [('tonectl', 'tonectl.service',
          './run busctl call com.dizo.tonectl /com/dizo/tonectl/Device/0/Output/0 com.dizo.tonectl.EQ Set s '
          '\'{"bands": [{"type": "peaking", "freq": 1000, "gain": 6, "q": 1}]}\'')]


def prepare(machine):
    machine.write('/etc/romtag/HWID', HWID + '\n')
    machine.write(f'/usr/share/tonecore/conf/hwid/{HWID}.json', json.dumps(PRODUCT, indent=4))
    for backend in PRODUCT['backends']:
        name = f'libtonecore_{backend["lib"]}.so.0.0'
        machine.link(f'/usr/lib/{name}', machine.build / 'lib' / name)
    machine.copy(machine.source / 'platform/lib/exaudio/parameters', '/etc/exaudio')
    machine.environment.update(LADSPA_PATH=f'{machine.build}/lib/ladspa:/usr/lib/ladspa',
                               LV2_PATH=f'{machine.build}/lib/lv2:/usr/lib/lv2')

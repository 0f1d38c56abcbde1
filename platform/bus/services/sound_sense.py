"""The sound analytics service: the microphone as a source, the plug-ins on it, and an audio chain in each direction.

What it is told, it hands on to the analytics host, as a file of parameters that the host watches.
"""

import json
import pathlib

from dbus_next import Variant
from frame import PROPERTIES, Refused, Service, method

PARAMETERS = pathlib.Path('/run/analytics/parameters/sound_sense.json')
ROOT = '/com/dizo/SoundSense'
SOURCE, INPUT, OUTPUT = f'{ROOT}/Source/0', f'{ROOT}/AudioChain/0', f'{ROOT}/AudioChain/1'
PLUGINS = ['AdaptiveAudioDetection', 'Classification', 'Level', 'SoundPressureLevel']
LEVEL_PATH = f'{ROOT}/PluginInstance/Level'
CHAIN, LEVEL = 'com.dizo.SoundSense.AudioChain', 'com.dizo.SoundSense.Settings.Level'


class SoundSense(Service):
    NAME = 'com.dizo.SoundSense'
    MANAGER = '/'

    def __init__(self, site):
        super().__init__(site)
        self.add_object(SOURCE, {'com.dizo.SoundSense.Source': {'Id': Variant('s', 'AudioDevice0Input0')}})
        for name in PLUGINS:
            # GDBus makes a proxy only for the interfaces that are listed.
            self.add_object(f'{ROOT}/PluginInstance/{name}',
                            {'com.dizo.SoundSense.PluginInstance': {'Source': Variant('o', SOURCE)}, PROPERTIES: {}})
        for path, direction in (INPUT, 'Input'), (OUTPUT, 'Output'):
            self.add_object(path, {CHAIN: {'Direction': Variant('s', direction)}})
        self._transients = 0
        self._forget()

    def _forget(self):
        self._speaker = self._disturbance = False
        self.add_object(LEVEL_PATH, {LEVEL: {'AlarmLevel': Variant('i', -2 ** 31), 'Channel': Variant('i', 0)}})

    async def restart(self):
        """It comes back without what it was told."""
        await self.leave()
        self._forget()
        self._hand_on()
        await self.come_back()

    def _hand_on(self):
        fresh = PARAMETERS.with_suffix('.new')
        fresh.write_text(json.dumps({
            'Level': {name: value.value for name, value in self.objects[LEVEL_PATH][LEVEL].items()},
            'AdaptiveAudioDetection': {'SpeakerActive': self._speaker or self._disturbance,
                                       'IgnoreSound': self._transients},
            'Classification': {'IndicateInternalSpeakerActive': self._speaker}}))
        fresh.replace(PARAMETERS)

    def property_written(self, path, interface, name, value):
        if interface != LEVEL:
            raise Refused(f'{name} is read-only.', 'org.freedesktop.DBus.Error.PropertyReadOnly')
        self.set_property(path, interface, name, value)
        self._hand_on()

    def _indicate(self, call, member, value):
        if call.path != INPUT:
            raise Refused(f'{call.path} is no input.')
        setattr(self, member, value)
        self._hand_on()

    @method('IndicateInternalSpeakerActive', 'b', interface=CHAIN)
    def speaker(self, call, active):
        self._indicate(call, '_speaker', active)

    @method('IndicateContinuousAudioDisturbance', 'b', interface=CHAIN)
    def continuous(self, call, active):
        self._indicate(call, '_disturbance', active)

    @method('IndicateTransientAudioDisturbance', interface=CHAIN)
    def transient(self, call):
        self._indicate(call, '_transients', self._transients + 1)

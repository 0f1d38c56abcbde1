"""The audio control service: one device with its inputs and outputs, and their channels' gain and mute.

    Device/0                                Id
    Device/0/Input/0, Output/0, Output/1    Id, Device, ConnectionTypeSelected; an input's echo cancelling
    .../ConnectionType/<name>/SignalingType/<name>/Channel/0, 1     Gain, Mute

Changes come by `Set`, or from a test by `set_property`.
"""

from dbus_next import Variant
from frame import Service

CONNECTIONS = [('Input', 0), ('Output', 0), ('Output', 1)]
CONNECTION_TYPE, SIGNALING_TYPE, CHANNELS = 'internal', 'unbalanced', 2


class LevelHub(Service):
    NAME = 'com.dizo.LevelHub'
    MANAGER = '/com/dizo/LevelHub'

    def __init__(self, site):
        super().__init__(site)
        device = f'{self.PATH}/Device/0'
        self.add_object(device, {'com.dizo.AudioDevice': {'Id': Variant('s', '0')}})
        for direction, number in CONNECTIONS:
            path = f'{device}/{direction}/{number}'
            self.add_object(path, {f'com.dizo.Audio{direction}Connection': {
                'Id': Variant('s', str(number)), 'Device': Variant('o', device),
                'ConnectionTypeSelected': Variant('s', CONNECTION_TYPE)}})
            if direction == 'Input':
                legacy = {'EchoCancellingEnabled': Variant('ay', b'no')}
                self.add_object(path, {'com.dizo.Configuration.Legacy': legacy})
            path += f'/ConnectionType/{CONNECTION_TYPE}/SignalingType/{SIGNALING_TYPE}'
            for channel in range(CHANNELS):
                self.add_object(f'{path}/Channel/{channel}',
                                {'com.dizo.AudioChannel': {'Gain': Variant('i', 0), 'Mute': Variant('b', False)}})

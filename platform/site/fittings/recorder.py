"""The recorder: one audio source, which is enabled, and the places of what is recorded."""

SHOWN = [('takebox_av', None, './run record 10')]


def prepare(machine):
    from private_machine import bind

    machine.write('/usr/share/soundhost/soundhost.conf', '[Audio]\nNbrOfConfigs=1\n')
    machine.write('/etc/soundhost/soundhost.conf', '[Audio.A0]\nEnabled=yes\nSource=0\n')
    machine.write('/etc/levelhub/audio_support.conf', '[AudioSource.A0]\nAudioSupport=yes\n')
    machine.link('/usr/bin/record', machine.source / 'platform/recording_manager/recording_manager.py')
    for name in 'recordings', 'uploads':
        bind(machine.directory / name, f'/run/{name}')

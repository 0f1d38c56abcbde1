"""Sound analytics: the tone model in the place of the trained one, which nobody has."""

SHOWN = [('analytics-host', 'analytics-host.service', './run play-into-microphone')]


def prepare(machine):
    for name in 'audio_model_metadata.pb', 'spectrogram_model.bin':
        machine.link(f'/usr/share/earmodel/models/{name}', machine.build / 'lib/tone-model' / name)

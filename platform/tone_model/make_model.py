"""make_model.py DESCRIPTION FOLDER PROTOC PROTO: a model that hears a few pure tones, for libtivan's stand-in.

It shows the whole path at work and recognises nothing else. A tone scores above one half when more than half of a
window's energy lies within the tolerance of its frequency: so at any loudness, and never in noise or silence.
"""

import json
import pathlib
import subprocess
import sys

STEEPNESS = 20

description, folder, protoc, proto = map(pathlib.Path, sys.argv[1:])
model = json.loads(description.read_text())
tones, samples, rate, tolerance = (model[key] for key in ('tones', 'samples', 'sample_rate', 'tolerance'))
count = len(tones)

bands = ''.join(f'{tone * (1 - tolerance)} {tone * (1 + tolerance)}\n' for tone in tones)
layer = ''.join(' '.join(str(STEEPNESS * (other == tone)) for other in tones) + f' {-STEEPNESS / 2}\n'
                for tone in tones)
per_tone = f'{{ shapes: [1, {count}] format: FLOAT32 }}'
classes = ''.join(f'''object_classes {{
    class_index: {index} class_name: "Tone{tone}"
    calibration {{ score_thresholds {{ threshold: {model["threshold"]} }} }}
}}''' for index, tone in enumerate(tones))
metadata = f'''
    settings {{ sample_rate: {rate} number_of_samples: {samples} number_of_channels: 1 format: FLOAT32 }}
    spectrogram_model {{ input {{ shapes: [1, {samples}] format: FLOAT32 }} outputs {per_tone} }}
    classification_model {{ input {per_tone} class_predictions {per_tone} {classes} }}'''

folder.mkdir(parents=True, exist_ok=True)
(folder / 'spectrogram_model.bin').write_text(f'tivan-model bands {samples} {count} {rate}\n{bands}')
(folder / 'inference_model.bin').write_text(f'tivan-model floats {count} {count}\n{layer}')
(folder / 'audio_model_metadata.pb').write_bytes(subprocess.check_output(
    [protoc, '--encode=AudioModelMetadata.Metadata', f'-I{proto.parent}', proto.name], input=metadata.encode()))

"""The limiter and the suppression plug-in in ordinary hosts."""

import array
import math
import os
import random
import unittest

from harness import SiteTest, main

RATE, LIMITER = 48000, 'file://lv2-plugins-dyn/lv2-dyn-limiter'
RAW = ['-t', 'f32', '-r', str(RATE)]


def level(samples):
    return 10 * math.log10(sum(sample * sample for sample in samples) / len(samples) + 1e-20)


@unittest.skipIf('sanitize' in os.environ.get('SITE_BUILD', ''), "the hosts can't load a plug-in with a sanitizer")
class Hosts(SiteTest):
    site_options = {'programs': []}

    def command(self, *words):
        code, output = self.site.run(*map(str, words), folder='/run')
        self.assertEqual(code, 0, output)

    def through(self, channels, *host, encoding=('-e', 'float', '-b', 32)):
        """The first channel of out.wav, which the host makes of in.wav."""
        samples = array.array('f', (sample for frame in zip(*channels) for sample in frame))
        (self.site.directory / 'run/in.raw').write_bytes(samples.tobytes())
        self.command('sox', '-D', *RAW, '-c', len(channels), 'in.raw', *encoding, 'in.wav')
        self.command(*host)
        self.command('sox', 'out.wav', *RAW, 'out.raw', 'remix', 1)
        return array.array('f', (self.site.directory / 'run/out.raw').read_bytes())

    def test_limiter(self):
        noise = random.Random(1)
        quiet = [noise.randrange(-200, 200) / 1024 for _ in range(RATE // 4)]
        signal = quiet + [sample * 5 for sample in quiet]
        graph = 'lv2=c=threshold=-12:p=' + LIMITER.replace(':', r'\\:')
        for host in [('lv2apply', '-i', 'in.wav', '-o', 'out.wav', '-c', 'threshold', -12, LIMITER),
                     ('ffmpeg', '-y', '-i', 'in.wav', '-af', graph, '-c', 'pcm_f32le', 'out.wav')]:
            with self.subTest(host[0]):
                limited = self.through([signal, signal], *host)
                self.assertAlmostEqual(max(map(abs, limited)), 10 ** (-12 / 20), 6)
                self.assertTrue(list(limited[:len(quiet)]) == [0] * 240 + quiet[:-240])

    def test_suppression(self):
        source = random.Random(1)
        played = [source.gauss(0, 0.1) for _ in range(4 * RATE)]
        echo = [0] * 900 + [0.5 * early + 0.2 * late for early, late in zip(played[600:], played)][:-300]
        silence = [0] * len(played)
        hiss = [sample / 10 for sample in played]
        for name, heard, reference, switches, least in [('noise', hiss, silence, (1, 0), 10),
                                                        ('echo', echo, played, (0, 1), 25)]:
            controls = [1, 0, 1, 1, 0, 0, 0, 0, 0, *switches, 1, *[0] * 14, *[1] * 128]
            with self.subTest(name):
                left = self.through([heard, reference, *[silence] * 6], 'applyplugin', 'in.wav', 'out.wav',
                                    'suppress-ladspa.so', 'exaudio_siso', *controls,
                                    encoding=('-t', 'wavpcm', '-b', 16))
                self.assertGreater(level(heard[-RATE:]) - level(left[-RATE:]), least)
                self.assertGreater(level(left[:RATE // 10]), -70, 'it is not just silent')


if __name__ == '__main__':
    main()

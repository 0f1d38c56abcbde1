"""Gives a recording the one file that would be uploaded, and keeps it in /run/uploads under the upload options. Where a
FIFO of that name lies and somebody has it open to read, the recording gets a pipe."""

import pathlib
import urllib.parse

from frame import Service, method

FOLDER = pathlib.Path('/run/uploads')


class VideoClipUpload(Service):
    NAME = 'com.dizo.VideoClipUpload'

    @method('CreateRecording', 'sssx', 'h')
    def _create(self, _, options, *__):
        return open(FOLDER / f'{urllib.parse.quote(options, safe="=&")}.clip', 'wb')

"""The volume controller's program: what the device has for it, and an accessory on the I/O port."""

import os
import pathlib
import sys

sys.path.append(str(pathlib.Path(__file__).resolve().parent.parent.parent))
from accessory import image
from accessory.remote import Accessory

FIRMWARE_VERSION = '2.0.0'  # the accessory comes with an older one

SHOWN = [
    ('dovedez', 'dovedez-detect.service', './run busctl introspect com.dizo.Rerovovazo1 /com/dizo/Zeva1/Control'),
]


def prepare(machine):
    machine.write('/usr/lib/firmware/overlay-uart.dtb', b'')
    machine.write('/usr/lib/firmware/r2604-app.bin', image.make(FIRMWARE_VERSION))
    machine.write('/etc/zuzuveva2/rules', 'root *\n')
    line = machine.folder('/sys/devices/virtual/gpio/dize_zezod_ido')
    os.mkfifo(line / 'value', 0o644)
    machine.link('/sys/class/gpio/gpio17', line)


def fill(site):
    Accessory(site).plug()

"""The tool that enables USB at boot. The kernel's control file is a plain one here, which keeps what it was told."""

CONTROL_FILE = '/sys/devices/virtual/overlay/overlays'

SHOWN = [('revedav-overlay', 'revedav-overlay.service', f'./run cat {CONTROL_FILE}')]


def prepare(machine):
    machine.write(CONTROL_FILE, '')

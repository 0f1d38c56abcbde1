"""The volume controller and the I/O port that it is plugged into, for machines that have neither.

    codec.py       frames and messages; it shares nothing with dovedez, so that each checks the other
    image.py       makes and checks images of the application
    controller.py  the accessory: bootloader with flash, application with buttons and LEDs; no I/O
    port.py        the I/O port: pty, interrupt line, edges, and all that can go wrong; the site's accessory.service
    remote.py      calls the public methods of port.Port; in the site, the command `accessory`
"""

"""dovedez from the command line, as the factory and a developer run it; and the tool that enables USB."""

import subprocess

from harness import SiteTest, eventually, main
from volume_controller import FIRMWARE_VERSION, Accessory, image

IMAGE = image.make(FIRMWARE_VERSION)


class Factory(SiteTest):
    site_options = {'programs': ['dovedez-detect.service']}

    def setUp(self):
        self.accessory = Accessory(self.site)
        self.accessory.replace(FIRMWARE_VERSION)
        self.accessory.mend()
        self.accessory.plug()
        self.assertEqual(self.dovedez('enable-prod-test')[0], 0)
        self.assertEqual(self.dovedez('wait-for-tty')[0], 0)

    def start(self, *words):
        """A pty has no speed: the low rate only makes the time-outs long enough for a loaded machine."""
        rate = ['-b', '1200'] if words[0] in ('test', 'client', 'system-bootloader') else []
        command = self.site.entered('dovedez', words[0], *rate, *words[1:])
        return subprocess.Popen(command, stdout=subprocess.PIPE, text=True)

    def dovedez(self, *words):
        with self.start(*words) as process:
            output = process.communicate(timeout=120)[0]
        self.accessory.state()  # by its answer the tty is free again
        return process.returncode, output

    def test_deviceinfo_and_communication(self):
        self.assertEqual(self.dovedez('test', 'deviceinfo'), (0, f'fw_version={FIRMWARE_VERSION}\nhwid=9BA\n'
                         'dev_id=0x00000466\nrev_id=0x00001001\nunique_id=0x003400414d4b500220373233\n'))
        self.assertEqual(self.dovedez('test', 'communication'), (0, ''))
        self.accessory.fault('Poll', 'break')
        self.assertEqual(self.dovedez('test', 'communication'),
                         (1, 'error\nmessages_sent=32\nlost_messages=0\ncrc_errors=1\n'))

    def test_leds_and_buttons(self):
        self.assertEqual(self.dovedez('test', 'setled', 'ch2', 'mute'), (0, ''))
        self.assertEqual(self.accessory.state()['leds'], ['mute', 'ch2'])
        self.assertEqual(self.dovedez('test', 'setled', 'vol-up'), (1, 'error\n'))
        self.assertEqual(self.dovedez('test', 'readbutton', '10'), (1, 'timeout\n'))
        with self.start('test', 'setled-readbutton', 'ch1', str(2**64 - 1)) as process:
            eventually(lambda: self.accessory.state()['leds'] == ['ch1'], 30)
            self.accessory.click('vol_up')
            self.assertEqual((process.communicate(timeout=30)[0], process.returncode), ('button_vol_up\n', 0))
        self.assertEqual(self.accessory.state()['leds'], [])

    def test_an_accessory_that_is_not_in_sync(self):
        for hwid, part in ('9BA', 'firmware'), ('9BB', 'bootloader'):
            self.accessory.replace('1.0.0', hwid)
            self.assertEqual(self.dovedez('test', 'deviceinfo'), (1, f'error\n{part} verification: {part} of the '
                             'production test setup and the volume control are not in sync\n'))

    def test_upload(self):
        self.accessory.replace('1.0.0')
        self.accessory.fault('WriteRow', 'break', 3)
        self.assertEqual(self.dovedez('test', 'upload-app-firmware'), (0, ''))
        self.assertEqual(bytes.fromhex(self.accessory.flash()), IMAGE)
        self.accessory.fault('WriteRow', 'skip', 3, 6)
        self.assertEqual(self.dovedez('test', '--bypass-loader', 'upload-app-firmware'),
                         (1, 'error\nflash: 1 row(s) were never acknowledged\n'))

    def test_a_bad_image_erases_nothing(self):
        (self.site.directory / 'run/cut.bin').write_bytes(IMAGE[:1000])
        self.assertEqual(self.dovedez('test', '--firmware', '/run/cut.bin', 'upload-app-firmware'),
                         (1, 'error\nflash: no valid firmware header found in firmware binary\n'))
        self.assertEqual(self.dovedez('client', '--firmware', '/run/cut.bin', '--force-erase')[0], 70)
        self.assertEqual(self.accessory.state()['erases'], 0)

    def test_the_client_mends_an_update_that_was_cut_off(self):
        self.accessory.fault('WriteRow', 5, 7)
        self.assertEqual(self.dovedez('test', 'upload-app-firmware')[0], 1)
        self.assertIsNone(self.accessory.state()['version'])
        self.assertEqual(self.dovedez('client', '--exit-after-jump')[0], 0)
        self.assertEqual(bytes.fromhex(self.accessory.flash()), IMAGE)

    def test_system_bootloader(self):
        self.accessory.fault('JumpToSystemBootloader', 2)
        self.assertEqual(self.dovedez('system-bootloader')[0], 70)
        self.assertEqual(self.dovedez('system-bootloader')[0], 0)
        self.assertEqual(self.accessory.state()['running'], 'system bootloader')


class Usb(SiteTest):
    site_options = {'programs': []}
    CONTROL_FILE = '/sys/devices/virtual/overlay/overlays'

    def test_the_overlay_follows_the_setting(self):
        for enabled, prepare, status, written in [
            (False, ': > $0', 0, ''),
            (True, ': > $0', 0, 'overlay-usb-enabled.dtb'),
            (True, 'ln -s /dev/full $0', 1, None),
            (True, ':', 1, None),
        ]:
            with self.subTest(enabled=enabled, prepare=prepare):
                self.site.service('revedav', 'set_enabled', enabled)
                self.site.fault('EnabledGet', error='Not yet.', times=1)
                self.site.run('sh', '-c', f'rm -f $0; {prepare}', self.CONTROL_FILE)
                code, log = self.site.run('revedav-overlay')
                self.assertEqual((code, 'could not configure USB' in log), (status, status == 1))
                if written is not None:
                    self.assertEqual(self.site.run('cat', self.CONTROL_FILE)[1], written)


if __name__ == '__main__':
    main()

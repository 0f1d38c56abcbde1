"""The accessory's firmware. It starts in its bootloader, and stays there until it is told to jump."""

import collections
import time

from accessory import codec, image

FLASH_SIZE = 64 << 10
CLICK_TAGS = {'vol_up': 4, 'vol_down': 5, 'mute': 6, 'ch1': 7, 'ch2': 8, 'ch3': 9}
LEDS = ['mute', 'vol_up', 'vol_down', 'ch1', 'ch2', 'ch3']
COMMANDS = {0: 'Poll', 1: 'Reset', 2: 'Retransmit', 4: 'SetLeds', 5: 'ReadDeviceInfo', 32: 'VerifyApp', 33: 'JumpToApp',
            34: 'JumpToSystemBootloader', 35: 'EraseApp', 36: 'WriteRow', 39: 'LoaderDeviceInfo'}
INVALID_ARGUMENT, NOT_FOR_LOADER, NOT_FOR_APP, WRITE_ERROR, VERIFY_ERROR, NOT_FOUND = 1, 3, 4, 32, 34, 35
STATUS, DEBUG, IDENTIFIER = 1, 2, 3  # tags of both kinds of answers
CLICK_DISTANCE = 0.3  # seconds; the host takes what is closer for a bounce


def command_of(request):
    return COMMANDS.get(request.get(1, 0), 'unknown')


def clicks_in(answer):
    """The buttons, in the order of their times."""
    clicks = sorted((at, button) for button, tag in CLICK_TAGS.items() for at in answer.get(tag, []))
    return [button for _, button in clicks]


class Controller:
    def __init__(self, version):
        self.hwid, self.erases, self.rows_written = '9BA', 0, 0
        self.program(image.make(version))
        self.restart()

    def program(self, content):
        self.flash = bytearray(content.ljust(FLASH_SIZE, b'\xFF'))

    def restart(self):
        self.running, self.led_field, self.pwm_pulse = 'bootloader', 0, 0
        self._clicks, self._last_answer = collections.defaultdict(list), {}
        self._started, self._last_click = time.monotonic(), 0

    def click(self, buttons):
        """Together. Its clock is put forward where a hand would have been slower."""
        self._last_click = max(time.monotonic() - self._started, self._last_click + CLICK_DISTANCE)
        self._started = time.monotonic() - self._last_click
        for button in buttons:
            self._clicks[CLICK_TAGS[button]].append(int(self._last_click * 1000))

    def answer(self, request):
        """None from the controller's own bootloader, which speaks another language."""
        command = command_of(request)
        if self.running == 'system bootloader':
            return None
        if command == 'Reset':
            self.restart()
            return {}
        if self.running == 'application':
            return self._application(command, request)
        if command != 'Retransmit':
            self._last_answer = {IDENTIFIER: request.get(3, 0), **self._bootloader(command, request)}
        return self._last_answer

    def _device_info(self, version, hwid, crc):
        return {1: {1: version, 2: hwid, 3: crc}, 2: 0x1001, 3: 0x466, 4: [0x00340041, 0x4D4B5002, 0x20373233]}

    def _application(self, command, request):
        if command not in ('Poll', 'SetLeds', 'ReadDeviceInfo'):
            return {STATUS: NOT_FOR_APP}
        if command == 'SetLeds':
            self.led_field, self.pwm_pulse = request.get(4, 0), request.get(6, self.pwm_pulse)
        answer = {**self._clicks, 10: self.led_field, 11: request.get(5, b'')}
        self._clicks.clear()
        if command == 'ReadDeviceInfo':
            answer[12] = self._device_info(*image.examine(self.flash)[:3])
        return answer

    def _bootloader(self, command, request):
        if command == 'LoaderDeviceInfo':
            return {33: self._device_info('1.0.0', self.hwid, 0)}
        if command == 'WriteRow':
            return self._write_row(codec.decode(request.get(33, b'')))
        if command in ('VerifyApp', 'JumpToApp'):
            return self._verify(jump=command == 'JumpToApp')
        if command == 'EraseApp':
            self.erases += 1
            self.program(b'')
        elif command == 'JumpToSystemBootloader':
            self.running = 'system bootloader'
        else:
            return {STATUS: NOT_FOR_LOADER}
        return {}

    def _write_row(self, row):
        data = b''.join(word.to_bytes(8, 'little') for word in codec.numbers(row.get(2, b'')))
        place = slice(row.get(1, 0), row.get(1, 0) + len(data))
        if not data or place.stop > FLASH_SIZE:
            return {STATUS: INVALID_ARGUMENT}
        if self.flash[place] not in (data, b'\xFF' * len(data)):
            return {STATUS: WRITE_ERROR, DEBUG: {3: 'not erased'}}
        self.flash[place] = data
        self.rows_written += 1
        return {}

    def _verify(self, jump):
        if not (found := image.examine(self.flash)):
            return {STATUS: NOT_FOUND}
        version, hwid, crc, whole = found
        if not whole:
            return {STATUS: VERIFY_ERROR, DEBUG: {3: 'wrong check value'}}
        if not jump:
            return {32: {1: version, 2: hwid, 3: crc}}
        self.running = 'application'
        return {}

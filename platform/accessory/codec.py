"""The accessory's end of the serial line. A message is {tag: value}: a number, bytes, a text, a message, or a list of
numbers; read messages hold numbers and bytes only."""

import zlib

LINE_CONSTANT = 0x7E
DELIMITER = bytes([LINE_CONSTANT])


def _crc8(data):
    crc = 0
    for byte in data:
        crc ^= byte
        for _ in range(8):
            crc = (crc << 1 ^ (0x49 if crc & 0x80 else 0)) & 0xFF
    return crc ^ 0xFF


def _checked(payload):
    return payload + (bytes([_crc8(payload)]) if len(payload) < 32 else zlib.crc32(payload).to_bytes(4, 'little'))


def frame(payload):
    stuffed = bytearray()
    for run in _checked(payload).split(b'\0'):
        while len(run) >= 254:
            stuffed += b'\xFF' + run[:254]
            run = run[254:]
        stuffed += bytes([len(run) + 1]) + run
    return DELIMITER + bytes(byte ^ LINE_CONSTANT for byte in stuffed) + DELIMITER


def unframe(body):
    """The payload of what stood between two delimiters; None if it is broken."""
    stuffed, block = bytes(byte ^ LINE_CONSTANT for byte in body), b''
    while stuffed:
        code = stuffed[0]
        if not 0 < code <= len(stuffed):
            return None
        block, stuffed = block + stuffed[1:code], stuffed[code:]
        if stuffed and code < 0xFF:
            block += b'\0'
    payload = block[:-4 if len(block) > 32 else -1]
    return payload if _checked(payload) == block else None


def _varint(number):
    return bytes([number]) if number < 0x80 else bytes([number & 0x7F | 0x80]) + _varint(number >> 7)


def _take_varint(data):
    length = next(place for place, byte in enumerate([*data[:10], 0]) if byte < 0x80) + 1
    return sum((byte & 0x7F) << 7 * place for place, byte in enumerate(data[:length])), data[length:]


def numbers(packed):
    while packed:
        number, packed = _take_varint(packed)
        yield number


def encode(message):
    data = b''
    for tag, value in sorted(message.items()):
        if isinstance(value, int):
            data += _varint(tag << 3) + _varint(value) if value else b''
        elif value or value == {}:
            as_bytes = {dict: encode, str: str.encode, list: lambda items: b''.join(map(_varint, items)), bytes: bytes}
            content = as_bytes[type(value)](value)
            data += _varint(tag << 3 | 2) + _varint(len(content)) + content
    return data


def decode(data):
    message = {}
    while data:
        key, data = _take_varint(data)
        value, data = _take_varint(data)
        if key & 7 == 2:
            value, data = data[:value], data[value:]
        message[key >> 3] = value
    return message

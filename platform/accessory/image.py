"""Images of the accessory's application: filling, a header behind the vector table, a CRC-32 at the end."""

import random
import struct
import zlib

MAGIC = bytes.fromhex('3C0639E93BA14AF2B3A2FE26895B84B7')
HEADER = struct.Struct('<16s32s8sIII')
HEADER_OFFSET, START_ADDRESS = 192, 0x08004000


def make(version, size=8192, hwid='9BA'):
    """The same version and size give the same bytes."""
    image = bytearray(random.Random(version).randbytes(size - 4))
    HEADER.pack_into(image, HEADER_OFFSET, MAGIC, version.encode(), hwid.encode(), START_ADDRESS, size,
                     START_ADDRESS + len(image))
    return bytes(image) + zlib.crc32(image).to_bytes(4, 'little')


def examine(flash):
    """None without a header; else version, hardware id, check value, and whether that is right."""
    magic, version, hwid, start, _, check_address = HEADER.unpack_from(flash, HEADER_OFFSET)
    if magic != MAGIC:
        return None
    end = check_address - start
    stored = int.from_bytes(flash[end:end + 4], 'little')
    texts = [field.split(b'\0')[0].decode(errors='replace') for field in (version, hwid)]
    return *texts, stored, stored == zlib.crc32(flash[:end])

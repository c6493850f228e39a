#!/usr/bin/env python3
"""Makes an image sequence for the replay camera IRDEMO: warm spots that move over a cooler background.

    tools/make_idf.py FILE.IDF [--size 320x240] [--frames 60]

Put the file into the folder "IRDemo" beside the program, then add a device of the type IRDEMO.
"""
import argparse
import array
import math
import struct
import sys

SCALE = (20, 120)  # limits of the colours, in degrees


def crc16(data):
    crc = 0xFFFF
    for byte in data:
        crc ^= byte
        for _ in range(8):
            crc = crc >> 1 ^ 0xA001 if crc & 1 else crc >> 1
    return bytes([crc & 0xFF, crc >> 8])


def header(width, height):
    """Its own length, the size of the images, the scale and the checksum."""
    fields = struct.pack("<5i", 22, width, height, *SCALE)
    # The high byte of the checksum's value comes first in a Modbus frame, and last here.
    return fields + crc16(fields)[::-1]


def frame(width, height, phase):
    spots = [
        (0.5 + 0.3 * math.cos(phase), 0.5 + 0.3 * math.sin(phase), 0.10, 70.0),
        (0.5 - 0.2 * math.cos(2 * phase), 0.4, 0.06, 45.0),
    ]
    pixels = array.array("f", bytes(4 * width * height))
    across = [[math.exp(-(((x / width) - cx) / size) ** 2) for x in range(width)] for cx, _, size, _ in spots]
    for y in range(height):
        down = [heat * math.exp(-(((y / height) - cy) / size) ** 2) for _, cy, size, heat in spots]
        base = 25.0 + 5.0 * y / height
        pixels[y * width : (y + 1) * width] = array.array(
            "f", (base + sum(d * a[x] for d, a in zip(down, across)) for x in range(width))
        )
    if sys.byteorder == "big":
        pixels.byteswap()
    return pixels.tobytes()


def main():
    parser = argparse.ArgumentParser(description=__doc__.splitlines()[0])
    parser.add_argument("file")
    parser.add_argument("--size", default="320x240", help="columns x rows")
    parser.add_argument("--frames", type=int, default=60)
    options = parser.parse_args()
    width, height = (int(number) for number in options.size.split("x"))
    with open(options.file, "wb") as file:
        for number in range(options.frames):
            file.write(header(width, height) + frame(width, height, 2 * math.pi * number / options.frames))


main()

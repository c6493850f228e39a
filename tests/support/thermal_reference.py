"""Thermal images as their formats describe them, with numpy. It shares no code with the program.

    thermal_reference.py decode FILE.IRDX
        Accounts for every byte, and prints for each image: its time, size, pixel type, minimum, maximum and mean.
    thermal_reference.py zones FILE.IDF IMAGE,... ORIENTATION,... ZONE...
        Prints the value of each measuring zone, for each image in each orientation. An ORIENTATION has the letters h and
        v (flips), l and r (rotation).
        A ZONE is kind,x1,y1,x2,y2,computation,mode,count,percent,emissivity.
"""
import struct
import sys

import numpy

TYPES = {0: "<u2", 1: "<u4", 3: "<f4", 4: "<f4", 5: "<i4", 6: "<i2"}
INFORMATION, HEADER, DATA = 0xFF01, 0xFF02, 0xFF10


def records(data):
    at = 0
    while at < len(data):
        length, tag = struct.unpack_from("<iH", data, at)
        assert 6 <= length <= len(data) - at, f"a record at {at} has the length {length}"
        yield tag, data[at + 6 : at + length]
        at += length


def decode(path):
    with open(path, "rb") as file:
        blocks = list(records(file.read()))
    information = dict(records(blocks[0][1]))
    assert blocks[0][0] == INFORMATION and information[0x100] == b"IRDX File: 1.02\0"
    assert [tag for tag, _ in blocks[1:]] == [HEADER, DATA] * (len(blocks) // 2), "the blocks do not alternate"
    print(information[0x110].split(b"\0")[0].decode("cp1252"))
    for (_, header), (_, pixels) in zip(blocks[1::2], blocks[2::2]):
        fields = dict(records(header))
        kind, width, height = (struct.unpack("<H", fields[tag])[0] for tag in (0x200, 0x201, 0x202))
        year, month, _, day, hour, minute, second, milliseconds = struct.unpack("<8H", fields[0x232])
        ((tag, raw),) = records(pixels)
        assert tag == 0x300
        image = numpy.frombuffer(raw, TYPES[kind]).reshape(height, width).astype(float)
        print(
            f"{year}-{month:02}-{day:02} {hour:02}:{minute:02}:{second:02}.{milliseconds:03}",
            f"{width}x{height} {kind} {image.min():.3f} {image.max():.3f} {image.mean():.3f}",
        )


def oriented(image, letters):
    if "h" in letters:
        image = numpy.fliplr(image)
    if "v" in letters:
        image = numpy.flipud(image)
    if "l" in letters:
        image = numpy.rot90(image)
    return numpy.rot90(image, -1) if "r" in letters else image


def zones(path, number, orientation, descriptions):
    with open(path, "rb") as file:
        data = file.read()
    header, width, height = struct.unpack_from("<3i", data)
    start = (header + 4 * width * height) * number + header
    image = numpy.frombuffer(data, "<f4", width * height, start).reshape(height, width)
    image = oriented(image, orientation).astype(float)
    parsed = [[float(field) for field in text.split(",")] for text in descriptions]

    measured = numpy.ones(image.shape, bool)
    for _, x1, y1, x2, y2, computation, *_ in parsed:
        if computation == 3:
            measured[int(y1) : int(y2), int(x1) : int(x2)] = False
    for kind, x1, y1, x2, y2, computation, mode, count, percent, emissivity in parsed:
        if computation == 3:
            continue
        x1, y1, x2, y2 = int(x1), int(y1), int(x2), int(y2)
        if kind == 1:
            steps = numpy.arange(max(abs(x2 - x1), abs(y2 - y1)) + 1)
            columns = x1 + (steps * (x2 - x1) / max(steps[-1], 1)).astype(int)
            rows = y1 + (steps * (y2 - y1) / max(steps[-1], 1)).astype(int)
            values = image[rows, columns][measured[rows, columns]]
        else:
            area = (slice(y1, y2 + 1), slice(x1, x2 + 1)) if kind == 0 else (slice(y1, y1 + 1), slice(x1, x1 + 1))
            values = image[area][measured[area]]
        values = numpy.sort(values / emissivity)
        if mode:
            used = int(count) if mode == 1 else int(len(values) * percent / 100)
            values = values[-used:] if computation == 1 else values[:used]
        elif computation:
            values = values[-1:] if computation == 1 else values[:1]
        print(f"{values.mean():.6f}")


if sys.argv[1] == "decode":
    decode(sys.argv[2])
else:
    for letters in sys.argv[4].split(","):
        for image in sys.argv[3].split(","):
            zones(sys.argv[2], int(image), letters, sys.argv[5:])

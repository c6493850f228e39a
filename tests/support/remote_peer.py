"""The other end of the remote link, written from the protocol's description. It shares no code with the program.

    remote_peer.py watch PORT            checks the replies and the pushed frames of the example project
    remote_peer.py acknowledged PORT     says "ready", then waits until an alarm is acknowledged
    remote_peer.py stranger PORT ADDRESS asks, by that address, for what only the server's own computer may have
    remote_peer.py hostile PORT FOLDER   sends nonsense under every code, and paths that lead out of FOLDER
    remote_peer.py spoil PORT            a proxy that prints its own port, and spoils what the server sends
    remote_peer.py delay PORT            a proxy that prints its own port, and passes everything on 0.3 s later
    remote_peer.py restart PORT          a proxy that prints its own port. After a line of input it stops the project and
                                         ends the link, and starts it when a client has asked for all but its file
    remote_peer.py crowd PORT            ten watching clients and one that never reads
    remote_peer.py desktop PORT          one watching client, which tells each second how many bytes have come

Each prints "ok" when all was as it should be.
"""
import random
import socket
import struct
import sys
import threading
import time

PLAIN, EXTENDED, ACK, REPLY = 0x01FF6599, 0x02FF6599, 1 << 30, 1 << 31
HEADER = struct.Struct("<IIi16siiII")
NO_GUID = bytes(16)
TABLE = []
for value in range(256):
    for _ in range(8):
        value = value >> 1 ^ 0xA001 if value & 1 else value >> 1
    TABLE.append(value)


def crc(data):
    value = 0xFFFF
    for byte in data:
        value = value >> 8 ^ TABLE[(value ^ byte) & 0xFF]
    return (value & 0xFF) << 8 | value >> 8


def frame(code, payload=b"", guid=NO_GUID, p5=0, p6=0, check=0, capacity=0, length=None):
    head = HEADER.pack(PLAIN, code, check, guid, p5, p6, len(payload) if length is None else length, capacity)
    return head + struct.pack("<H", crc(head)) + payload


class Frame:
    def __init__(self, stream):
        head = stream.read(46)
        if len(head) < 46:
            raise EOFError
        self.magic, self.word, self.check, self.guid, self.p5, self.p6, length, self.capacity = HEADER.unpack(head[:44])
        self.code = self.word & 0xFFFFFF
        assert self.magic in (PLAIN, EXTENDED) and head[44:] == struct.pack("<H", crc(head[:44]))
        self.extension = stream.read(32) if self.magic == EXTENDED else b""
        self.payload = stream.read(length)
        self.head = head

    def alarms(self):
        import lzo

        payload_crc, flags, reserved, block_crc = struct.unpack("<HI24sH", self.extension)
        assert (payload_crc, reserved, block_crc) == (crc(self.payload), bytes(24), crc(self.head + self.extension[:30]))
        plain = self.payload
        if flags & 1:
            plain = lzo.decompress(plain[8:], False, struct.unpack("<Q", plain[:8])[0])
        assert len(plain) % 1180 == 0
        return [plain[at : at + 1180] for at in range(0, len(plain), 1180)]


class Client:
    def __init__(self, port, host="127.0.0.1"):
        self.socket = socket.create_connection((host, port), 60)
        self.stream = self.socket.makefile("rb")
        self.pushed = []

    def read(self):
        received = Frame(self.stream)
        if received.word & ACK:
            self.socket.sendall(frame(received.code | REPLY))
        return received

    def ask(self, code, payload=b"", capacity=1000000, **fields):
        if payload and "check" not in fields:
            fields["check"] = crc(payload)
        self.socket.sendall(frame(code, payload, capacity=capacity, **fields))
        while not (received := self.read()).word & REPLY:
            self.pushed.append(received)
        assert (received.word, received.guid, received.capacity) == (code | REPLY, fields.get("guid", NO_GUID), 0)
        return received

    def next(self):
        return self.pushed.pop(0) if self.pushed else self.read()

    def running_project(self):
        while not struct.unpack_from("<I", info := self.ask(4, bytes(4)).payload, 456)[0] & 1:
            time.sleep(0.05)
        return info[316:332], info


def watch(port):
    client = Client(port)
    hello = client.ask(7)
    assert (hello.check, hello.p5, hello.p6, hello.payload) == (0, 17, 1, b"1,0,0,0,0,0\0")
    assert Client(port).ask(8).p5 == client.ask(8).p5 + 1
    assert [client.ask(code).check for code in (6, 9, 29, 164)] == [1, 1, 1, 0]
    assert client.ask(101, bytes(4), check=crc(bytes(4)) | 1 << 16).check == -1
    client.socket.sendall(bytes(46))

    guid, info = client.running_project()
    path, channels = info[:300].rstrip(b"\0"), struct.unpack_from("<i", info, 300)[0]
    assert len(info) == 10452 and channels == 12 and client.ask(4, b"\1\0\0\0").payload == bytes(10452)
    assert client.ask(5, guid=guid).payload == open(path, "rb").read()
    assert client.ask(5, guid=guid, capacity=10).check == 0x80070057 - (1 << 32)
    assert client.ask(16, b"demo.PRO\0").payload == b"\2\0\0\0"
    assert client.ask(14, b"nowhere\0").payload == b"DIRNONE\n"
    assert b"\n1,0,0\nDemo.pro;" in client.ask(14, b"\0").payload
    devices = client.ask(15, p5=1, p6=-1).payload.split(b"\n")
    assert devices[:2] == [b"DEVICES:", b"1"] and len(devices) == 6 and devices[2].split(b",")[1:5] == [b"1", b"1", b"10", b"0"]
    status = client.ask(24, b"\n\0").payload.split(b"\n")
    assert status[:3] == [b"DAM:", b"1", path] and status[4].startswith(b"5,") and status[10:] == [b"\1E", b"\0"]
    assert [client.ask(18, guid=guid, p5=mode).payload for mode in (1, 1, 2, 0, 0)] == [b"1\0", b"0\0", b"1\0", b"1\0", b"0\0"]

    events = b"CHANNEL_EVENTS:\n#EVENTEND:\n\n"
    events += b"\xff\x01U\xc80%08x\n" % crc(events)
    number = lambda reply: struct.unpack("<i", reply.payload)[0]
    assert number(client.ask(19, guid=guid, p5=1, p6=1)) == 3
    assert [client.ask(131, file, guid=guid, p6=1).check for file in (b"Not the events of any channel", events)] == [1, 0]
    assert [number(client.ask(19, guid=guid, p5=1, p6=1)) for _ in range(2)] == [len(events), 2]
    assert client.ask(20, guid=guid, p6=1).payload == events

    time.sleep(0.3)
    client.pushed.clear()
    client.ask(107, guid=guid)
    client.ask(109, p5=1)
    codes, following, alarm = [], None, None
    while not alarm or 12 not in codes or codes.count(16) < 10:
        received = client.next()
        if received.code == 17:
            assert received.word == 17 | ACK
            alarm = next(iter(received.alarms()), None)
            continue
        codes.append(received.code)
        if received.code == 16:
            assert received.guid == guid and len(received.payload) == received.p5 * (9 + 5 * channels)
            assert following in (None, received.p6) or received.p6 > following
            following = received.p6 + received.p5
        if received.code == 12:
            assert struct.unpack_from("<i4xf", received.payload) == (1, 3.0) and len(received.payload) % 96 == 0
    assert codes[:2] == [4, 3] and codes.count(11) == 1 and codes.index(11) < codes.index(12), codes
    assert struct.unpack_from("<3i", alarm) == (0, 1, 0) and struct.unpack_from("<f", alarm, 48) == (3.0,)
    assert alarm[64:69] == b"Demo\0" and alarm[464:480] == guid

    client.ask(114, b"1,196608,-1,-1\n4.5\nAnn\nA7\n\0", guid=guid)
    while (received := client.next()).code != 35:
        pass
    assert received.payload.startswith(b"1\t0\t1\t4.5\t0\t") and received.payload.endswith(b",1,0,0\n\0")

    # Both are answered, although the second comes before the first is carried out. It names another project's data.
    client.pushed.clear()
    other = b"-1\n" + path.replace(b"Demo", b"Other") + b"\n\n60\n\0"
    assert client.ask(121, guid=guid).check == client.ask(120, other, guid=guid).check == 0
    results = {}
    while len(results) < 2:
        if (received := client.next()).code in (21, 22):
            results[received.code] = received.p5
    assert results == {22: 0, 21: 1}, results
    client.ask(107, guid=guid)
    while (received := client.next()).code != 3:
        pass
    assert received.payload.endswith(b"Demo.dat\0")


def acknowledged(port):
    client = Client(port)
    client.ask(109, p5=1)
    print("ready", flush=True)
    while (received := client.next()).code != 17 or all(alarm[24] != 2 for alarm in received.alarms()):
        pass


def stranger(port, address):
    client = Client(port, address)
    assert (client.ask(7).check, client.ask(7, p5=1).check) == (0, 1)
    companion = [*range(132, 137), *range(143, 147), *range(148, 152), *range(161, 164)]
    assert [client.ask(code, b"0,0\n\0", p5=1).check for code in companion] == [1] * len(companion)


def nonsense(dice, real=b""):
    word = lambda: dice.choice([b"-1", b"0", b"1", b"2", b"11", b"99999", b"-2147483648", b"2147483647", b"1e308", b"nan", b"", b"x" * 400])
    line = lambda: dice.choice([b",", b"\t", b"\1"]).join(word() for _ in range(dice.randrange(1, 13)))
    lines = b"\n".join(line() for _ in range(dice.randrange(1, 8))) + b"\0"
    return dice.choice([b"", lines, lines, lines, dice.randbytes(dice.randrange(300)), dice.randbytes(1180), real[: len(real) // 2]])


def odd_number(dice):
    return dice.choice([0, 0, 1, 1, 2, 3, -1, 500, 2**31 - 1, -(2**31)])


def hostile(port, outside):
    client, dice = Client(port), random.Random(1)
    guid, _ = client.running_project()
    project = client.ask(5, guid=guid).payload
    for name in (b"../x.pro", b"sub\\..\\..\\x.pro", outside + b"/x.txt", b"Demo.pro"):
        assert client.ask(119, project.replace(b"FILE:\n\n", b"FILE:\n" + name + b"\n") + b"\0").check == 1, name
    assert client.ask(119, b"#ZELK-REMOTE-FILE:\n" + outside + b"/kept.pro\n\0").check == 1
    for code in (16, 115, 123, 138, 140, 153):
        assert client.ask(code, b"../x.pro\n0\n0\0", guid=guid).check == 1, code
    assert client.ask(118, outside + b"/kept.pro\n\0", guid=guid).check == 1
    assert client.ask(14, b"..\0").payload == b"DIRNONE\n"

    # These do what they are for whatever they carry, and would leave the rest nothing to work on.
    ending = [121, 129, 139]
    for code in [code for code in [*range(30), *range(100, 165)] if code not in ending] + ending:
        for _ in range(25):
            client.ask(code, nonsense(dice, project), dice.choice([0, 5, 2**32 - 1]), guid=dice.choice([guid, guid, NO_GUID]),
                       p5=odd_number(dice), p6=odd_number(dice))
        client.ask(code, b"\n" * (2 << 20), check=0, guid=guid)
        client.pushed.clear()
        greedy = Client(port)
        greedy.socket.sendall(frame(code, length=(64 << 20) + 1) if code % 2 else frame(code, b"cut", length=1000))
        greedy.socket.close()
        print("survived", code, flush=True)
    greedy = Client(port)
    greedy.socket.sendall(frame(119, length=2**32 - 1))
    assert [received for received in iter(lambda: greedy.stream.read(46), b"") if received[7] & 0x80] == []
    assert client.ask(7).p5 == 17


def spoil(port):
    listener = socket.create_server(("127.0.0.1", 0))
    print(listener.getsockname()[1], flush=True)
    near, far, dice = listener.accept()[0], Client(port), random.Random(2)
    threading.Thread(target=lambda: [far.socket.sendall(data) for data in iter(lambda: near.recv(65536), b"")], daemon=True).start()
    while (scans := Frame(far.stream)).code != 16:
        near.sendall(scans.head + scans.extension + scans.payload)
    # The first four end the watch or the link, as they should.
    for code in [code for code in [*range(37), 132] if code not in (0, 1, 8, 10, 9)]:
        for _ in range(40):
            near.sendall(frame(code, nonsense(dice, scans.payload), scans.guid, odd_number(dice), odd_number(dice)))
    near.sendall(frame(14, b"1,15,0,0,1\nSpoiled\n\0"))
    print("ok", flush=True)
    while True:
        if (received := Frame(far.stream)).word & REPLY:
            head = dice.choice([b"", b"DAM:\n1\np\ng\n", b"DEVICES:\n600\n", b"DIRCONTENT\n"])
            near.sendall(frame(received.word, head + nonsense(dice, received.payload), p5=17))


def delay(port):
    def relay(source, target):
        try:
            for data in iter(lambda: source.recv(65536), b""):
                time.sleep(0.3)
                target.sendall(data)
        except OSError:
            pass
        for end in (source, target):
            try:
                end.shutdown(socket.SHUT_RDWR)
            except OSError:
                pass

    listener = socket.create_server(("127.0.0.1", 0))
    print(listener.getsockname()[1], flush=True)
    while True:
        near = listener.accept()[0]
        try:
            far = socket.create_connection(("127.0.0.1", port))
        except OSError:
            near.close()
            continue
        for ends in ((near, far), (far, near)):
            threading.Thread(target=relay, args=ends, daemon=True).start()


def restart(port):
    near, guid, path = [], NO_GUID, b""

    def start():
        starter = Client(port)
        starter.ask(120, b"-1\n" + path + b"\n\n60\n\0", guid=guid)
        while starter.next().code != 28:
            pass

    def relay(source, target):
        stream = source.makefile("rb")
        try:
            while True:
                passed = Frame(stream)
                if passed.word == 5 and path:
                    start()
                target.sendall(passed.head + passed.extension + passed.payload)
        except (EOFError, OSError):
            target.close()

    def serve():
        while True:
            near.append(listener.accept()[0])
            far = socket.create_connection(("127.0.0.1", port))
            for ends in ((near[-1], far), (far, near[-1])):
                threading.Thread(target=relay, args=ends, daemon=True).start()

    listener = socket.create_server(("127.0.0.1", 0))
    print(listener.getsockname()[1], flush=True)
    threading.Thread(target=serve, daemon=True).start()
    sys.stdin.readline()
    stopper = Client(port)
    guid, info = stopper.running_project()
    stopper.ask(121, guid=guid)
    while stopper.next().code != 22:
        pass
    path = info[:300].rstrip(b"\0")
    for link in near:
        link.shutdown(socket.SHUT_RDWR)
    sys.stdin.read()


def join(port):
    client = Client(port)
    client.ask(109, p5=1)
    client.ask(107, guid=client.running_project()[0])
    return client


def desktop(port):
    client, count, end = join(port), 0, time.monotonic() + 1
    while True:
        try:
            count += 46 + len(client.next().payload)
        except EOFError:
            return
        if time.monotonic() >= end:
            print(count, flush=True)
            count, end = 0, end + 1


def crowd(port):
    def follow(client, served):
        try:
            while True:
                if client.next().code == 11:
                    served.set()
        except (EOFError, OSError):
            pass

    deaf = join(port)
    deaf.socket.sendall(frame(4, bytes(4), capacity=20000) * 1000)
    served = [threading.Event() for _ in range(10)]
    for event in served:
        threading.Thread(target=follow, args=(join(port), event), daemon=True).start()
    assert all(event.wait(60) for event in served)
    print("ok", flush=True)
    sys.stdin.read()


if __name__ == "__main__":
    globals()[sys.argv[1]](int(sys.argv[2]), *(argument.encode() for argument in sys.argv[3:]))
    print("ok", flush=True)

#include "support/central_server.h"

#include "engine/settings/program/settings.h"
#include "support/test_folder.h"

namespace {

constexpr char Program[] = R"py(
import os, socket, socketserver, struct, sys
folder, port = sys.argv[1], int(sys.argv[2])
MAGIC, REPLY, WANTS_ACK, LAYOUT = 0xFD0264B7, 1 << 31, 1 << 30, '<11I'
def crc(data):
    value = 0xFFFF
    for byte in data:
        value ^= byte
        for _ in range(8):
            value = value >> 1 ^ (0xA001 if value & 1 else 0)
    return struct.pack('>H', value)
def stored(name):
    path = os.path.join(folder, name)
    return open(path, 'rb').read() if os.path.exists(path) else b''
class Handler(socketserver.StreamRequestHandler):
    disable_nagle_algorithm = True
    def send(self, code, payload=b'', flags=0, name=b''):
        head = struct.pack(LAYOUT, MAGIC, code, 0, 0, 0, 0, 0, flags, len(name), len(name + payload), 0)
        self.wfile.write(head + crc(head) + name + payload)
    def handle(self):
        while len(head := self.rfile.read(46)) == 46:
            magic, code, *zeros, name_length, length, capacity = struct.unpack(LAYOUT, head[:44])
            assert magic == MAGIC and head[44:] == crc(head[:44]) and not any(zeros)
            payload = self.rfile.read(length)
            assert name_length == (payload.index(0) + 1 if code in (101, 102) else 0)
            if code != 208:
                with open(os.path.join(folder, 'received'), 'ab') as file:
                    file.write(b'%d %s\1' % (code, payload.replace(b'\0', b'|')))
            if not code & REPLY and stored('mute') != b'%d' % code:
                self.serve(code, payload, capacity)
    def serve(self, code, payload, capacity):
        name = {202: 'user.inf', 203: 'user.inf', 211: 'admin.log', 212: 'admin.log'}.get(code)
        if code in (206, 207): name = payload.rstrip(b'\0').decode()
        reply = b''
        if code == 208: reply = struct.pack('<i', int(stored('version') or 2))
        elif code == 201: reply = struct.pack('<i', not stored('reserved'))
        elif code in (202, 206, 211): reply = struct.pack('<i', len(stored(name)))
        elif code in (203, 207, 212): reply = stored(name)[:capacity - bool(stored('short'))]
        elif code == 1:
            open(os.path.join(folder, 'user.inf'), 'wb').write(payload)
            self.send(3 | WANTS_ACK)
        elif code == 5:
            self.send(2, b'unasked', 0, b'other.txt\0')
            self.send(1, b'escape', 0, b'..\\escape.txt\0')
            self.send(1, b'data', 0, b'Oven##2024_12_24_13_05_09.dat\0')
            self.send(1, b'project', 1, b'Oven##2024_12_24_13_05_09.pro\0')
            self.send(1, b'late', 0, b'late.txt\0')
        elif code == 6: self.send(2, b'setup', 0, payload)
        else: assert code in (2, 3, 4, 7, 11, 12, 101, 102)
        self.send(REPLY | 99, b'a stray reply')
        self.send(REPLY | code, reply)
socketserver.ThreadingTCPServer.allow_reuse_address = True
server = socketserver.ThreadingTCPServer(('127.0.0.1', port), Handler)
print('ready', flush=True)
server.serve_forever()
)py";

} // namespace

CentralServer::CentralServer()
{
    Store("received", {});
    ChangeSettings([this](BaseConfigInfo& settings) {
        settings.userFile.useKrs = true;
        settings.userFile.krsComputerName = TcpPeer::Address;
        settings.userFile.krsPort = m_port;
        settings.userFile.krsTimeoutSeconds = 30;
    });
}

void CentralServer::Up()
{
    m_process = std::make_unique<ChildProcess>(ChildProcess::Python,
                                               QStringList{"-c", Program, TestPath("krs"), QString::number(m_port)});
    EXPECT_EQ(m_process->ReadLine(), "ready");
}

void CentralServer::Store(const QString& name, const QByteArray& content) const
{
    WriteTestFile(TestPath("krs/" + name), content);
}

QStringList CentralServer::Received() const
{
    return QString::fromLatin1(ReadTestFile(TestPath("krs/received"))).split('\1', Qt::SkipEmptyParts);
}

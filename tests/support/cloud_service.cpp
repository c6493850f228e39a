#include "support/cloud_service.h"

#include "support/test_folder.h"

namespace {

constexpr char Program[] = R"py(
import http.server, os, ssl, sys, urllib.parse
folder, certificate, key = sys.argv[1:]
SESSION = 'k3xq0mz5'
def crc(text):
    value = 0xFFFF
    for byte in text.encode():
        value ^= byte
        for _ in range(8):
            value = value >> 1 ^ (0xA001 if value & 1 else 0)
    return value >> 8 | (value & 0xFF) << 8
def mood():
    return open(folder + '/cloud-mood').read() if os.path.exists(folder + '/cloud-mood') else '0'
class Handler(http.server.BaseHTTPRequestHandler):
    protocol_version = 'HTTP/1.1'
    disable_nagle_algorithm = True
    def log_message(self, *arguments): pass
    def answer(self, status, *headers, chunked=False):
        self.send_response(status)
        for header in headers + (('Transfer-Encoding', 'chunked') if chunked else ('content-length', '6'),):
            self.send_header(*header)
        self.end_headers()
        self.wfile.write(b'6\r\n<html>\r\n0\r\n\r\n' if chunked else b'<html>')
    def logged_in(self):
        return self.path == '/ZELKData/Put' and self.headers['Cookie'] == f'ASP.NET_SessionId={SESSION}; auth=yes'
    def do_GET(self):
        if mood() == '1': self.answer(503)
        elif self.path == '/PLANT': self.answer(302, ('Location', '/Login.aspx?ReturnUrl=%2f'))
        elif self.path == '/Login.aspx':
            self.answer(200, ('Set-Cookie', f'ASP.NET_SessionId={SESSION}; path=/; HttpOnly'), chunked=True)
        else: self.answer(200 if self.logged_in() else 404)
    def do_POST(self):
        form = urllib.parse.parse_qs(self.rfile.read(int(self.headers['Content-Length'])).decode())
        if self.path == '/Login.aspx' and self.headers['Cookie'] == 'ASP.NET_SessionId=' + SESSION and form == {
                'username': ['#_ZELKData_#'], 'userid': [str(crc(SESSION))], 'password': ['513291']}:
            self.answer(302, ('Location', '/ZELKData/Put'), ('Set-Cookie', 'auth=yes'),
                        ('Set-Cookie', 'ASP.NET_SessionId=' + SESSION))
        elif self.logged_in() and list(form) == ['data'] and mood() == '0':
            with open(folder + '/cloud-messages', 'ab') as file:
                file.write(form['data'][0].encode() + b'\0')
            self.answer(302, ('Location', self.path))
        else: self.answer(500)
server = http.server.HTTPServer(('127.0.0.1', 0), Handler)
if certificate:
    context = ssl.SSLContext(ssl.PROTOCOL_TLS_SERVER)
    context.load_cert_chain(certificate, key)
    server.socket = context.wrap_socket(server.socket, server_side=True)
print(f"{'https' if certificate else 'http'}://localhost:{server.server_port}/plant", flush=True)
server.serve_forever()
)py";

} // namespace

CloudService::CloudService(const TestCertificate& certificate)
    : m_process(ChildProcess::Python, {"-c", Program, TestFolder(), certificate.certificateFile, certificate.keyFile}),
      m_url(m_process.ReadLine())
{
}

void CloudService::Set(Mood mood) const
{
    WriteTestFile(TestPath("cloud-mood"), QByteArray::number(static_cast<int>(mood)));
}

QStringList CloudService::Messages() const
{
    const QString path = TestPath("cloud-messages");
    return QFile::exists(path)
               ? QString::fromUtf8(QByteArrayView(ReadTestFile(path))).split(QChar::Null, Qt::SkipEmptyParts)
               : QStringList();
}

#pragma once

#include "support/child_process.h"
#include "support/test_folder.h"

#include <QDir>

/// pyftpdlib on a free loopback port, serving the folder "ftp" of the test's folder. It breaks off the download of any
/// file whose name begins with "cut", and ends the session at the first upload of one that begins with "late".
class FtpServer {
public:
    explicit FtpServer(const QString& user = "user", const QString& password = "secret")
        : m_process(ChildProcess::Python, {"-c", Script, Root(), user, password}), m_port(m_process.ReadLine().toInt())
    {
    }

    static QString Root()
    {
        QDir().mkpath(TestPath("ftp"));
        return TestPath("ftp");
    }
    int Port() const { return m_port; }

private:
    static constexpr char Script[] = R"(
import io, logging, os, sys
from pyftpdlib import authorizers, filesystems, handlers, servers
class Cut(io.FileIO):
    def read(self, size):
        if self.tell():
            raise OSError(5, "cut")
        return super().read(10)
class Files(filesystems.AbstractedFS):
    def open(self, name, mode):
        return Cut(name) if os.path.basename(name).startswith("cut") else super().open(name, mode)
class Handler(handlers.FTPHandler):
    late = set()
    def ftp_STOR(self, file, mode="w"):
        if os.path.basename(file).startswith("late") and file not in self.late:
            self.late.add(file)
            self.respond("421 Timeout.")
            return self.close_when_done()
        return super().ftp_STOR(file, mode)
logging.basicConfig(level=logging.CRITICAL)
handler = Handler
handler.authorizer = authorizers.DummyAuthorizer()
handler.authorizer.add_user(sys.argv[2], sys.argv[3], sys.argv[1], perm="elradfmw")
handler.abstracted_fs, handler.use_sendfile, handler.auth_failed_timeout = Files, False, 0.01
server = servers.FTPServer(("127.0.0.1", 0), handler)
print(server.address[1], flush=True)
server.serve_forever()
)";

    ChildProcess m_process;
    int m_port;
};

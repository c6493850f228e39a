#pragma once

#include <QByteArray>
#include <QString>

namespace platform {

/// A named block of shared memory that another program has created. After a failure `LastErrorCode` tells why.
class SharedMemory {
public:
    /// Opens it for reading and writing; never creates it.
    explicit SharedMemory(const QString& name);
    ~SharedMemory();
    SharedMemory(const SharedMemory&) = delete;
    SharedMemory& operator=(const SharedMemory&) = delete;

    bool IsOpen() const { return m_descriptor >= 0; }
    /// Zeros stand for what lies beyond its end.
    QByteArray Read(int offset, int count) const;
    bool Write(int offset, QByteArrayView bytes) const;

private:
    int m_descriptor;
};

} // namespace platform

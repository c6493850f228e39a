#include "platform/shared_memory.h"

#include "platform/file_error.h"

#include <cerrno>
#include <fcntl.h>
#include <sys/mman.h>
#include <unistd.h>

namespace platform {

SharedMemory::SharedMemory(const QString& name) : m_descriptor(shm_open(name.toUtf8().constData(), O_RDWR, 0))
{
    if (!IsOpen())
        FailWith(errno);
}

SharedMemory::~SharedMemory()
{
    if (IsOpen())
        close(m_descriptor);
}

QByteArray SharedMemory::Read(int offset, int count) const
{
    QByteArray bytes(count, '\0');
    return pread(m_descriptor, bytes.data(), static_cast<std::size_t>(count), offset) < 0 ? bytes.fill('\0') : bytes;
}

bool SharedMemory::Write(int offset, QByteArrayView bytes) const
{
    return pwrite(m_descriptor, bytes.data(), static_cast<std::size_t>(bytes.size()), offset) == bytes.size();
}

} // namespace platform

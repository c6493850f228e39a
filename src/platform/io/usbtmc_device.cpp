#include "platform/io/usbtmc_device.h"

#include <QDir>
#include <QFile>

#include <cerrno>
#include <fcntl.h>
#include <linux/usb/tmc.h>
#include <poll.h>
#include <sys/ioctl.h>
#include <unistd.h>

namespace platform {

namespace {

/// The driver refuses shorter ones.
constexpr std::chrono::milliseconds LeastTimeout{100};

/// Empty for an entry that is no instrument.
QString SerialNumberOf(const QString& entry)
{
    // The entry leads to an interface of the instrument.
    QFile file(TheUsbTmcFolders().entries + '/' + entry + "/device/../serial");
    return file.open(QIODevice::ReadOnly) ? QString::fromUtf8(file.readAll()).trimmed() : QString();
}

} // namespace

UsbTmcFolders& TheUsbTmcFolders()
{
    static UsbTmcFolders folders;
    return folders;
}

bool UsbTmcDevice::Open(const QString& serialNumber)
{
    Close();
    const QString wanted = serialNumber.trimmed();
    for (const QString& entry : QDir(TheUsbTmcFolders().entries).entryList({"usbtmc*"})) {
        if (wanted.isEmpty() || SerialNumberOf(entry).compare(wanted, Qt::CaseInsensitive) != 0)
            continue;
        m_fd = ::open(QFile::encodeName(TheUsbTmcFolders().devices + '/' + entry).constData(),
                      O_RDWR | O_CLOEXEC | O_NOCTTY);
        return IsOpen();
    }
    return false;
}

void UsbTmcDevice::Close()
{
    if (IsOpen())
        ::close(m_fd);
    m_fd = -1;
}

bool UsbTmcDevice::Write(QByteArrayView message, std::chrono::milliseconds limit)
{
    return Prepare(limit, POLLOUT) && (::write(m_fd, message.data(), message.size()) == message.size() || Failed());
}

std::optional<QByteArray> UsbTmcDevice::Read(qsizetype longest, std::chrono::milliseconds limit)
{
    QByteArray message;
    do {
        const qsizetype before = message.size();
        message.resize(longest);
        const ssize_t count = Prepare(limit, POLLIN) ? ::read(m_fd, message.data() + before, longest - before) : 0;
        if (count < 0)
            Failed();
        if (count <= 0)
            return std::nullopt;
        message.truncate(before + count);
    } while (message.size() < longest && !IsMessageComplete());
    return message;
}

/// An instrument may send a long one in several transfers.
bool UsbTmcDevice::IsMessageComplete() const
{
    constexpr __u8 EndOfMessage = 1;
    __u8 attributes = EndOfMessage;
    ::ioctl(m_fd, USBTMC_IOCTL_MSG_IN_ATTR, &attributes);
    return attributes & EndOfMessage;
}

/// The driver times its transfers itself; with a device that does not, only a poll keeps the limit.
bool UsbTmcDevice::Prepare(std::chrono::milliseconds limit, short events)
{
    auto milliseconds = static_cast<__u32>(std::max(limit, LeastTimeout).count());
    if (!IsOpen())
        return false;
    if (::ioctl(m_fd, USBTMC_IOCTL_SET_TIMEOUT, &milliseconds) == 0)
        return true;
    pollfd entry{m_fd, events, 0};
    return ::poll(&entry, 1, static_cast<int>(milliseconds)) > 0;
}

bool UsbTmcDevice::Failed()
{
    // Anything else is the instrument's failure, behind which it may answer again.
    if (errno == ENODEV || errno == EIO || errno == ENXIO)
        Close();
    return false;
}

} // namespace platform

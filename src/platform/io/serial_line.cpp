#include "platform/io/serial_line.h"

#include "platform/io/io_wait.h"

#include <QFile>
#include <QSettings>

#include <asm/termbits.h> // termios2, which takes any baud rate
#include <fcntl.h>
#include <linux/serial.h>
#include <poll.h>
#include <sys/file.h>
#include <sys/ioctl.h>
#include <thread>
#include <unistd.h>
#include <utility>

namespace platform {
namespace {

using namespace std::chrono_literals;

constexpr const char* ModemKey = "Modems/Ports";

QSettings PortSettings()
{
    return QSettings("zelk", "ports");
}

QString PortKey(int comNumber)
{
    return QStringLiteral("SerialPorts/COM%1").arg(comNumber);
}

bool MakeRaw(int fd)
{
    termios2 mode{};
    if (ioctl(fd, TCGETS2, &mode) != 0)
        return false;
    mode.c_iflag = IGNBRK;
    mode.c_oflag = 0;
    mode.c_lflag = 0;
    mode.c_cflag |= CREAD | CLOCAL;
    mode.c_cc[VMIN] = 1;
    mode.c_cc[VTIME] = 0;
    return ioctl(fd, TCSETS2, &mode) == 0;
}

tcflag_t ParityBits(Parity parity)
{
    switch (parity) {
    case Parity::Odd:
        return PARENB | PARODD;
    case Parity::Even:
        return PARENB;
    case Parity::Mark:
        return PARENB | CMSPAR | PARODD;
    case Parity::Space:
        return PARENB | CMSPAR;
    default:
        return 0;
    }
}

tcflag_t SizeBits(int dataBits)
{
    switch (dataBits) {
    case 5:
        return CS5;
    case 6:
        return CS6;
    case 7:
        return CS7;
    default:
        return CS8;
    }
}

/// Pseudo terminals and some adapters keep no count; their lines never show an error.
std::int64_t CountLineErrors(int fd)
{
    serial_icounter_struct counts{};
    if (ioctl(fd, TIOCGICOUNT, &counts) != 0)
        return 0;
    return std::int64_t{counts.frame} + counts.parity + counts.overrun + counts.buf_overrun + counts.brk;
}

int QueueLength(int fd, unsigned long queue)
{
    int bytes = 0;
    return ioctl(fd, queue, &bytes) == 0 ? bytes : 0;
}

/// Whether the output went out; false once a handshake holds it up.
bool DrainOutput(int fd)
{
    constexpr auto Stall = 500ms;
    Deadline deadline(Stall);
    for (int left = QueueLength(fd, TIOCOUTQ); left > 0;) {
        if (deadline.Remaining() == 0ms)
            return false;
        std::this_thread::sleep_for(5ms);
        const int before = std::exchange(left, QueueLength(fd, TIOCOUTQ));
        if (left < before)
            deadline = Deadline(Stall);
    }
    return true;
}

} // namespace

QString SerialDevicePath(int comNumber)
{
    return PortSettings().value(PortKey(comNumber), QStringLiteral("/dev/ttyS%1").arg(comNumber - 1)).toString();
}

void SetSerialDevicePath(int comNumber, const QString& path)
{
    QSettings settings = PortSettings();
    if (path.isEmpty())
        settings.remove(PortKey(comNumber));
    else
        settings.setValue(PortKey(comNumber), path);
}

std::vector<int> EnumerateComPorts()
{
    constexpr int HighestComNumber = 256;
    std::vector<int> numbers;
    for (int number = 1; number <= HighestComNumber; ++number) {
        if (::access(SerialDevicePath(number).toLocal8Bit().constData(), F_OK) == 0)
            numbers.push_back(number);
    }
    return numbers;
}

std::vector<int> ModemComNumbers()
{
    std::vector<int> comNumbers;
    for (const QString& entry : PortSettings().value(ModemKey).toStringList())
        comNumbers.push_back(entry.toInt());
    return comNumbers;
}

void SetModemComNumbers(const std::vector<int>& comNumbers)
{
    QStringList entries;
    for (const int number : comNumbers)
        entries.append(QString::number(number));
    PortSettings().setValue(ModemKey, entries);
}

SerialLine::~SerialLine()
{
    Close();
}

bool SerialLine::Open(const QString& path)
{
    Close();
    const int fd = open(QFile::encodeName(path).constData(), O_RDWR | O_NOCTTY | O_NONBLOCK | O_CLOEXEC);
    if (fd < 0)
        return false;
    if (flock(fd, LOCK_EX | LOCK_NB) != 0 || !MakeRaw(fd)) {
        close(fd);
        return false;
    }
    m_fd = fd;
    m_errorCount = CountLineErrors(fd);
    DiscardInput();
    return true;
}

void SerialLine::Close()
{
    if (!IsOpen())
        return;
    // With output that is held up, close() would wait half a minute.
    if (!DrainOutput(m_fd))
        DiscardOutput();
    close(std::exchange(m_fd, -1));
}

bool SerialLine::IsGone() const
{
    pollfd state{m_fd, 0, 0};
    return !IsOpen() || (poll(&state, 1, 0) > 0 && (state.revents & POLLHUP) != 0);
}

bool SerialLine::Apply(const LineSettings& settings)
{
    termios2 mode{};
    if (settings.baudRate <= 0 || ioctl(m_fd, TCGETS2, &mode) != 0)
        return false;
    mode.c_cflag = BOTHER | CREAD | CLOCAL | HUPCL | SizeBits(settings.dataBits) | ParityBits(settings.parity);
    mode.c_ispeed = mode.c_ospeed = static_cast<speed_t>(settings.baudRate);
    if (settings.stopBits != StopBits::One)
        mode.c_cflag |= CSTOPB;
    if (settings.handshake == Handshake::Hardware)
        mode.c_cflag |= CRTSCTS;
    mode.c_iflag = IGNBRK | (settings.handshake == Handshake::Software ? IXON : 0);
    if (ioctl(m_fd, TCSETS2, &mode) != 0)
        return false;
    // Instruments and converters draw power from these lines or wait for them.
    const int lines = TIOCM_DTR | TIOCM_RTS;
    ioctl(m_fd, TIOCMBIS, &lines);
    return true;
}

std::optional<std::size_t> SerialLine::Read(std::span<std::uint8_t> buffer, std::chrono::milliseconds limit)
{
    if (buffer.empty())
        return 0;
    const Deadline deadline(limit);
    do {
        const ssize_t count = read(m_fd, buffer.data(), buffer.size());
        if (count > 0)
            return count;
        if (count == 0 || !WouldBlock())
            return std::nullopt;
    } while (deadline.Remaining() > 0ms && deadline.Wait(m_fd, POLLIN));
    return 0;
}

bool SerialLine::Write(QByteArrayView data, std::chrono::milliseconds limit)
{
    const Deadline deadline(limit);
    while (!data.isEmpty()) {
        const ssize_t count = write(m_fd, data.data(), static_cast<std::size_t>(data.size()));
        if (count > 0)
            data = data.sliced(count);
        else if ((count < 0 && !WouldBlock()) || deadline.Remaining() == 0ms || !deadline.Wait(m_fd, POLLOUT))
            return false;
    }
    return IsOpen();
}

std::size_t SerialLine::BytesWaiting() const
{
    return static_cast<std::size_t>(QueueLength(m_fd, FIONREAD));
}

void SerialLine::DiscardInput()
{
    ioctl(m_fd, TCFLSH, TCIFLUSH);
}

void SerialLine::DiscardOutput()
{
    ioctl(m_fd, TCFLSH, TCOFLUSH);
}

bool SerialLine::HasCarrier() const
{
    int lines = 0;
    return ioctl(m_fd, TIOCMGET, &lines) == 0 && (lines & TIOCM_CAR) != 0;
}

bool SerialLine::TakeLineError()
{
    const std::int64_t before = std::exchange(m_errorCount, CountLineErrors(m_fd));
    return m_errorCount != before;
}

} // namespace platform

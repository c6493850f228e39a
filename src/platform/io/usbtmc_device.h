#pragma once

#include <QByteArray>
#include <QString>

#include <chrono>
#include <optional>

namespace platform {

/// Where the system lists the instruments on USB. Only tests change it, before any is opened.
struct UsbTmcFolders {
    QString entries = "/sys/class/usbmisc";
    QString devices = "/dev";
};
UsbTmcFolders& TheUsbTmcFolders();

/// An instrument on USB that takes and gives whole messages. One thread at a time.
class UsbTmcDevice {
public:
    UsbTmcDevice() = default;
    UsbTmcDevice(const UsbTmcDevice&) = delete;
    UsbTmcDevice& operator=(const UsbTmcDevice&) = delete;
    ~UsbTmcDevice() { Close(); }

    /// By its serial number, without regard to case. Does not wait.
    bool Open(const QString& serialNumber);
    void Close();
    /// False also once it has been unplugged.
    bool IsOpen() const { return m_fd >= 0; }

    // These wait for the instrument, up to the limit.
    bool Write(QByteArrayView message, std::chrono::milliseconds limit);
    std::optional<QByteArray> Read(qsizetype longest, std::chrono::milliseconds limit);

private:
    bool Prepare(std::chrono::milliseconds limit, short events);
    bool IsMessageComplete() const;
    bool Failed();

    int m_fd = -1;
};

} // namespace platform

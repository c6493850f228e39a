#include "drivers/gl_logger/gl_usb.h"

#include "common/log/log.h"
#include "common/numbers/number_scanner.h"
#include "common/prompts.h"
#include "drivers/gl_logger/texts.h"
#include "engine/devices/ports/texts.h"
#include "engine/devices/table/device_table.h"
#include "platform/library.h"

#include <atomic>
#include <mutex>

namespace {

constexpr int LongestLine = 2000;
constexpr int MostLinesBeforeId = 20;
constexpr int MostDevicesOnBus = 100;
constexpr int LongestDiscard = 4096;

struct UsbLibrary {
    int (*open)() = nullptr;
    int (*close)(int handle) = nullptr;
    int (*write)(int handle, const void* bytes, int count, int* written, int milliseconds) = nullptr;
    int (*read)(int handle, void* bytes, int count, int* received, int milliseconds) = nullptr;
    int (*readInBackground)(int handle, void* bytes, int count, void* status) = nullptr;
    int (*lastError)() = nullptr;

    bool Load()
    {
        const QString name = qEnvironmentVariable("ZELK_GL_USB_LIBRARY");
        return !name.isEmpty() && m_library.Load(name) && m_library.Resolve("GtcUSBr_OpenDevice", open) &&
               m_library.Resolve("GtcUSBr_CloseDevice", close) && m_library.Resolve("GtcUSBr_WriteDevice", write) &&
               m_library.Resolve("GtcUSBr_ReadDevice", read) &&
               m_library.Resolve("GtcUSBr_ReadDeviceEx", readInBackground) &&
               m_library.Resolve("GtcUSBr_GetLastError", lastError);
    }

private:
    platform::Library m_library;
};

/// Null while it is missing.
const UsbLibrary* TheLibrary()
{
    static std::mutex mutex;
    static std::optional<UsbLibrary> loaded;
    const std::scoped_lock lock(mutex);
    if (!loaded) {
        UsbLibrary library;
        if (library.Load())
            loaded = library;
    }
    return loaded ? &*loaded : nullptr;
}

/// 0: none.
std::atomic<int>& HandleOf(int index)
{
    static std::array<std::atomic<int>, MaxDevices + 1> handles;
    return handles.at(index);
}

int TimeoutOf(int index)
{
    return static_cast<int>(GetDevice(index).timeout * 1000);
}

bool Write(const UsbLibrary& library, int handle, QByteArrayView text, int milliseconds)
{
    int written = 0;
    return library.write(handle, text.data(), static_cast<int>(text.size()), &written, milliseconds) != 0;
}

QByteArray ReadLine(const UsbLibrary& library, int handle, int milliseconds)
{
    QByteArray line;
    while (line.size() < LongestLine && !line.endsWith('\n')) {
        char byte = 0;
        int received = 0;
        library.read(handle, &byte, 1, &received, milliseconds);
        if (received <= 0)
            break;
        line += byte;
    }
    return line;
}

/// -1 when it does not tell.
int ReadUsbId(const UsbLibrary& library, int handle, int milliseconds)
{
    Write(library, handle, "*IDN?\r\n", milliseconds);
    if (ReadLine(library, handle, milliseconds).isEmpty())
        return -1;
    Write(library, handle, ":IF:ID?\r\n", milliseconds);
    for (int count = 0; count < MostLinesBeforeId; ++count) {
        const QByteArray line = ReadLine(library, handle, milliseconds);
        if (line.isEmpty())
            break;
        constexpr QByteArrayView Key = ":IF:ID";
        if (!line.contains(":IF"))
            continue;
        int id = -1;
        if (const qsizetype at = line.indexOf(Key); at >= 0)
            NumberScanner(QByteArrayView(line).sliced(at + Key.size())).Read(id);
        return id;
    }
    return -1;
}

} // namespace

bool LoadGLUsbLibrary(bool quiet)
{
    if (TheLibrary())
        return true;
    if (!quiet) {
        WriteTrace("LoadLibrary error gtcusbr.dll");
        ShowMessage(text::PortMessageCaption, text::VendorLibraryMissing);
    }
    return false;
}

bool OpenGLUsbDevice(int index)
{
    // Another search would hold the very logger that this one looks for.
    static std::mutex searchMutex;
    const std::scoped_lock lock(searchMutex);
    const UsbLibrary* const library = TheLibrary();
    if (!library)
        return false;
    CloseGLUsbDevice(index);
    const int wanted = LeadingInt(GetDevice(index).usbId);
    std::vector<int> rejected;
    while (std::ssize(rejected) < MostDevicesOnBus && HandleOf(index) == 0) {
        const int handle = library->open();
        if (handle == 0)
            break;
        if (ReadUsbId(*library, handle, TimeoutOf(index)) == wanted)
            HandleOf(index) = handle;
        else
            rejected.push_back(handle);
    }
    library->lastError();
    for (const int handle : rejected)
        library->close(handle);
    return HandleOf(index) != 0;
}

void CloseGLUsbDevice(int index)
{
    if (const int handle = HandleOf(index).exchange(0); handle != 0)
        TheLibrary()->close(handle);
}

bool IsGLUsbDeviceOpen(int index)
{
    return HandleOf(index) != 0;
}

bool WriteToGLUsb(int index, QByteArrayView text)
{
    const int handle = HandleOf(index);
    return handle != 0 && Write(*TheLibrary(), handle, text, TimeoutOf(index));
}

QByteArray ReadLineFromGLUsb(int index)
{
    const int handle = HandleOf(index);
    return handle != 0 ? ReadLine(*TheLibrary(), handle, TimeoutOf(index)) : QByteArray();
}

int DiscardGLUsbInput(int index)
{
    const int handle = HandleOf(index);
    int discarded = 0;
    for (int received = 1; handle != 0 && received > 0 && discarded < LongestDiscard; discarded += received) {
        char byte = 0;
        received = 0;
        TheLibrary()->read(handle, &byte, 1, &received, 0);
    }
    return discarded;
}

bool GLUsbBlockRead::Start(int index, qsizetype offset, qsizetype count)
{
    const int handle = HandleOf(index);
    if (handle == 0 || offset + count > std::ssize(m_buffer))
        return false;
    m_offset = offset;
    m_count = count;
    std::atomic_ref(m_status.received) = 0;
    m_status.state = 0;
    return TheLibrary()->readInBackground(handle, m_buffer.data() + offset, static_cast<int>(count), &m_status) != 0;
}

QByteArrayView GLUsbBlockRead::Received() const
{
    const qsizetype received = std::atomic_ref(m_status.received).load();
    return {m_buffer.data(), m_offset + std::min(received, m_count)};
}

// Stands in for the manufacturer's USB library with two loggers, whose ids are 1 and 2. A test takes them off the bus
// and looks at them with StandInLogger.

#include "../support/gl_simulator.h"

#include <algorithm>
#include <cstring>
#include <mutex>
#include <utility>

namespace {

struct Plugged {
    GLSimulator logger;
    std::string output;
    std::string line;
    bool open = false;
    bool present = true;
};

std::mutex mutex;

Plugged* Loggers()
{
    static Plugged loggers[2];
    static const bool made = [] {
        for (int number = 0; number < 2; ++number) {
            loggers[number].logger.model = "GL240";
            loggers[number].logger.usbId = number + 1;
            loggers[number].logger.channels = {{"CH1"}, {"CH2"}};
            loggers[number].logger.channels[0].raw = 10000 * (number + 1);
        }
        return true;
    }();
    static_cast<void>(made);
    return loggers;
}

Plugged* Find(int handle)
{
    Plugged* const found = handle == 1 || handle == 2 ? &Loggers()[handle - 1] : nullptr;
    return found && found->open && found->present ? found : nullptr;
}

std::size_t Take(Plugged& plugged, void* bytes, int count)
{
    const std::size_t taken = std::min<std::size_t>(count, plugged.output.size());
    std::memcpy(bytes, plugged.output.data(), taken);
    plugged.output.erase(0, taken);
    return taken;
}

} // namespace

extern "C" {

GLSimulator* StandInLogger(int id)
{
    return &Loggers()[id - 1].logger;
}

void StandInPlug(int id, bool present)
{
    const std::scoped_lock lock(mutex);
    Loggers()[id - 1].present = present;
    Loggers()[id - 1].output.clear();
}

int StandInOpenCount()
{
    const std::scoped_lock lock(mutex);
    return int{Loggers()[0].open} + int{Loggers()[1].open};
}

int GtcUSBr_OpenDevice()
{
    const std::scoped_lock lock(mutex);
    for (int handle = 1; handle <= 2; ++handle) {
        Plugged& plugged = Loggers()[handle - 1];
        if (plugged.present && !plugged.open) {
            plugged.open = true;
            return handle;
        }
    }
    return 0;
}

int GtcUSBr_CloseDevice(int handle)
{
    const std::scoped_lock lock(mutex);
    Loggers()[handle - 1].open = false;
    return 1;
}

int GtcUSBr_WriteDevice(int handle, const void* bytes, int count, int* written, int)
{
    const std::scoped_lock lock(mutex);
    Plugged* const plugged = Find(handle);
    if (!plugged)
        return 0;
    for (int i = 0; i < count; ++i) {
        const char byte = static_cast<const char*>(bytes)[i];
        if (byte == '\n')
            plugged->output += plugged->logger.Answer(std::exchange(plugged->line, {}));
        else if (byte != '\r')
            plugged->line += byte;
    }
    *written = count;
    return 1;
}

int GtcUSBr_ReadDevice(int handle, void* bytes, int count, int* received, int)
{
    const std::scoped_lock lock(mutex);
    Plugged* const plugged = Find(handle);
    *received = plugged ? static_cast<int>(Take(*plugged, bytes, count)) : 0;
    return *received > 0;
}

int GtcUSBr_ReadDeviceEx(int handle, void* bytes, int count, void* status)
{
    const std::scoped_lock lock(mutex);
    Plugged* const plugged = Find(handle);
    if (!plugged)
        return 0;
    static_cast<std::uint32_t*>(status)[1] = static_cast<std::uint32_t>(Take(*plugged, bytes, count));
    return 1;
}

int GtcUSBr_GetLastError()
{
    return 0;
}
}

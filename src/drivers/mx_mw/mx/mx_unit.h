#pragma once

#include "drivers/mx_mw/mx/mx_library.h"
#include "platform/wait_turns.h"

#include <QString>

#include <memory>
#include <mutex>

struct DeviceInterfaceData;

/// Both libraries; they stay loaded. Without them the user is told, and nothing but settings and setup files works.
bool LoadMXLibraries();
bool AreMXLibrariesLoaded();
/// Null without the library.
const ZelkMxSearchFunctions* MXSearchFunctions();

/// The connection to one MX100. Any thread but the measurement thread: calls wait for the unit, and for each other.
class MXUnit {
public:
    static constexpr int Port = 34316;
    /// In seconds, while it is set up.
    static constexpr int SetupTimeout = 10;

    /// That of the device with this index.
    static MXUnit& Of(int index);

    ~MXUnit() { Disconnect(); }

    /// The library's result; 0 also when it is connected already. A failure is traced.
    int Connect(const DeviceInterfaceData& device);
    void Disconnect();

    /// `unit.Call(&ZelkMxFunctions::getStatus, &status)`. True for success.
    template <class... Parameters, class... Arguments>
    bool Call(std::int32_t (*ZelkMxFunctions::*function)(ZelkMxUnit*, Parameters...), Arguments... arguments)
    {
        return Result(function, arguments...) == 0;
    }
    template <class... Parameters, class... Arguments>
    int Result(std::int32_t (*ZelkMxFunctions::*function)(ZelkMxUnit*, Parameters...), Arguments... arguments)
    {
        int result = ZELK_MX_NOT_CONNECTED;
        platform::TakeWaitTurnsDuring([&] {
            const std::scoped_lock lock(m_mutex);
            if (m_unit)
                result = (Functions()->*function)(m_unit, arguments...);
        });
        return result;
    }
    /// That of ordinary exchanges, which follows from the device's.
    bool RestoreTimeout(const DeviceInterfaceData& device);

    /// Null without the library.
    static const ZelkMxFunctions* Functions();

private:
    std::mutex m_mutex;
    ZelkMxUnit* m_unit = nullptr;
};

/// Of a record, whose texts may lack their end.
QString MXText(const char (&text)[ZELK_MX_TEXT]);
void SetMXText(char (&target)[ZELK_MX_TEXT], const QString& text);

#include "drivers/easybus/easybus_logger.h"

#include "common/time/clock.h"
#include "drivers/easybus/easybus_driver.h"
#include "drivers/kit/downloads/gap_downloader.h"
#include "engine/devices/connection/device_io.h"

#include <QScopeGuard>

namespace {

constexpr int LoggingQuery = 0x0031;
constexpr int LoggingBit = 0x8000;

// For `EasybusCode::LoggerSwitch`.
constexpr int LoggingOn = 0x8031;
constexpr int MeasurementBegins = 0x802F;
constexpr int MeasurementRuns = 0x8030;
constexpr int MeasurementEnds = 0x0030;

// For `EasybusCode::LoggerControl`.
constexpr int StopLogger = 0x0000;
constexpr int ClearLogger = 0xE000;
constexpr int RunLogger = 0xC000;

/// The mode in which a logger that runs is left as it is.
constexpr int ContinuousMode = 0x2000;
constexpr double ClockTolerance = 5;
constexpr double SearchTimeout = 0.2;
constexpr int LastAddress = 254;

bool StopsAndRestarts(int mode)
{
    return mode == 0x4000 || mode == 0x8000 || mode == 0xC000;
}

bool StopAndClear(const EasybusLink& link)
{
    if (!link.AskWithWord(EasybusCode::LoggerControl, StopLogger).IsFrame())
        return false;
    link.AskWithWord(EasybusCode::LoggerControl, ClearLogger);
    return true;
}

/// The address of the device whose logger serves the module. Serial numbers count up with the channels.
std::optional<int> FindBaseAddress(const DriverCall& call, const EBDeviceSettings& module)
{
    const int own = call.device.secAddress;
    if (module.isMainModule)
        return own;
    const auto restore = qScopeGuard([index = call.index, timeout = SetDeviceTimeout(call.index, SearchTimeout)] {
        SetDeviceTimeout(index, timeout);
    });
    const qlonglong wanted = module.serialNumber.toLongLong() - module.channelOffset;
    const auto isThere = [&](int address) {
        const EasybusReply reply = EasybusLink(call.index, address).Ask(EasybusCommand::ReadSerialNumber);
        return reply.IsData() && reply.SerialNumber().toLongLong() == wanted;
    };
    const int likely = own - module.channelOffset;
    if (likely >= 0 && isThere(likely))
        return likely;
    for (int address = 0; address <= LastAddress; ++address) {
        if (address != own && address != likely && isThere(address))
            return address;
    }
    return std::nullopt;
}

} // namespace

void StartEasybusLogger(const DriverCall& call, const EBDeviceSettings& module)
{
    const EasybusReply state = EasybusLink(call.index).AskWithWord(EasybusCode::LoggingState, LoggingQuery);
    if (!state.IsData())
        return;
    const int mode = module.loggerConfiguration & EBDeviceSettings::LoggerModeBits;
    const bool mayStop = StopsAndRestarts(mode) || mode == ContinuousMode;
    const bool isLogging = (state.Word() & LoggingBit) != 0;
    bool restart = StopsAndRestarts(mode) && !(isLogging && IsDeviceMemoryAwaited(call.index));
    const EasybusLink own(call.index);
    EasybusLink base = own;
    if (!isLogging || restart) {
        const std::optional<int> address = FindBaseAddress(call, module);
        if (!address)
            return;
        base = EasybusLink(call.index, *address);
        if (mayStop && StopAndClear(base))
            restart = true;
        base.AskWithWord(EasybusCode::LoggerSwitch, LoggingOn);
    }
    if (restart || !mayStop) {
        own.Ask(EasybusCode::LoggerTime);
        if (const std::optional<std::uint32_t> now = GetEasybusTime())
            own.AskWithDoubleWord(EasybusCode::SetLoggerTime, *now);
        base.AskWithWord(EasybusCode::LoggerControl, RunLogger);
    }
    base.AskWithWord(EasybusCode::LoggerSwitch, MeasurementBegins);
    base.AskWithWord(EasybusCode::LoggerSwitch, MeasurementRuns);
}

void EndEasybusLogging(int index)
{
    EasybusLink(index).AskWithWord(EasybusCode::LoggerSwitch, MeasurementEnds);
}

bool SetEasybusClock(const DriverCall& call, bool query, const std::stop_token&)
{
    if (!EasybusDriver::SettingsOf(call.own).hasLogger)
        return false;
    const EasybusLink link(call.index);
    if (query) {
        const std::optional<std::uint32_t> clock = link.Ask(EasybusCode::Clock).DoubleWord();
        if (!clock || std::abs(FromEasybusTime(*clock) - GetLocalTimeSeconds()) < ClockTolerance)
            return false;
    }
    const std::optional<std::uint32_t> now = GetEasybusTime();
    return now && link.AskWithDoubleWord(EasybusCode::SetClock, *now).IsData();
}

std::optional<int> ReadEasybusInterval(int index)
{
    const EasybusReply reply = EasybusLink(index).Ask(EasybusCode::Interval);
    return reply.IsData() ? std::optional(reply.Word()) : std::nullopt;
}

bool ChangeEasybusInterval(int index, int seconds)
{
    const EasybusLink link(index);
    const int configuration = link.Ask(EasybusCode::LoggerConfiguration).Word();
    const int mode = configuration & EBDeviceSettings::LoggerModeBits;
    const bool isRunning = mode != 0 && mode != ClearLogger;
    const bool wasStopped = isRunning && StopAndClear(link);
    const bool isChanged = link.AskWithWord(EasybusCode::SetInterval, seconds).IsData();
    if (wasStopped)
        link.AskWithWord(EasybusCode::LoggerControl, RunLogger);
    return isChanged;
}

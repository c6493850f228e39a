#include "drivers/pc_link/pc_link_driver.h"

#include "common/format.h"
#include "common/numbers/numeric.h"
#include "drivers/kit/device_channels.h"
#include "drivers/kit/opened_device.h"
#include "drivers/kit/stepped_poll.h"
#include "drivers/pc_link/pc_link_protocol.h"
#include "engine/devices/connection/device_io.h"
#include "engine/devices/last_device_error.h"
#include "engine/devices/texts.h"

#include <array>

namespace {

constexpr int LongestReply = 200;
constexpr double RecoveryPause = 2;

enum Value {
    FirstProcessValue,
    SecondProcessValue,
    SetPoint,
    ValueCount
};

constexpr const char* ValueNames[] = {"PV1", "PV2", "SP1"};
/// Status and value, except for the set point.
constexpr const char* ValueCommands[] = {"WRDD0002,02", "WRDD0018,02", "WRDD0301,01"};

constexpr int FirstSetPointRegister = 301;
constexpr int SetPointRegisterStep = 25;
constexpr int HighestRegister = 999;

struct PCLinkRegisterPair {
    int unitCode;
    int decimals;
};

constexpr PCLinkRegisterPair SingleLoopRegisters = {1202, 1206};
constexpr PCLinkRegisterPair DoubleLoopRegisters[] = {{1230, 1231}, {1234, 1235}};

enum StatusWord {
    UnderRange = 0x20,
    OverRange = 0x10,
    AnyFault = 0x37
};

/// What a controller has told about itself.
struct PCLinkController : DriverData {
    bool needsChecksum = false;
    bool hasSecondLoop = false;

    const PCLinkRegisterPair& RegistersOf(int loop) const
    {
        return hasSecondLoop ? DoubleLoopRegisters[loop] : SingleLoopRegisters;
    }
};

PCLinkController& ControllerOf(const DriverState& own)
{
    if (!dynamic_cast<PCLinkController*>(own.driverSettings.get()))
        own.driverSettings = std::make_unique<PCLinkController>();
    return static_cast<PCLinkController&>(*own.driverSettings);
}

QString PCLinkUnitText(int code)
{
    enum UnitCode {
        Percent = 0,
        Celsius = 1,
        Fahrenheit = 5
    };
    return code == Percent ? "%" : code == Celsius ? "°C" : code == Fahrenheit ? "°F" : "";
}

/// A dialogue with the controller, whose lines end with CR.
class PCLinkDialogue {
public:
    enum class Port {
        Open,
        IsOpen ///< In a job of the poll.
    };

    explicit PCLinkDialogue(const DriverCall& call, Port port = Port::Open) : m_call(call)
    {
        if (port == Port::Open)
            m_opened.emplace(call.index);
        if (*this)
            SetDevicePortParameter(call.index, PCLinkLineEnd);
    }
    PCLinkDialogue(const PCLinkDialogue&) = delete;
    PCLinkDialogue& operator=(const PCLinkDialogue&) = delete;
    ~PCLinkDialogue()
    {
        if (*this)
            SetDevicePortParameter(m_call.index, '\n');
    }

    explicit operator bool() const { return !m_opened || *m_opened; }
    DeviceStatus FailureStatus() const { return m_opened->FailureStatus(); }

    /// Finds out how the controller wants to be talked to. False when it does not answer.
    bool PCLinkIdentify()
    {
        const bool known = m_controller.needsChecksum;
        for (const bool checksum : {known, !known}) {
            const std::optional<QByteArray> line = Ask("INF6", checksum);
            const std::optional<QByteArray> answer = line ? PCLinkAnswer(*line, checksum) : std::nullopt;
            if (!answer)
                continue;
            constexpr std::array DoubleLoopModels{"UT520", "UT550", "UP520", "UP750", "UT750"};
            m_controller.needsChecksum = checksum;
            m_controller.hasSecondLoop = std::ranges::any_of(
                DoubleLoopModels, [&answer](const char* model) { return answer->startsWith(model); });
            return true;
        }
        return false;
    }

    /// The last digit of a register.
    std::optional<int> ReadCode(int registerNumber)
    {
        const auto line = Ask(FormatBytes("WRDD%d,01", registerNumber), m_controller.needsChecksum);
        const auto words = line ? PCLinkWords(*line, 1, m_controller.needsChecksum) : std::nullopt;
        constexpr int LastDigit = 0xF;
        constexpr int HighestCode = 9;
        if (!words)
            return std::nullopt;
        const int code = words->front() & LastDigit;
        return code > HighestCode ? 0 : code;
    }

    bool Command(const QByteArray& command)
    {
        const std::optional<QByteArray> line = Ask(command, m_controller.needsChecksum);
        return line && PCLinkAnswer(*line, m_controller.needsChecksum);
    }

    const PCLinkController& Controller() const { return m_controller; }

private:
    std::optional<QByteArray> Ask(const QByteArray& command, bool checksum) const
    {
        FlushDeviceInput(m_call.index);
        const int station = m_call.device.secAddress;
        StringToDevice(m_call.index, PCLinkFrame(station, command, checksum));
        const std::optional<QByteArray> line = StringFromDevice(m_call.index, LongestReply);
        return line && IsPCLinkAnswerOf(station, *line) ? line : std::nullopt;
    }

    const DriverCall& m_call;
    PCLinkController& m_controller = ControllerOf(m_call.own);
    std::optional<OpenedDevice> m_opened;
};

/// Nothing when a loop does not tell its unit and decimals, without which its values would be wrong.
std::optional<std::vector<DeviceChannelInfo>> ListChannels(PCLinkDialogue& controller)
{
    if (!controller.PCLinkIdentify())
        return std::nullopt;
    std::vector<DeviceChannelInfo> table(ValueCount);
    for (int value = 0; value < ValueCount; ++value) {
        table[value].name = ValueNames[value];
        table[value].used = false;
    }
    const int loops = controller.Controller().hasSecondLoop ? 2 : 1;
    for (int loop = 0; loop < loops; ++loop) {
        const PCLinkRegisterPair& registers = controller.Controller().RegistersOf(loop);
        const std::optional<int> unitCode = controller.ReadCode(registers.unitCode);
        const std::optional<int> decimals = controller.ReadCode(registers.decimals);
        if (!unitCode || !decimals)
            return std::nullopt;
        table[loop].unit = PCLinkUnitText(*unitCode);
        table[loop].decimals = *decimals;
        table[loop].used = true;
    }
    table[SetPoint] = table[FirstProcessValue];
    table[SetPoint].name = ValueNames[SetPoint];
    return table;
}

class PCLinkPoll : public SteppedPoll {
public:
    PCLinkPoll() : SteppedPoll({.recoveryPause = RecoveryPause, .recoveryChecksSetup = true, .asksForSetup = true}) {}

private:
    bool Recover(const DriverCall& call, std::stop_token) override
    {
        return AskForSetup(call, 0) == SetupAnswer::Complete;
    }

    SetupAnswer AskForSetup(const DriverCall& call, int) override
    {
        PCLinkDialogue controller(call, PCLinkDialogue::Port::IsOpen);
        const std::optional<std::vector<DeviceChannelInfo>> listed = ListChannels(controller);
        if (!listed)
            return SetupAnswer::None;
        KeepsChannelTable(call, *listed);
        return SetupAnswer::Complete;
    }

    Request MakeRequest(const DriverCall& call, int number) override
    {
        const PCLinkController& controller = ControllerOf(call.own);
        m_request =
            PCLinkFrame(call.device.secAddress, ValueCommands[ValueOf(controller, number)], controller.needsChecksum);
        return {m_request, LongestReply};
    }

    Reply TakeReply(const DriverCall& call, int number, QByteArrayView received, ScanRecord record) override
    {
        const qsizetype end = received.indexOf(PCLinkLineEnd);
        if (end < 0)
            return Reply::Incomplete;
        // The real answer may still come, and would then be taken for that to the next request.
        if (!IsPCLinkAnswerOf(call.device.secAddress, received))
            return Reply::Misfit;
        const PCLinkController& controller = ControllerOf(call.own);
        const int value = ValueOf(controller, number);
        const int wordCount = value == SetPoint ? 1 : 2;
        const auto words = PCLinkWords(received.first(end), wordCount, controller.needsChecksum);
        if (!words)
            SetScanValue(record, value, ValueStatus::Error, 0);
        else if (const int status = wordCount > 1 ? words->front() : 0; status & AnyFault)
            SetScanValue(record, value, StatusOf(status), 0);
        else
            SetScanValue(record, value, ValueStatus::Valid, Scale(call.device, value, words->back()));
        return value == SetPoint ? Reply::TakenLast : Reply::Taken;
    }

    static int ValueOf(const PCLinkController& controller, int request)
    {
        return request > FirstProcessValue && !controller.hasSecondLoop ? SetPoint : request;
    }

    static ValueStatus StatusOf(int status)
    {
        if (status & UnderRange)
            return ValueStatus::Underflow;
        return status & OverRange ? ValueStatus::Overflow : ValueStatus::Error;
    }

    static float Scale(const DeviceInterfaceData& device, int value, std::uint16_t word)
    {
        const int decimals = value < std::ssize(device.channelInfo) ? device.channelInfo[value].decimals : 0;
        return static_cast<float>(static_cast<std::int16_t>(word) / PowerOfTen(decimals));
    }

    QByteArray m_request;
};

DeviceStatus PCLinkWriteSetPoint(const DriverCall& call)
{
    const int number = call.block.parameter;
    const int target = FirstSetPointRegister + SetPointRegisterStep * std::clamp(number, 0, HighestRegister);
    if (number < 0 || target > HighestRegister)
        return DEV_STATUS_ERROR;
    PCLinkDialogue controller(call);
    if (!controller)
        return controller.FailureStatus();
    if (!controller.PCLinkIdentify())
        return DEV_STATUS_ERROR;
    const std::optional<int> decimals = controller.ReadCode(controller.Controller().RegistersOf(0).decimals);
    if (!decimals)
        return DEV_STATUS_ERROR;
    const double scaled = std::round(call.block.value * PowerOfTen(*decimals));
    using Limits = std::numeric_limits<std::int16_t>;
    if (!(scaled >= Limits::min() && scaled <= Limits::max()))
        return DEV_STATUS_ERROR;
    const auto word = static_cast<std::uint16_t>(static_cast<std::int16_t>(scaled));
    return controller.Command(FormatBytes("WWRD0%03d,01,%04X", target, word)) ? DEV_STATUS_CONTINUE : DEV_STATUS_ERROR;
}

} // namespace

DriverAnswer PCLinkDriver::FreeDeviceData(const DriverCall& call)
{
    call.own.driverSettings.reset();
    return DEV_STATUS_CONTINUE;
}

DriverAnswer PCLinkDriver::GetChannelNames(const DriverCall& call)
{
    call.ChangeSettings().channels = ValueCount;
    call.own.channelNames = QStringList(std::begin(ValueNames), std::end(ValueNames));
    return DEV_STATUS_CONTINUE;
}

DriverAnswer PCLinkDriver::TestDevice(const DriverCall& call)
{
    PCLinkDialogue controller(call);
    if (!controller)
        return controller.FailureStatus();
    if (controller.PCLinkIdentify())
        return DEV_STATUS_CONTINUE;
    SetLastDeviceError(LoadResourceText(text::TimeoutError));
    return DEV_STATUS_ERROR;
}

DriverAnswer PCLinkDriver::GetDeviceInfo(const DriverCall& call)
{
    if (call.device.deviceInfoRead)
        return DEV_STATUS_CONTINUE;
    call.own.lastStatus = DEV_STATUS_ERROR;
    PCLinkDialogue controller(call);
    if (!controller)
        return controller.FailureStatus();
    std::optional<std::vector<DeviceChannelInfo>> table = ListChannels(controller);
    if (!table)
        return DEV_STATUS_ERROR;
    call.own.channelInfo = std::move(*table);
    call.own.lastStatus = DEV_STATUS_CONTINUE;
    return DEV_STATUS_CONTINUE;
}

DriverAnswer PCLinkDriver::PrepareMeasurement(const DriverCall& call)
{
    if (call.device.openState != OpenState::Closed && call.device.driverRuntime)
        return DEV_STATUS_CONTINUE;
    if (call.device.channelInfo.empty() && GetDeviceInfo(call) != DEV_STATUS_CONTINUE)
        return DEV_STATUS_ERROR;
    if (OpenWithScanRecords(call) != DEV_STATUS_CONTINUE)
        return DEV_STATUS_ERROR;
    call.own.driverRuntime = std::make_unique<PCLinkPoll>();
    return DEV_STATUS_CONTINUE;
}

DriverAnswer PCLinkDriver::GetData(const DriverCall& call)
{
    auto* const poll = dynamic_cast<PCLinkPoll*>(call.device.driverRuntime.get());
    return poll ? poll->Step(call) : DEV_STATUS_ERROR;
}

DriverAnswer PCLinkDriver::EndMeasurement(const DriverCall& call)
{
    return CloseAndFreeScanRecords(call);
}

DriverAnswer PCLinkDriver::OtherCommand(const DriverCall& call)
{
    return call.block.code == DEV_CMD_WRITE_SET_POINT ? DriverAnswer(PCLinkWriteSetPoint(call)) : NotHandled;
}

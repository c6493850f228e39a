#include "drivers/w750/w750_transport.h"

#include "common/busy.h"
#include "common/format.h"
#include "common/log/log.h"
#include "common/numbers/numeric.h"
#include "common/time/clock.h"
#include "engine/devices/table/device_table.h"

#include <QtEndian>

namespace {

constexpr W750RegisterMap PlainMap{
    .variant = W750Map::Plain,
    .commandRegister = 0x3800,
    .replyRegister = 0x3800,
    .inputImageRegister = 0,
    .dataAreaRegister = 0x4100,
    .markerRegister = 0x3000,
    .outputMarkerRegister = 0x3000,
    .clampRegister = 0x3380,
    .clampRegister2 = 0x35C0,
    .counterAreaRegister = 0x4300,
    .digitalInputAreaRegister = 0x4380,
    .outputAreaRegister = 0x3100,
    .outputAreaRegister2 = 0x3200,
    .mathAreaRegister = 0x43C0,
};
constexpr W750RegisterMap QornMap{
    .variant = W750Map::Qorn,
    .commandRegister = 20000,
    .replyRegister = 20000,
    .inputImageRegister = 0,
    .dataAreaRegister = 0,
    .markerRegister = 10000,
    .outputMarkerRegister = 10000,
    .clampRegister = 0x3380,
    .clampRegister2 = 0x35C0,
    .counterAreaRegister = 0x4300,
    .digitalInputAreaRegister = 0x4380,
    .outputAreaRegister = 32000,
    .outputAreaRegister2 = 32240,
    .mathAreaRegister = 0x43C0,
};
constexpr int PfcInputImage = 0x4000;

constexpr int QornMarkRegister = 0xFAA0;
constexpr QByteArrayView QornMark = "\x12\x34\xAA\xAA\x55\x55";
constexpr int IdentificationRegister = 0x2010;
constexpr int IdentificationRegisters = 5;
constexpr int ControllerCodePosition = 4;

constexpr float FastAnswersFromVersion = 2;
constexpr int LongestPassword = 8;

int WordAt(QByteArrayView bytes, int position)
{
    return qFromBigEndian<quint16>(bytes.data() + position);
}

/// The registers with which complex modules are controlled.
class ModuleLink {
public:
    ModuleLink(int index, int outputOffset, int inputOffset)
        : m_index(index), m_output(W750OutputImageRegister + outputOffset), m_input(inputOffset),
          m_framing(W750ModuleFraming(ModbusFraming::Of(index)))
    {
    }

    bool Write(QByteArrayView bytes, int offset = 0) const
    {
        const auto exchange = ModbusExchange::WriteRegisters(m_framing, 0, m_output + offset, bytes, true);
        return RunModbusExchange(m_index, exchange).verdict == ModbusExchange::Verdict::Answered;
    }

    std::optional<QByteArray> Read(int registers) const
    {
        const auto exchange =
            ModbusExchange::Read(m_framing, 0, {ModbusFunction::ReadInputRegisters, m_input}, registers);
        const ModbusReply reply = RunModbusExchange(m_index, exchange);
        if (reply.verdict != ModbusExchange::Verdict::Answered)
            return std::nullopt;
        return exchange.Data(reply.bytes).toByteArray();
    }

private:
    int m_index;
    int m_output;
    int m_input;
    ModbusFraming m_framing;
};

// A module's control byte: a register of the module, to be read or written.
constexpr int AccessModuleRegister = 0x80;
constexpr int WriteModuleRegister = 0x40;
constexpr int CodeWordRegister = 31;
constexpr int ExponentRegister = 35;
constexpr int EnergyQuantity = 4;
constexpr int ShowEnergy = 1;
constexpr int CounterResetBit = 0x20;
constexpr int ModuleAnswerMilliseconds = 100;
constexpr int CounterResetMilliseconds = 50;
constexpr int ExponentOfOne = 6;

/// Each register has the byte in its low half.
QByteArray ControlBytes(std::initializer_list<int> values)
{
    QByteArray bytes;
    for (const int value : values)
        bytes.append('\0').append(static_cast<char>(value));
    return bytes;
}

/// The same control byte for each of the three phases.
QByteArray PhaseControlBytes(int value)
{
    return ControlBytes({value, 0, value, 0, value, 0});
}

double PhaseFactor(char exponent, bool highCurrent)
{
    return (highCurrent ? 5 : 1) / PowerOfTenInt(ExponentOfOne - static_cast<quint8>(exponent));
}

/// Of one or both counters of a module.
bool ResetCounters(const ModuleLink& link, int count)
{
    const QByteArray release(4 * count, '\0');
    const bool reset = link.Write(ControlBytes({CounterResetBit, 0}).repeated(count));
    SleepMilliseconds(CounterResetMilliseconds);
    const bool released = link.Write(release);
    SleepMilliseconds(CounterResetMilliseconds);
    return reset && released;
}

bool InitPowerMeter493(const ModuleLink& link, W750ModuleInfo& module)
{
    const QByteArray codeWord = "\x12\x35";
    if (!link.Write(ControlBytes({AccessModuleRegister | WriteModuleRegister | CodeWordRegister}) + codeWord) ||
        !link.Write(PhaseControlBytes(AccessModuleRegister | ExponentRegister)))
        return false;
    SleepMilliseconds(ModuleAnswerMilliseconds);
    const std::optional<QByteArray> exponents = link.Read(6);
    if (!exponents)
        return false;
    for (int phase = 0; phase < 3; ++phase)
        module.phaseFactor.at(phase) = PhaseFactor(exponents->at(3 + 4 * phase), module.variant == 1);
    for (const int offset : {0, 2, 4}) {
        if (!link.Write(ControlBytes({EnergyQuantity}), offset))
            return false;
    }
    return link.Write(PhaseControlBytes(ShowEnergy));
}

bool InitPowerMeter494(const ModuleLink& link, W750ModuleInfo& module)
{
    if (!link.Write(ControlBytes({AccessModuleRegister | ExponentRegister})))
        return false;
    SleepMilliseconds(ModuleAnswerMilliseconds);
    const std::optional<QByteArray> exponent = link.Read(2);
    if (exponent)
        module.phaseFactor.fill(PhaseFactor(exponent->front(), module.variant != 0));
    return exponent.has_value();
}

bool InitModule(int index, W750ModuleInfo& module)
{
    const ModuleLink link(index, module.outputOffset, module.inputOffset);
    switch (module.identifier) {
    case W750Module::FrequencyCounter:
        return link.Write(ControlBytes({module.option[0]}));
    case W750Module::DoubleCounter:
        // Once: after a lost connection they count on.
        if (module.option[0] != 0 && ResetCounters(link, 2))
            module.option[0] = 0;
        return module.option[0] == 0;
    case W750Module::PowerMeter493:
        return InitPowerMeter493(link, module);
    case W750Module::PowerMeter494:
    case W750Module::PowerMeter495:
        return InitPowerMeter494(link, module);
    default:
        return true;
    }
}

void SetMap(W750DeviceInfo& settings, const W750RegisterMap& map)
{
    static_cast<W750RegisterMap&>(settings) = map;
}

} // namespace

ModbusFraming W750ModuleFraming(ModbusFraming framing)
{
    if (!framing.rtu)
        framing.unit = 0;
    return framing;
}

std::optional<QByteArray> W750ReadInputRegisters(int index, int start, int count, int chunk)
{
    return ModbusReadRegisters(index, start, count, ModbusFunction::ReadInputRegisters, chunk);
}

bool W750WriteRegisters(int index, QByteArrayView bytes, int start)
{
    constexpr int ChunkSize = 2 * W750RegistersPerRequest;
    const ModbusFraming framing = ModbusFraming::Of(index);
    for (qsizetype first = (bytes.size() - 1) / ChunkSize * ChunkSize; first >= 0; first -= ChunkSize) {
        QByteArray chunk = bytes.sliced(first, std::min<qsizetype>(ChunkSize, bytes.size() - first)).toByteArray();
        if (chunk.size() % 2 != 0)
            chunk.append('\0');
        const auto exchange =
            ModbusExchange::WriteRegisters(framing, 0, start + static_cast<int>(first) / 2, chunk, true);
        // A command holds the password.
        if (RunModbusExchange(index, exchange, TextSecrecy::Secret).verdict != ModbusExchange::Verdict::Answered)
            return false;
    }
    return true;
}

void W750DetectRegisterMap(int index, W750DeviceInfo& settings)
{
    if (settings.variant == W750Map::Qorn)
        return;
    SetMap(settings, PlainMap);
    if (settings.controllerCode != 0 && !W750IsPfc(settings.controllerCode))
        return;
    const std::optional<QByteArray> mark = W750ReadInputRegisters(index, QornMarkRegister, 3);
    if (mark && *mark == QornMark) {
        SetMap(settings, QornMap);
        return;
    }
    if (settings.controllerCode == 0) {
        const std::optional<QByteArray> identification =
            W750ReadInputRegisters(index, IdentificationRegister, IdentificationRegisters);
        const int code = identification ? WordAt(*identification, ControllerCodePosition) : 0;
        if (W750IsPfc(code))
            settings.controllerCode = code;
    }
    if (W750IsPfc(settings.controllerCode))
        settings.inputImageRegister = PfcInputImage;
}

QByteArray W750BuildAccessCommand(QornCommand code, const W750DeviceInfo& settings)
{
    const QByteArray password =
        ToCodePage(settings.qornPassword)
            .first(std::min<qsizetype>(ToCodePage(settings.qornPassword).size(), LongestPassword));
    QByteArray command(QornCommandHeaderSize, '\0');
    command[0] = static_cast<char>(code);
    command[1] = static_cast<char>(password.size());
    const QByteArray padded = password + ' ';
    for (qsizetype pair = 0; pair < password.size(); pair += 2) {
        command[2 + pair] = padded[pair + 1];
        command[3 + pair] = padded[pair];
    }
    return command;
}

QornAnswer W750AwaitCommandReply(int index, const W750DeviceInfo& settings, int registers, double timeoutSeconds)
{
    const WaitCursor waitCursor;
    const bool isFast = settings.qornVersion >= FastAnswersFromVersion;
    SleepMilliseconds(isFast ? 100 : 2000);
    const double start = GetPerformanceSeconds();
    QornAnswer answer;
    while (answer.code == QornAnswer::None) {
        const std::optional<QByteArray> reply = W750ReadInputRegisters(index, settings.replyRegister, registers);
        const int status = reply && !reply->isEmpty() ? static_cast<quint8>(reply->front()) : -1;
        if (status == 0 || status >= QornAnswer::FirstError)
            answer = {status == 0 ? QornAnswer::Done : status, *reply};
        else if (status < 0 || GetPerformanceSeconds() - start >= timeoutSeconds)
            break;
        else
            SleepMilliseconds(isFast ? 100 : 500);
    }
    const QornCommand confirmation = settings.variant == W750Map::Qorn ? QornCommand::None : QornCommand::EndTransfer;
    W750WriteRegisters(index, W750BuildAccessCommand(confirmation, settings), settings.commandRegister);
    return answer;
}

QornAnswer W750RunCommand(int index, const W750DeviceInfo& settings, QByteArrayView command, int registers,
                          double timeoutSeconds)
{
    if (!W750WriteRegisters(index, command, settings.commandRegister))
        return {};
    return W750AwaitCommandReply(index, settings, registers, timeoutSeconds);
}

std::optional<int> W750ReadModuleRegister(int index, int outputOffset, int inputOffset, int moduleRegister)
{
    const ModuleLink link(index, outputOffset, inputOffset);
    if (!link.Write(ControlBytes({AccessModuleRegister | moduleRegister, 0})))
        return std::nullopt;
    SleepMilliseconds(ModuleAnswerMilliseconds);
    const std::optional<QByteArray> reply = link.Read(2);
    return reply ? std::optional(WordAt(*reply, 2)) : std::nullopt;
}

std::optional<int> W750Read494Register(int index, int outputOffset, int inputOffset, int moduleRegister)
{
    const ModuleLink link(index, outputOffset, inputOffset);
    if (!link.Write(ControlBytes({AccessModuleRegister | moduleRegister})))
        return std::nullopt;
    SleepMilliseconds(ModuleAnswerMilliseconds);
    const std::optional<QByteArray> reply = link.Read(2);
    if (!reply)
        return std::nullopt;
    const int answer = static_cast<quint8>(reply->at(0)) | static_cast<quint8>(reply->at(3)) << 8;
    WriteTrace(Format("494Reg%d: %X", moduleRegister, answer), GetDevice(index).name);
    return answer;
}

bool W750InitSpecialModules(int index, W750DeviceInfo& settings)
{
    if (settings.isQorn)
        return true;
    bool succeeded = true;
    for (W750ModuleInfo& module : settings.modules) {
        module.isSetUp = InitModule(index, module);
        if (module.isSetUp)
            continue;
        WriteTrace(Format("Module %d was not set up", module.identifier), GetDevice(index).name);
        module.phaseFactor.fill(0);
        succeeded = false;
    }
    SleepMilliseconds(ModuleAnswerMilliseconds);
    return succeeded;
}

bool W750ResetCounter(int index, const W750DeviceInfo& settings, int number)
{
    for (const W750ModuleInfo& module : settings.modules) {
        if (module.kind != W750_KIND_COUNTER)
            continue;
        if (number > 0 && number <= module.channelCount) {
            const ModuleLink link(index, module.outputOffset + 2 * (number - 1), module.inputOffset);
            return module.identifier != W750Module::DoubleCounter || ResetCounters(link, 1);
        }
        number -= module.channelCount;
    }
    return true;
}

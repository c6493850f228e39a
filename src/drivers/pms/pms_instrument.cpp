#include "drivers/pms/pms_instrument.h"

#include "common/format.h"
#include "common/log/log.h"
#include "common/time/clock.h"
#include "drivers/kit/driver_call.h"
#include "engine/devices/table/device_table.h"

#include <QtEndian>

#include <bit>

namespace {

constexpr int FirstSampleRegister = 211;
constexpr int RegistersBeforeCounts = 17;
constexpr int RegistersPerCount = 2;

constexpr int IdentityRegisters = 16;
constexpr int ChannelCountRegister = 14;
constexpr int FirstTextRegister = 203;
constexpr int TextRegisters = 8;
constexpr int RegistersPerRequest = 64;

constexpr int ClockRegister = 0; ///< And the next.
constexpr int SampleRateRegister = 2;

constexpr int MeasuringState = 1;

} // namespace

int PMSSample::RegisterCount(int instrumentChannels)
{
    return instrumentChannels * RegistersPerCount + RegistersBeforeCounts;
}

int PMSSample::Word(int number) const
{
    return qFromBigEndian<quint16>(m_registers.data() + number * 2);
}

std::uint32_t PMSSample::DoubleWord(int number) const
{
    return qFromBigEndian<quint32>(m_registers.data() + number * 2);
}

int PMSSample::Queued() const
{
    return Word(3);
}

TimeValue PMSSample::Time() const
{
    return DoubleWord(4) + RuntimeZoneOffset;
}

bool PMSSample::IsMeasuring() const
{
    return Word(2) == MeasuringState;
}

std::vector<ScanChannelInfo> PMSSample::Cells(int particleChannels, ValueStatus status) const
{
    std::vector<ScanChannelInfo> cells;
    for (const int stateRegister : {0, 1, 2, 8, 9})
        cells.push_back({.value = static_cast<float>(Word(stateRegister))});
    for (const int floatRegister : {10, 12}) {
        const auto value = std::bit_cast<float>(DoubleWord(floatRegister));
        const bool isNumber = std::isfinite(value);
        cells.push_back(ScanChannelInfo::WithStatus(isNumber ? status : ValueStatus::Error, isNumber ? value : 0));
    }
    const int counted = (static_cast<int>(m_registers.size()) / 2 - RegistersBeforeCounts) / RegistersPerCount;
    for (int channel = 0; channel < particleChannels; ++channel) {
        const int first = RegistersBeforeCounts + channel * RegistersPerCount;
        cells.push_back(channel < counted ? ScanChannelInfo::WithStatus(status, static_cast<float>(DoubleWord(first)))
                                          : ScanChannelInfo::WithStatus(ValueStatus::NoData));
    }
    return cells;
}

ModbusExchange MakePMSSampleRequest(ModbusFraming framing, int instrumentChannels)
{
    return ModbusExchange::Read(framing, 0, {ModbusFunction::ReadInputRegisters, FirstSampleRegister},
                                PMSSample::RegisterCount(instrumentChannels));
}

std::optional<PMSIdentity> ReadPMSIdentity(int index)
{
    const auto read = [index](int first, int count) {
        return ModbusReadRegisters(index, first, count, ModbusFunction::ReadInputRegisters, RegistersPerRequest);
    };
    const std::optional<QByteArray> identity = read(0, IdentityRegisters);
    const std::optional<QByteArray> text = identity ? read(FirstTextRegister, TextRegisters) : std::nullopt;
    if (!text)
        return std::nullopt;
    const int channels = qFromBigEndian<quint16>(identity->constData() + ChannelCountRegister * 2);
    if (channels > MostPMSParticleChannels)
        return std::nullopt;
    return PMSIdentity{channels, FromCodePage(text->constData()).trimmed()};
}

std::optional<QByteArray> ReadPMSSample(int index, int instrumentChannels)
{
    const ModbusExchange request = MakePMSSampleRequest(ModbusFraming::Of(index), instrumentChannels);
    const ModbusReply reply = RunModbusExchange(index, request);
    if (reply.verdict != ModbusExchange::Verdict::Answered)
        return std::nullopt;
    return request.Data(reply.bytes).toByteArray();
}

bool WritePMSCoil(int index, PMSCoil coil, bool on)
{
    return ModbusWriteCoil(index, static_cast<int>(coil), on);
}

bool PreparePMSInstrument(int index, const PMSDeviceInfo& settings)
{
    const ModbusFraming framing = ModbusFraming::Of(index);
    const auto switchOn = [framing](PMSCoil coil) {
        return ModbusExchange::WriteCoil(framing, static_cast<int>(coil) - 1, true);
    };
    std::vector<ModbusExchange> exchanges{switchOn(PMSCoil::Prepare)};
    if (const auto sampleRate = static_cast<std::uint16_t>(settings.sampleRate); sampleRate != 0) {
        const char data[] = {static_cast<char>(sampleRate >> 8), static_cast<char>(sampleRate)};
        exchanges.push_back(ModbusExchange::WriteRegisters(framing, 0, SampleRateRegister, {data, 2}));
    }
    if (settings.automaticStart)
        exchanges.push_back(switchOn(PMSCoil::Run));
    for (const ModbusExchange& exchange : exchanges) {
        const ModbusExchange::Verdict verdict = RunModbusExchange(index, exchange).verdict;
        if (verdict == ModbusExchange::Verdict::Refused)
            WriteLogLine(GetDevice(index).name + ": the instrument refuses a setting");
        else if (verdict != ModbusExchange::Verdict::Answered)
            return false;
    }
    return true;
}

bool SetPMSClock(const DriverCall& call, bool, std::stop_token)
{
    const auto seconds = static_cast<std::uint32_t>(GetLocalTimeSeconds() - RuntimeZoneOffset);
    return ModbusWriteRegister(call.index, ClockRegister, static_cast<int>(seconds >> 16)) &&
           ModbusWriteRegister(call.index, ClockRegister + 1, static_cast<int>(seconds & 0xFFFF));
}

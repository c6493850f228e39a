#include "drivers/w750/w750_session.h"

#include "common/time/clock.h"
#include "drivers/kit/device_channels.h"
#include "drivers/kit/downloads/gap_downloader.h"
#include "drivers/w750/w750_detection.h"
#include "drivers/w750/w750_outputs.h"
#include "drivers/w750/w750_transport.h"
#include "drivers/w750/w750_values.h"
#include "engine/acquisition/engine/zel.h"
#include "engine/devices/commands/command_processor.h"
#include "engine/devices/table/device_table.h"
#include "engine/settings/startup/startup_settings.h"

#include <algorithm>

namespace {

constexpr int RegistersPerRequest = 120;
constexpr int RegistersPerFloat = 2;
constexpr int FloatSize = 4;
constexpr int BitsPerRegister = 16;
constexpr int Phases = 3;
constexpr int MathRegisters = W750DeviceInfo::MathChannelCount * RegistersPerFloat;
constexpr int PowerRegisters = 24; ///< Half of the values of a power module.
constexpr int PowerValuesSize = 48;
constexpr int LargestArea = 10000;

constexpr float AreasFromVersion = 2;
constexpr float SecondPowerHalfFromVersion = 1.95F;

/// Until a power module shows what was selected.
constexpr double SelectionPause = 0.03;
/// What one shows, by the bits of its `state`.
constexpr std::array SmallMeterQuantities{0, 1, 2, 4};
constexpr int SmallMeterAttempts = 6;

constexpr double GapDelay = 30;

/// Nobody can put another module into the row in less.
constexpr double ShortestRefit = 10;

/// A setup that failed is repeated after this time, and ever more rarely, since each attempt can cost a scan.
constexpr double FirstSetupPause = 60;
constexpr double LongestSetupPause = 3600;

bool NeedsSetUp(const W750DeviceInfo& settings)
{
    const auto isSetUp = [](const W750ModuleInfo& module) {
        return module.IsPowerMeter() || module.identifier == W750Module::FrequencyCounter ||
               module.identifier == W750Module::DoubleCounter;
    };
    return !settings.isQorn && std::ranges::any_of(settings.modules, isSetUp);
}

PollRules RulesFor(int deviceIndex, const W750DeviceInfo& settings)
{
    return {.numberedReplies = HasNumberedModbusReplies(deviceIndex),
            .recoveryPause = NeedsSetUp(settings) ? std::optional(0.0) : std::nullopt};
}

int DigitalRegisters(const W750DeviceInfo& settings)
{
    return (settings.digitalInputCount + BitsPerRegister - 1) / BitsPerRegister;
}

std::optional<int> UnreadQuantity(const WPCInfo& clamp)
{
    const auto* const found = std::ranges::find_if(
        SmallMeterQuantities, [&clamp](int quantity) { return (clamp.state >> quantity & 1) == 0; });
    return found == SmallMeterQuantities.end() ? std::nullopt : std::optional(*found);
}

} // namespace

W750Session::W750Session(int deviceIndex, const W750DeviceInfo& settings)
    : SteppedPoll(RulesFor(deviceIndex, settings)), m_settings(settings.CloneWithState()),
      m_framing(ModbusFraming::Of(deviceIndex)),
      m_countsTransactions(!Startup()->deviceMode.Has(DeviceMode::ModbusTransactionIdZero)),
      m_listsModules(GetDevice(deviceIndex).interfaceType == InterfaceType::ETHERNET && !settings.markersOnly),
      m_writer(settings.inputChannelCount + settings.markerCount > 0,
               [=, this](DeviceOutputInfo& job) { return TakeW750OutputFrame(deviceIndex, *m_settings, job); })
{
    m_area.reserve(LargestArea);
    PlanScan();
}

void W750Session::Begin(int deviceIndex)
{
    if (!W750InitSpecialModules(deviceIndex, *m_settings))
        RequestRecovery();
}

void W750Session::NoteReconnection()
{
    const double silence = std::abs(GetLocalTimeSeconds() - LastDeliveryTime());
    m_modulesInDoubt |= m_listsModules && LastDeliveryTime() > 0 && silence >= ShortestRefit;
    if (m_modulesInDoubt || NeedsSetUp(*m_settings))
        RequestRecovery();
}

/// Where the values of a module lie depends on all the others.
bool W750Session::HasItsModules(const DriverCall& call)
{
    const std::unique_ptr<W750DeviceInfo> found = m_settings->CloneWithState();
    const W750ModuleListResult list = ReadModuleList(call.index, *found);
    // One that refuses to tell still measures.
    m_modulesInDoubt = !list.succeeded && list.errorCode == 0;
    if (m_modulesInDoubt)
        return false;
    m_hasOtherModules = list.succeeded && !KeepsModulesInPlace(*m_settings, *found);
    return KeepsSetup(call, !m_hasOtherModules);
}

bool W750Session::Recover(const DriverCall& call, std::stop_token)
{
    // With others in their places, the setup would go to the wrong ones.
    if (m_modulesInDoubt && !HasItsModules(call))
        return !m_modulesInDoubt;
    // The other modules can be read all the same.
    m_setupPause = W750InitSpecialModules(call.index, *m_settings)
                       ? 0
                       : std::clamp(2 * m_setupPause, FirstSetupPause, LongestSetupPause);
    m_nextSetup = m_setupPause > 0 ? std::optional(GetPerformanceSeconds() + m_setupPause) : std::nullopt;
    return true;
}

// The plan of a scan

void W750Session::PlanScan()
{
    const W750DeviceInfo& settings = *m_settings;
    const int markers = RegistersPerFloat * settings.markerCount;
    if (settings.variant == W750Map::Qorn) {
        const bool hasMathArea = settings.mathChannels || settings.markerCount > 0;
        const int registers = 2 * PowerRegisters * static_cast<int>(settings.clamps.size()) +
                              RegistersPerFloat * (settings.analogInputCount + settings.counterCount) +
                              DigitalRegisters(settings) + markers + (hasMathArea ? MathRegisters : 0);
        return PlanArea(Block::QornBlock, settings.dataAreaRegister, registers);
    }
    if (settings.markersOnly)
        return PlanArea(Block::Markers, settings.markerRegister, markers);
    if (settings.isQorn && settings.qornVersion >= AreasFromVersion && settings.useSetupFunctions)
        PlanQornAreas();
    else
        PlanArea(Block::ProcessImage, settings.inputImageRegister, settings.inputWords);
    PlanArea(Block::Markers, settings.markerRegister, markers);
    if (!settings.isQorn)
        return PlanSelections();
    const int power = PowerRegisters * static_cast<int>(settings.clamps.size());
    PlanArea(Block::PowerArea, settings.clampRegister, power, 0);
    if (settings.qornVersion >= SecondPowerHalfFromVersion)
        PlanArea(Block::PowerArea, settings.clampRegister2, power, 1);
}

void W750Session::PlanQornAreas()
{
    const W750DeviceInfo& settings = *m_settings;
    PlanArea(Block::AnalogArea, settings.dataAreaRegister, RegistersPerFloat * settings.analogInputCount);
    PlanArea(Block::DigitalArea, settings.digitalInputAreaRegister, DigitalRegisters(settings));
    PlanArea(Block::CounterArea, settings.counterAreaRegister, RegistersPerFloat * settings.counterCount);
    if (settings.mathChannels)
        PlanArea(Block::MathArea, settings.mathAreaRegister, MathRegisters);
}

void W750Session::PlanArea(Block block, int start, int registers, int half)
{
    for (int done = 0; done < registers; done += RegistersPerRequest) {
        const int count = std::min(registers - done, RegistersPerRequest);
        m_plan.push_back({.block = block,
                          .start = start + done,
                          .registers = count,
                          .isFirst = done == 0,
                          .isLast = done + count == registers,
                          .half = half});
    }
}

/// A power module shows only some of its values at a time.
void W750Session::PlanSelections()
{
    for (int clamp = 0; clamp < std::ssize(m_settings->clamps); ++clamp) {
        for (int attempt = 0; attempt < SmallMeterAttempts; ++attempt) {
            const std::size_t first = m_plan.size();
            m_plan.push_back({.block = Block::Selection});
            PlanArea(Block::PowerImage, m_settings->inputImageRegister, m_settings->inputWords);
            for (std::size_t i = first; i < m_plan.size(); ++i) {
                m_plan[i].clamp = clamp;
                m_plan[i].phase = attempt / 2;
                m_plan[i].half = attempt % 2;
            }
        }
    }
}

/// A small module needs no further selection once all its quantities have been seen.
bool W750Session::IsNeeded(const Query& query) const
{
    if (query.block != Block::Selection && query.block != Block::PowerImage)
        return true;
    const WPCInfo& clamp = m_settings->clamps[query.clamp];
    return clamp.moduleNumber != W750Module::PowerMeter493 || UnreadQuantity(clamp);
}

// Its exchanges

DeviceStatus W750Session::GetData(const DriverCall& call)
{
    if (call.device.requestBusy != 0)
        return DEV_STATUS_CONTINUE;
    if (m_plan.empty()) {
        SetScanTime(GetScanRecord(call.own, 0), GetLocalTimeSeconds());
        call.own.scanCount = 1;
        return DEV_STATUS_DONE;
    }
    const DeviceStatus status = Step(call);
    if (status != DEV_STATUS_BUSY)
        m_keepAlive.NoteAccess(call.own);
    return status;
}

double W750Session::Pause(const DriverCall&)
{
    return m_next > 0 && m_plan[m_next - 1].block == Block::Selection ? SelectionPause : 0;
}

SteppedPoll::Request W750Session::MakeRequest(const DriverCall& call, int number)
{
    if (number == 0) {
        m_next = 0;
        m_readAgain = false;
        if (m_settings->liveScalings)
            m_settings->liveScalings->CopyTo(m_scalings);
        for (WPCInfo& clamp : m_settings->clamps)
            clamp.state = 0;
    }
    const Query& query = m_plan[m_next];
    const std::uint16_t transaction = m_countsTransactions ? ++m_transaction : 0;
    m_exchange = query.block == Block::Selection
                     ? MakeSelection(query, transaction)
                     : ModbusExchange::Read(m_framing, transaction, {ModbusFunction::ReadInputRegisters, query.start},
                                            query.registers);
    TraceModbus(call.index, "Modbus sent:", m_exchange.Request());
    return {m_exchange.Request(), m_exchange.ReplyLength()};
}

ModbusExchange W750Session::MakeSelection(const Query& query, std::uint16_t transaction) const
{
    const WPCInfo& clamp = m_settings->clamps[query.clamp];
    QByteArray bytes;
    if (clamp.moduleNumber == W750Module::PowerMeter493) {
        const char quantity = static_cast<char>(UnreadQuantity(clamp).value_or(0));
        for (int phase = 0; phase < Phases; ++phase)
            bytes.append('\0').append(quantity).append(2, '\0');
    } else {
        constexpr std::array FirstHalf{1, 4, 64, 7};
        constexpr std::array SecondHalf{13, 10, 22, 16};
        bytes.append(2).append('\0');
        bytes.append(clamp.moduleNumber == W750Module::PowerMeter494 ? 9 : 10).append('\0');
        for (const int quantity : query.half == 0 ? FirstHalf : SecondHalf)
            bytes.append(static_cast<char>(quantity + query.phase));
    }
    const int offset = m_settings->modules[clamp.moduleIndex].outputOffset;
    return ModbusExchange::WriteRegisters(W750ModuleFraming(m_framing), transaction, W750OutputImageRegister + offset,
                                          bytes, true);
}

SteppedPoll::Reply W750Session::TakeReply(const DriverCall& call, int, QByteArrayView received, ScanRecord record)
{
    using enum ModbusExchange::Verdict;
    const ModbusExchange::Verdict verdict = m_exchange.Judge(received);
    if (verdict == Incomplete)
        return Reply::Incomplete;
    TraceModbus(call.index, "Modbus received:", received);
    if (verdict != Answered)
        return verdict == Malformed && !m_framing.rtu ? Reply::Misfit : Reply::Invalid;

    const Query& query = m_plan[m_next];
    if (query.isFirst)
        m_area.resize(0);
    if (query.block != Block::Selection)
        m_area.append(m_exchange.Data(received));
    if (query.isLast)
        Convert(query, record);
    // A controller that has just started has not filled it yet.
    const bool isBlank = query.block == Block::QornBlock && query.isLast && m_area.count('\0') == m_area.size();
    if (isBlank && !std::exchange(m_readAgain, true)) {
        m_next = 0;
        return Reply::Taken;
    }
    do
        ++m_next;
    while (m_next < m_plan.size() && !IsNeeded(m_plan[m_next]));
    return m_next == m_plan.size() ? Reply::TakenLast : Reply::Taken;
}

void W750Session::Convert(const Query& query, ScanRecord record)
{
    W750Conversion conversion(*m_settings, m_scalings, record);
    switch (query.block) {
    case Block::ProcessImage:
        conversion.TakeProcessImage(m_area);
        for (WPCInfo& clamp : m_settings->clamps) {
            if (!m_settings->isQorn && clamp.moduleNumber == W750Module::PowerMeter493)
                conversion.TakePowerMeter(m_area, clamp, 0, 0);
        }
        break;
    case Block::Markers:
        return conversion.TakeMarkers(m_area);
    case Block::AnalogArea:
        return conversion.TakeAnalogArea(m_area);
    case Block::DigitalArea:
        return conversion.TakeDigitalInputs(m_area);
    case Block::CounterArea:
        return conversion.TakeCounterArea(m_area);
    case Block::MathArea:
        return conversion.TakeMathArea(m_area);
    case Block::PowerArea:
        return conversion.TakePowerArea(m_area, query.half);
    case Block::QornBlock:
        return ConvertQornBlock(conversion);
    case Block::PowerImage:
        return conversion.TakePowerMeter(m_area, m_settings->clamps[query.clamp], query.phase, query.half);
    case Block::Selection:
        break;
    }
}

void W750Session::ConvertQornBlock(W750Conversion& conversion) const
{
    QByteArrayView rest = m_area;
    const auto take = [&rest](int size) {
        const QByteArrayView part = rest.first(std::min<qsizetype>(size, rest.size()));
        rest = rest.sliced(part.size());
        return part;
    };
    const W750DeviceInfo& settings = *m_settings;
    const int power = PowerValuesSize * static_cast<int>(settings.clamps.size());
    conversion.TakeAnalogArea(take(FloatSize * settings.analogInputCount));
    conversion.TakePowerArea(take(power), 0);
    conversion.TakePowerArea(take(power), 1);
    conversion.TakeCounterArea(take(FloatSize * settings.counterCount));
    conversion.TakeDigitalInputs(take(2 * DigitalRegisters(settings)));
    const QByteArrayView math = take(FloatSize * W750DeviceInfo::MathChannelCount);
    if (settings.mathChannels)
        conversion.TakeMathArea(math);
    conversion.TakeMarkers(rest);
}

void W750Session::ScanDone(const DriverCall& call)
{
    if (m_nextSetup && GetPerformanceSeconds() >= *m_nextSetup)
        RequestRecovery();
    // The files of another row of modules have other channels.
    if (HasMissedScans() && LastDeliveryTime() > 0 && m_settings->isQorn && IsGapFillingAfterReconnectOn() &&
        !TheEngine().channelsUnknown[call.index])
        GapDownloader::Of(call.device.type)->Queue(call.index, {LastDeliveryTime(), GetLocalTimeSeconds()}, GapDelay);
}

void W750Session::KeepAlive(const DriverCall& call)
{
    if (m_keepAlive.Step(call) != ModbusKeepAlive::Event::None)
        NoteReconnection();
}

OutputProgress W750Session::WriteOutputs(const DriverCall& call, DeviceOutputInfo& job)
{
    m_keepAlive.NoteAccess(call.own);
    // It would switch another output.
    if (m_hasOtherModules && !job.awaitingAnswer)
        return OutputProgress::Failed;
    return m_writer.Step(call, job);
}

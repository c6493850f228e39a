// Both libraries for MX100 units, with one unit that the test controls.
#include "drivers/mx_mw/mx/mx_library.h"

#include "../support/simulated_mx.h"

#include <algorithm>
#include <cstring>
#include <thread>
#include <utility>

struct ZelkMxUnit {
    bool isOpen = false;
    int fifo = 0;
    std::int64_t from = 0;
    std::int64_t to = -1;
    std::int64_t time = 0;
    std::int64_t scan = 0;
    std::vector<int> channels;
    std::size_t channel = 0;
};

namespace {

SimulatedMX unit;

using Lock = std::scoped_lock<std::recursive_mutex>;

/// 0 when the unit takes the call.
int Link(ZelkMxUnit* handle)
{
    while (unit.isSilent)
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
    if (!handle->isOpen)
        return ZELK_MX_NOT_CONNECTED;
    if (unit.isReachable)
        return 0;
    handle->isOpen = false;
    return ZELK_MX_CONNECTION_LOST;
}

/// `answer` of a unit that takes the call.
template <class Answer>
int Ask(ZelkMxUnit* handle, Answer answer)
{
    if (const int result = Link(handle); result != 0)
        return result;
    const Lock lock(unit.mutex);
    return answer();
}

std::vector<int> ChannelsOf(int fifo)
{
    std::vector<int> channels;
    for (int channel = 0; channel < ZELK_MX_CHANNELS; ++channel) {
        const ZelkMxModule& module = unit.config.modules[channel / 10];
        if (module.interval > 0 && module.fifo == fifo && unit.config.channels[channel].valid)
            channels.push_back(channel + 1);
    }
    return channels;
}

ZelkMxUnit* Create()
{
    return new ZelkMxUnit;
}

void Destroy(ZelkMxUnit* handle)
{
    delete handle;
}

int Open(ZelkMxUnit* handle, const char* address, std::uint32_t port)
{
    const Lock lock(unit.mutex);
    if (!unit.isReachable || unit.openResult != 0 || std::strcmp(address, "127.0.0.1") != 0 || port != 34316)
        return unit.openResult != 0 ? unit.openResult : 3;
    ++unit.connections;
    handle->isOpen = true;
    return 0;
}

int Close(ZelkMxUnit* handle)
{
    handle->isOpen = false;
    return 0;
}

int SetTimeout(ZelkMxUnit* handle, std::int32_t seconds)
{
    return Ask(handle, [&] { return seconds >= 5 ? 0 : 4; });
}

int GetStatus(ZelkMxUnit* handle, ZelkMxStatus* status)
{
    return Ask(handle, [&] {
        *status = {.unit = unit.fifoRuns ? 3 : 2, .fifos = 2, .card = unit.card, .cardSize = 2048, .cardFree = 1024};
        for (int fifo = 0; fifo < status->fifos; ++fifo)
            status->intervals[fifo] = static_cast<int>(std::lround(unit.Interval(fifo) * 1000));
        status->time = static_cast<std::int64_t>(unit.utcNow() + unit.clockError);
        return 0;
    });
}

int GetConfig(ZelkMxUnit* handle, ZelkMxConfig* config)
{
    return Ask(handle, [&] {
        *config = unit.config;
        return 0;
    });
}

int SetConfig(ZelkMxUnit* handle, const ZelkMxConfig* config)
{
    return Ask(handle, [&] {
        if (unit.refusesConfig)
            return 4;
        const auto outputs = std::to_array(unit.config.outputs);
        unit.config = *config;
        std::ranges::copy(outputs, unit.config.outputs);
        ++unit.configsSent;
        return 0;
    });
}

int SetOutputs(ZelkMxUnit* handle, const ZelkMxOutput outputs[ZELK_MX_CHANNELS])
{
    return Ask(handle, [&] {
        std::copy_n(outputs, int{ZELK_MX_CHANNELS}, unit.config.outputs);
        return 0;
    });
}

int SetBackup(ZelkMxUnit* handle, std::int32_t on)
{
    return Ask(handle, [&] {
        unit.backup = on;
        return 0;
    });
}

int SetClock(ZelkMxUnit* handle)
{
    return Ask(handle, [&] {
        unit.clockError = 0;
        ++unit.clocksSet;
        return 0;
    });
}

int FormatCard(ZelkMxUnit* handle)
{
    return Ask(handle, [&] {
        unit.card = 3;
        ++unit.formats;
        return 0;
    });
}

int InitSystem(ZelkMxUnit* handle, std::int32_t step)
{
    return Ask(handle, [&] {
        unit.initSteps.push_back(step);
        return 0;
    });
}

int SetAutoFifo(ZelkMxUnit* handle, std::int32_t)
{
    return Link(handle);
}

int StartFifo(ZelkMxUnit* handle)
{
    return Ask(handle, [&] {
        if (!std::exchange(unit.fifoRuns, true))
            unit.fifoStart = unit.utcNow();
        return 0;
    });
}

int StopFifo(ZelkMxUnit* handle)
{
    return Ask(handle, [&] {
        unit.fifoRuns = false;
        return 0;
    });
}

std::int64_t FirstScan(int fifo)
{
    return std::max<std::int64_t>(0, unit.LastScan(fifo) - unit.fifoCapacity + 1);
}

int GetFifoRange(ZelkMxUnit* handle, std::int32_t fifo, std::int64_t* first, std::int64_t* last)
{
    return Ask(handle, [&] {
        if (unit.Interval(fifo) <= 0)
            return 4;
        *last = unit.LastScan(fifo);
        *first = FirstScan(fifo);
        return 0;
    });
}

int RequestScans(ZelkMxUnit* handle, std::int32_t fifo, std::int64_t from, std::int64_t to)
{
    return Ask(handle, [&] {
        if (from < FirstScan(fifo) || to < from || to > unit.LastScan(fifo))
            return 4;
        *handle = {.isOpen = true, .fifo = fifo, .from = from, .to = to, .time = from, .scan = from};
        handle->channels = ChannelsOf(fifo);
        unit.onRequest(to - from + 1);
        return handle->channels.empty() ? 4 : 0;
    });
}

int TakeTime(ZelkMxUnit* handle, ZelkMxTime* time)
{
    return Ask(handle, [&] {
        if (handle->time > handle->to)
            return 4;
        const double seconds = unit.fifoStart + unit.clockError + (handle->time + 1) * unit.Interval(handle->fifo);
        *time = {handle->time, static_cast<std::int64_t>(seconds), 0, handle->time == handle->to};
        ++handle->time;
        return 0;
    });
}

int TakeValue(ZelkMxUnit* handle, ZelkMxValue* value)
{
    return Ask(handle, [&] {
        if (handle->time <= handle->to || handle->scan > handle->to)
            return 4;
        const int channel = handle->channels[handle->channel];
        *value = {.number = handle->scan,
                  .channel = channel,
                  .status = 1,
                  .raw = 100,
                  .value = SimulatedMX::ValueOf(channel, handle->scan),
                  .alarms = {unit.config.channels[channel - 1].alarms[0].type, 0}};
        if (unit.talksNonsense)
            value->number = handle->to + 7;
        if (++handle->channel == handle->channels.size()) {
            handle->channel = 0;
            value->isLast = ++handle->scan > handle->to;
        }
        return 0;
    });
}

int GetDigitalOutputs(ZelkMxUnit* handle, ZelkMxDigitalOutputs*)
{
    return Link(handle);
}

int SetDigitalOutputs(ZelkMxUnit* handle, const ZelkMxDigitalOutputs* outputs)
{
    return Ask(handle, [&] {
        for (int channel = 0; channel < ZELK_MX_CHANNELS; ++channel) {
            if (outputs->isSet[channel])
                unit.relays[channel] = outputs->isOn[channel];
        }
        return unit.refusesOutputs ? 4 : 0;
    });
}

int GetAnalogOutputs(ZelkMxUnit* handle, ZelkMxAnalogOutputs*)
{
    return Link(handle);
}

int SetAnalogOutputs(ZelkMxUnit* handle, const ZelkMxAnalogOutputs* outputs)
{
    return Ask(handle, [&] {
        for (int channel = 0; channel < ZELK_MX_CHANNELS; ++channel) {
            if (outputs->isSet[channel])
                unit.analogValues[channel] = outputs->values[channel];
        }
        return unit.refusesOutputs ? 4 : 0;
    });
}

int ToOutputValue(double value, std::int32_t range)
{
    return static_cast<int>(std::lround(value * 1000)) + (range == 0x1001 ? 1 : 0);
}

int SendLine(ZelkMxUnit* handle, const char* line)
{
    return Ask(handle, [&] {
        unit.lines.emplace_back(line);
        return 0;
    });
}

int ReceiveLine(ZelkMxUnit* handle, char* line, std::int32_t size)
{
    return Ask(handle, [&] {
        std::strncpy(line, unit.reply.c_str(), size - 1);
        return 0;
    });
}

// The network

std::size_t answered = 0;

int OpenSearch(std::uint32_t port)
{
    return port == 34322 ? 0 : 4;
}

int Query()
{
    answered = 0;
    return 0;
}

int TakeAnswer(ZelkMxFoundUnit* found)
{
    if (answered >= unit.network.size())
        return 1;
    *found = unit.network[answered++];
    return 0;
}

int SetNetwork(const ZelkMxFoundUnit* answer, const ZelkMxFoundUnit* wanted)
{
    for (ZelkMxFoundUnit& known : unit.network) {
        if (std::strcmp(known.serial, answer->serial) == 0 && !unit.refusesConfig) {
            known = *wanted;
            std::strcpy(known.serial, answer->serial);
            return 0;
        }
    }
    return 4;
}

void CloseSearch() {}

} // namespace

extern "C" {

SimulatedMX* TheSimulatedMX()
{
    return &unit;
}

const ZelkMxFunctions* ZelkMxGetFunctions()
{
    static constexpr ZelkMxFunctions functions{ZELK_MX_INTERFACE,
                                               2,
                                               1,
                                               Create,
                                               Destroy,
                                               Open,
                                               Close,
                                               SetTimeout,
                                               GetStatus,
                                               GetConfig,
                                               SetConfig,
                                               SetOutputs,
                                               SetBackup,
                                               SetClock,
                                               FormatCard,
                                               InitSystem,
                                               SetAutoFifo,
                                               StartFifo,
                                               StopFifo,
                                               GetFifoRange,
                                               RequestScans,
                                               TakeTime,
                                               TakeValue,
                                               GetDigitalOutputs,
                                               SetDigitalOutputs,
                                               GetAnalogOutputs,
                                               SetAnalogOutputs,
                                               ToOutputValue,
                                               SendLine,
                                               ReceiveLine};
    return &functions;
}

const ZelkMxSearchFunctions* ZelkMxGetSearchFunctions()
{
    static constexpr ZelkMxSearchFunctions functions{ZELK_MX_INTERFACE, OpenSearch, Query,
                                                     TakeAnswer,        SetNetwork, CloseSearch};
    return &functions;
}
}

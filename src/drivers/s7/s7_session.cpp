#include "drivers/s7/s7_session.h"

#include "common/log/guarded.h"
#include "common/log/log.h"
#include "common/time/clock.h"
#include "drivers/s7/s7_values.h"
#include "engine/acquisition/engine/device_control.h"
#include "engine/devices/table/device_table.h"
#include "platform/process.h"
#include "platform/wait_turns.h"

using namespace std::chrono_literals;

namespace {

constexpr double ReconnectPauseSeconds = 10;
/// How often a lost connection's time is looked at.
constexpr auto LostCheckInterval = 100ms;

/// Then the PLC is there, but it has given nothing.
bool HaveAllFailed(const std::vector<s7::ItemResult>& results)
{
    return !results.empty() &&
           std::ranges::none_of(results, [](s7::ItemResult result) { return result == s7::ItemResult::Done; });
}

/// Reports the first item that failed; false when there is one.
bool CheckResults(const std::vector<s7::ItemResult>& results, const char* step)
{
    const auto failed =
        std::ranges::find_if(results, [](s7::ItemResult result) { return result != s7::ItemResult::Done; });
    if (failed == results.end())
        return true;
    WriteTrace(Format("Item %d: %s", static_cast<int>(failed - results.begin()) + 1, s7::ToText(*failed)), step);
    return false;
}

} // namespace

S7Session::S7Session(int deviceIndex, s7::ConnectOptions options, S7Channels outputs)
    : m_deviceIndex(deviceIndex), m_options(std::move(options)), m_outputs(std::move(outputs)),
      m_thread([this](const std::stop_token& stop) { Serve(stop); })
{
}

bool S7Session::HasTriedToConnect() const
{
    const std::scoped_lock lock(m_mutex);
    return m_link != Link::Connecting;
}

bool S7Session::IsConnected() const
{
    const std::scoped_lock lock(m_mutex);
    return m_link == Link::Connected;
}

bool S7Session::WaitForConnect()
{
    platform::TakeWaitTurnsDuring([this] {
        std::unique_lock lock(m_mutex);
        m_changed.wait(lock, [this] { return m_link != Link::Connecting; });
    });
    return IsConnected();
}

QString S7Session::Error() const
{
    const std::scoped_lock lock(m_mutex);
    return m_error;
}

void S7Session::BeginOpen()
{
    const std::scoped_lock lock(m_mutex);
    if (m_link != Link::Connected)
        m_link = Link::Connecting;
    m_changed.notify_all();
}

void S7Session::BeginClose()
{
    const std::scoped_lock lock(m_mutex);
    m_link = Link::Closed;
    m_changed.notify_all();
}

void S7Session::ReconnectLater()
{
    const std::scoped_lock lock(m_mutex);
    if (m_link != Link::Connected)
        return;
    m_link = Link::Lost;
    m_reconnectTime = GetPerformanceSeconds() + ReconnectPauseSeconds;
    m_changed.notify_all();
}

S7Session::Ticket S7Session::Start(Task task)
{
    const auto state = std::make_shared<std::atomic<TaskState>>(TaskState::Pending);
    const std::scoped_lock lock(m_mutex);
    m_tasks.push_back({std::move(task), state});
    m_changed.notify_all();
    return state;
}

bool S7Session::Run(const Task& task)
{
    const Ticket ticket = Start(task);
    platform::TakeWaitTurnsDuring([&] { ticket->wait(TaskState::Pending); });
    return *ticket == TaskState::Done;
}

void S7Session::Serve(const std::stop_token& stop)
{
    platform::SetThreadName("S7");
    s7::Client client(stop);
    while (!stop.stop_requested()) {
        {
            std::unique_lock lock(m_mutex);
            if (m_link != Link::Connected)
                client.Close();
            const auto hasWork = [this] { return !m_tasks.empty() || IsConnectDue(); };
            if (m_link == Link::Lost)
                m_changed.wait_for(lock, stop, LostCheckInterval, hasWork);
            else
                m_changed.wait(lock, stop,
                               [&] { return hasWork() || (m_link != Link::Connected && client.IsConnected()); });
        }
        Guarded("S7 connection", [&] { Connect(client); });
        RunTasks(client);
    }
    // Nobody may wait for what is left.
    const std::scoped_lock lock(m_mutex);
    for (const QueuedTask& left : m_tasks) {
        *left.state = TaskState::Failed;
        left.state->notify_all();
    }
}

bool S7Session::IsConnectDue() const
{
    return m_link == Link::Connecting || (m_link == Link::Lost && GetPerformanceSeconds() >= m_reconnectTime &&
                                          GetDevice(m_deviceIndex).EffectiveSuspendMode() == SuspendMode::Running);
}

void S7Session::Connect(s7::Client& client)
{
    {
        const std::scoped_lock lock(m_mutex);
        if (!IsConnectDue())
            return;
    }
    const bool isConnected = client.Connect(m_options);
    if (!isConnected)
        WriteTrace(client.Error());
    // It may have been restarted, and then has its outputs off.
    if (std::exchange(m_isDropped, false) && isConnected)
        RestoreDeviceOutputs(m_deviceIndex);
    const std::scoped_lock lock(m_mutex);
    m_error = client.Error();
    if (m_link != Link::Closed)
        m_link = isConnected ? Link::Connected : Link::Lost;
    m_reconnectTime = GetPerformanceSeconds() + ReconnectPauseSeconds;
    m_changed.notify_all();
}

void S7Session::RunTasks(s7::Client& client)
{
    for (;;) {
        QueuedTask next;
        bool isConnected = false;
        {
            const std::scoped_lock lock(m_mutex);
            if (m_tasks.empty() || m_link == Link::Connecting)
                return;
            next = std::move(m_tasks.front());
            m_tasks.pop_front();
            isConnected = m_link == Link::Connected;
        }
        bool isDone = false;
        if (isConnected)
            Guarded("S7 request", [&] { isDone = next.task(client); });
        if (isConnected && !client.IsConnected()) {
            // A PLC that has only dropped the connection takes the next at once.
            const std::scoped_lock lock(m_mutex);
            if (m_link == Link::Connected) {
                m_link = Link::Connecting;
                m_isDropped = true;
            }
        }
        *next.state = isDone ? TaskState::Done : TaskState::Failed;
        next.state->notify_all();
    }
}

void S7Session::Prepare(const S7DeviceInfo& settings)
{
    m_channels = settings.readChannels;
    m_triggerScript = settings.triggerScript;
    auto places = std::make_shared<std::vector<s7::Place>>();
    for (const S7ChannelInfo& channel : m_channels)
        places->push_back(channel.PlaceInPlc().value_or(s7::Place{.length = 0}));
    m_places = places;
}

void S7Session::StartRead()
{
    m_scan = std::make_shared<Scan>();
    m_readTicket = Start([scan = m_scan, places = m_places](s7::Client& client) {
        constexpr char Step[] = "S7_CMD_GET_DATA";
        if (!client.Read(*places, scan->bytes, scan->results)) {
            WriteTrace(client.Error(), Step);
            return false;
        }
        CheckResults(scan->results, Step);
        return !HaveAllFailed(scan->results);
    });
}

void S7Session::StartWrite(std::vector<s7::WriteItem> items, bool isIncomplete)
{
    m_writeTicket = Start([items = std::move(items), isIncomplete](s7::Client& client) {
        constexpr char Step[] = "S7_CMD_WRITE_DATA";
        std::vector<s7::ItemResult> results;
        if (client.Write(items, results))
            return CheckResults(results, Step) && !isIncomplete;
        WriteTrace(client.Error(), Step);
        client.Close(); // the next connection has nothing of this one left over
        return false;
    });
}

void S7Session::StoreValues(ScanRecord record, OPCItemValues& latest) const
{
    std::vector<int> changed;
    std::vector<QString> textsBefore(m_channels.size());
    for (std::size_t index = 0; index < m_channels.size(); ++index) {
        if (m_channels[index].trigger && m_channels[index].type == S7DataType::String)
            textsBefore[index] = latest.TextOf(static_cast<int>(index));
    }
    OPCItemValues::Update update(latest, m_channels.size());
    std::span<const std::uint8_t> rest = m_scan->bytes;
    for (std::size_t index = 0; index < m_channels.size(); ++index) {
        const S7ChannelInfo& channel = m_channels[index];
        const std::span<const std::uint8_t> bytes = rest.first((*m_places)[index].length);
        rest = rest.subspan(bytes.size());
        const int place = static_cast<int>(index);
        const bool isRead = !bytes.empty() && m_scan->results[index] == s7::ItemResult::Done;
        const S7Value value = isRead ? DecodeS7Value(channel, bytes) : S7Value{};
        const DeviceScanValue before = GetScanValue(record, place);
        SetScanValue(record, place, value.number ? ValueStatus::Valid : ValueStatus::Error, value.number.value_or(0));

        bool hasChanged = false;
        if (!value.text.isNull()) {
            hasChanged = value.text != textsBefore[index];
            update.Set(index, value.text);
        } else if (value.number) {
            hasChanged = before.status == ValueStatus::Valid && before.value != *value.number;
            update.Set(index, *value.number);
        }
        if (channel.trigger && hasChanged)
            changed.push_back(place + 1);
    }
    StartTriggerScript(m_triggerScript, changed);
}

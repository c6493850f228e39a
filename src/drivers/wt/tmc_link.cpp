#include "drivers/wt/tmc_link.h"

#include "drivers/kit/vxi11_client.h"
#include "engine/devices/ports/network.h"
#include "engine/devices/ports/port.h"
#include "platform/io/usbtmc_device.h"

#include <condition_variable>
#include <mutex>
#include <thread>

namespace {

class NetworkLink : public TmcLink {
public:
    explicit NetworkLink(const QString& address) { m_client.BeginOpen(address); }

    void SetTimeout(double seconds) override { m_client.SetTimeout(seconds); }

    void Begin(const QByteArray& message, qsizetype longestReply) override
    {
        Abandon();
        m_message = message;
        m_longestReply = longestReply;
    }

    Progress Advance() override
    {
        if (const Progress opening = m_client.IsOpen() ? Progress::Done : Work(); opening != Progress::Done)
            return opening;
        if (!m_message.isEmpty())
            m_client.BeginWrite(std::exchange(m_message, {}));
        if (m_longestReply > 0)
            m_client.BeginRead(std::exchange(m_longestReply, 0));
        return Work();
    }

    const QByteArray& Received() const override { return m_client.Received(); }

    void Abandon() override
    {
        m_message.clear();
        m_longestReply = 0;
        if (m_client.IsOpen())
            m_client.Abandon();
    }

    bool IsUp() const override { return m_client.IsOpen() || !m_failed; }

private:
    Progress Work()
    {
        const Vxi11Client::Progress progress = m_client.Advance();
        m_failed = m_failed || progress == Vxi11Client::Progress::Failed;
        if (progress == Vxi11Client::Progress::Running)
            return Progress::Running;
        return progress == Vxi11Client::Progress::Done && m_client.IsOpen() ? Progress::Done : Progress::Failed;
    }

    Vxi11Client m_client;
    QByteArray m_message;
    qsizetype m_longestReply = 0;
    bool m_failed = false;
};

/// The system's calls wait for the instrument, so they are made on a thread of their own. That outlives the link by
/// the call that it is in.
class UsbExchange {
public:
    bool Open(const QString& serialNumber) { return m_isUp = m_device.Open(serialNumber); }
    bool IsUp() const { return m_isUp; }

    void Begin(const QByteArray& message, qsizetype longestReply, double timeout)
    {
        const std::scoped_lock lock(m_mutex);
        m_order = {message, longestReply, Port::ToLimit(timeout), m_order.number + 1};
        m_reply.clear();
        m_progress = TmcLink::Progress::Running;
        m_wake.notify_all();
    }

    void Abandon()
    {
        const std::scoped_lock lock(m_mutex);
        ++m_order.number;
        m_reply.clear();
        m_progress = TmcLink::Progress::Done;
    }

    TmcLink::Progress TakeReply(QByteArray& reply)
    {
        const std::scoped_lock lock(m_mutex);
        reply = m_reply;
        return m_progress;
    }

    void Work(const std::stop_token& stop)
    {
        std::unique_lock lock(m_mutex);
        while (m_wake.wait(lock, stop, [this] { return m_progress == TmcLink::Progress::Running; }) &&
               !stop.stop_requested()) {
            const Order order = m_order;
            lock.unlock();
            const std::optional<QByteArray> reply = Transfer(order);
            lock.lock();
            m_isUp = m_device.IsOpen();
            if (order.number != m_order.number)
                continue;
            m_reply = reply.value_or(QByteArray());
            m_progress = reply ? TmcLink::Progress::Done : TmcLink::Progress::Failed;
        }
    }

private:
    struct Order {
        QByteArray message;
        qsizetype longestReply = 0;
        std::chrono::milliseconds limit = {};
        int number = 0;
    };

    std::optional<QByteArray> Transfer(const Order& order)
    {
        if (!order.message.isEmpty() && !m_device.Write(order.message, order.limit))
            return std::nullopt;
        return order.longestReply > 0 ? m_device.Read(order.longestReply, order.limit) : QByteArray();
    }

    platform::UsbTmcDevice m_device; ///< Of the thread, once that runs.
    std::atomic<bool> m_isUp = false;
    std::mutex m_mutex;
    std::condition_variable_any m_wake;
    Order m_order;
    QByteArray m_reply;
    TmcLink::Progress m_progress = TmcLink::Progress::Done;
};

class UsbLink : public TmcLink {
public:
    /// `IsUp` tells whether the instrument was found.
    explicit UsbLink(const QString& serialNumber)
    {
        if (m_exchange->Open(serialNumber))
            std::thread([exchange = m_exchange, stop = m_stop.get_token()] { exchange->Work(stop); }).detach();
    }
    UsbLink(const UsbLink&) = delete;
    UsbLink& operator=(const UsbLink&) = delete;
    ~UsbLink() override { m_stop.request_stop(); }

    void SetTimeout(double seconds) override { m_timeout = seconds; }

    void Begin(const QByteArray& message, qsizetype longestReply) override
    {
        m_received.clear();
        m_exchange->Begin(message, longestReply, m_timeout);
    }

    Progress Advance() override { return m_exchange->TakeReply(m_received); }
    const QByteArray& Received() const override { return m_received; }

    void Abandon() override
    {
        m_received.clear();
        m_exchange->Abandon();
    }

    bool IsUp() const override { return m_exchange->IsUp(); }

private:
    const std::shared_ptr<UsbExchange> m_exchange = std::make_shared<UsbExchange>();
    std::stop_source m_stop;
    double m_timeout = 1;
    QByteArray m_received;
};

} // namespace

std::unique_ptr<TmcLink> TmcLink::Open(const DeviceInterfaceData& device, const QString& usbId)
{
    std::unique_ptr<TmcLink> link;
    if (device.interfaceType == InterfaceType::USB)
        link = std::make_unique<UsbLink>(usbId);
    else if (const QString address = ResolveHostAddress(device.netAddress); !address.isEmpty())
        link = std::make_unique<NetworkLink>(address);
    if (link && !link->IsUp())
        link.reset();
    if (link)
        link->SetTimeout(device.timeout);
    return link;
}

std::optional<QByteArray> TmcLink::Exchange(const QByteArray& message, qsizetype longestReply)
{
    Begin(message, longestReply);
    Progress progress = Advance();
    for (; progress == Progress::Running; progress = Advance())
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
    return progress == Progress::Done ? std::optional(Received()) : std::nullopt;
}

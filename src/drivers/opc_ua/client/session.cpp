#include "drivers/opc_ua/client/session.h"

#include "common/log/guarded.h"
#include "platform/process.h"
#include "platform/wait_turns.h"

#include <algorithm>
#include <future>
#include <numeric>

using namespace std::chrono_literals;

namespace opcua {
namespace {

constexpr double SessionTimeoutMilliseconds = 1.0e8;
constexpr auto LeaveLimit = 1s;
/// Each of its steps has a limit of its own.
constexpr auto LongestConnect = 1h;
constexpr auto ReceiveSlice = 100ms;
constexpr auto UpkeepInterval = 1s;
/// A server that has sent nothing for so long is asked for a sign of life.
constexpr auto ProbeInterval = 5s;
constexpr std::size_t MostReferences = 200'000;

/// Then a new session is needed, though the connection may be sound.
bool IsSessionGone(StatusCode status)
{
    constexpr StatusCode BadSecureChannelIdInvalid = 0x80220000;
    constexpr StatusCode BadSessionIdInvalid = 0x80250000;
    constexpr StatusCode BadSessionNotActivated = 0x80270000;
    return status == BadSecureChannelIdInvalid || (status >= BadSessionIdInvalid && status <= BadSessionNotActivated);
}

Request MakeCreateRequest(const SessionOptions& options)
{
    constexpr std::uint32_t Client = 1;
    Encoder encoder;
    encoder.PutString(options.applicationUri);
    encoder.PutString(options.productUri);
    encoder.PutLocalizedText("en", options.applicationName);
    encoder.Put(Client);
    encoder.PutString({}); // no gateway
    encoder.PutString({});
    encoder.Put<std::uint32_t>(0);
    encoder.PutString({}); // the server itself
    encoder.PutString(options.url);
    encoder.PutString(options.applicationName);
    encoder.PutByteString({}); // neither nonce nor certificate on an open channel
    encoder.PutByteString({});
    encoder.Put(SessionTimeoutMilliseconds);
    encoder.Put<std::uint32_t>(SecureChannel::MostMessageBytes);
    return {Service::CreateSession, encoder.Bytes()};
}

/// `node` is where the server tells it.
std::size_t OperationLimit(Session& session, const NodeId& node)
{
    const ReadItem item{node};
    const Reply reply = session.Call(MakeReadRequest({&item, 1}, 0));
    const std::vector<DataValue> values = ReadResults(reply, 1);
    const float limit = values.empty() ? 0 : values.front().value.Number().value_or(0);
    return limit >= 1 ? static_cast<std::size_t>(limit) : std::numeric_limits<std::size_t>::max();
}

QStringList NamespacesIn(const Reply& reply)
{
    const std::vector<DataValue> values = ReadResults(reply, 1);
    return values.empty() ? QStringList() : values.front().value.Texts();
}

template <class T>
std::span<const T> TakePart(std::span<const T>& rest, std::size_t limit)
{
    const std::span<const T> part = rest.first(std::min(rest.size(), limit));
    rest = rest.subspan(part.size());
    return part;
}

/// Adds the references of the nodes at those places. Gives the places that need a request of their own, since the
/// server keeps the rest of only so many long lists at a time.
std::vector<std::size_t> BrowsePlaces(Session& session, const std::vector<NodeId>& nodes, const NodeId& referenceType,
                                      std::vector<std::size_t> places, std::vector<std::vector<Reference>>& found)
{
    std::vector<NodeId> part;
    for (const std::size_t place : places)
        part.push_back(nodes[place]);
    std::vector<std::size_t> postponed;
    Reply reply = session.Call(MakeBrowseRequest(part, referenceType));
    while (!places.empty()) {
        std::vector<BrowseResult> results = BrowseResults(reply, places.size());
        std::vector<std::size_t> unfinished;
        std::vector<QByteArray> points;
        for (std::size_t index = 0; index < results.size(); ++index) {
            std::vector<Reference>& references = found[places[index]];
            if (results[index].status == BadNoContinuationPoints) {
                references.clear();
                postponed.push_back(places[index]);
                continue;
            }
            std::ranges::move(results[index].references, std::back_inserter(references));
            const bool goesOn = !results[index].references.empty() && references.size() < MostReferences;
            if (goesOn && !results[index].continuationPoint.isEmpty()) {
                unfinished.push_back(places[index]);
                points.push_back(results[index].continuationPoint);
            }
        }
        places = unfinished;
        if (!places.empty())
            reply = session.Call(MakeBrowseNextRequest(points));
    }
    return postponed;
}

} // namespace

std::vector<Endpoint> FetchEndpoints(const QString& url, std::chrono::milliseconds limit, StatusCode& status)
{
    SecureChannel channel;
    status = channel.Open(url, limit);
    if (!IsGood(status))
        return {};
    const Reply reply = channel.Exchange(MakeEndpointsRequest(url), SecureChannel::OwnRequestId + 1, {}, limit);
    status = reply.status;
    channel.Close();
    return EndpointResults(reply);
}

Session::Session(SessionOptions options)
    : m_options(std::move(options)), m_thread([this](const std::stop_token& stop) { Run(stop); })
{
}

Session::~Session() = default;

StatusCode Session::WaitForFirstConnect()
{
    const auto hasResult = [this](auto part) {
        std::unique_lock lock(m_mutex);
        return m_changed.wait_for(lock, part, [this] { return m_firstResult.has_value(); });
    };
    platform::WaitInTurns(LongestConnect, hasResult);
    const std::scoped_lock lock(m_mutex);
    return m_firstResult.value_or(BadTimeout);
}

bool Session::HasTriedToConnect() const
{
    const std::scoped_lock lock(m_mutex);
    return m_firstResult.has_value();
}

bool Session::IsConnected() const
{
    const std::scoped_lock lock(m_mutex);
    return m_state == State::Connected;
}

QStringList Session::Namespaces() const
{
    const std::scoped_lock lock(m_mutex);
    return m_namespaces;
}

void Session::RefreshNamespaces()
{
    const ReadItem item{NamespaceArray};
    Send(MakeReadRequest({&item, 1}, 0), [this](const Reply& reply) {
        const QStringList namespaces = NamespacesIn(reply);
        const std::scoped_lock lock(m_mutex);
        if (!namespaces.isEmpty())
            m_namespaces = namespaces;
    });
}

std::uint32_t Session::Send(Request request, Completion completion)
{
    {
        const std::scoped_lock lock(m_mutex);
        if (m_state == State::Connected) {
            const std::uint32_t requestId = ++m_lastRequestId;
            m_waiting.emplace(requestId, Waiting{request.service, std::move(completion)});
            m_outgoing.push_back({requestId, std::move(request)});
            m_changed.notify_all();
            return requestId;
        }
    }
    completion({BadNotConnected});
    return 0;
}

void Session::Cancel(std::uint32_t requestId)
{
    const std::scoped_lock lock(m_mutex);
    m_waiting.erase(requestId);
    std::erase_if(m_outgoing, [requestId](const Outgoing& waiting) { return waiting.requestId == requestId; });
}

Reply Session::Call(const Request& request)
{
    const auto promise = std::make_shared<std::promise<Reply>>();
    std::future<Reply> reply = promise->get_future();
    const std::uint32_t requestId = Send(request, [promise](const Reply& answer) { promise->set_value(answer); });
    const auto isReady = [&](auto part) { return reply.wait_for(part) == std::future_status::ready; };
    if (platform::WaitInTurns(m_options.limit, isReady))
        return reply.get();
    Cancel(requestId);
    return {BadTimeout};
}

void Session::BeginClose()
{
    m_thread.request_stop();
}

bool Session::HasClosed() const
{
    const std::scoped_lock lock(m_mutex);
    return m_state == State::Closed;
}

void Session::Run(const std::stop_token& stop)
{
    platform::SetThreadName("OPC UA");
    while (!stop.stop_requested()) {
        const Clock::time_point start = Clock::now();
        StatusCode status = BadConnectionClosed;
        Guarded("OPC UA connect", [&] { status = Connect(stop); });
        {
            const std::scoped_lock lock(m_mutex);
            m_state = IsGood(status) ? State::Connected : State::Lost;
            if (!m_firstResult)
                m_firstResult = status;
            m_changed.notify_all();
        }
        if (IsGood(status))
            Guarded("OPC UA session", [&] { Serve(stop); });
        FailAll(BadConnectionClosed);
        // A connection that lasted is tried again at once.
        std::unique_lock lock(m_mutex);
        m_changed.wait_until(lock, stop, start + m_options.reconnectInterval, [] { return false; });
    }
    Guarded("OPC UA leave", [this] { Leave(); });
    const std::scoped_lock lock(m_mutex);
    m_state = State::Closed;
    if (!m_firstResult)
        m_firstResult = BadConnectionClosed;
    m_changed.notify_all();
}

StatusCode Session::Connect(const std::stop_token& stop)
{
    m_channel = std::make_unique<SecureChannel>();
    if (const StatusCode status = m_channel->Open(m_options.url, m_options.limit, stop); !IsGood(status))
        return status;
    // The server may have kept the session over a loss of the connection.
    if (!m_authenticationToken.IsNull() && IsGood(Activate(stop)))
        return Good;
    StatusCode status = Create(stop);
    if (IsGood(status))
        status = Activate(stop);
    if (IsGood(status))
        ReadNamespaces(stop);
    else
        Leave();
    return status;
}

void Session::ReadNamespaces(const std::stop_token& stop)
{
    const ReadItem item{NamespaceArray};
    const QStringList namespaces = NamespacesIn(Exchange(MakeReadRequest({&item, 1}, 0), stop));
    const std::scoped_lock lock(m_mutex);
    m_namespaces = namespaces;
}

Reply Session::Exchange(const Request& request, const std::stop_token& stop)
{
    return m_channel->Exchange(request, NextRequestId(), m_authenticationToken, m_options.limit, stop);
}

std::uint32_t Session::NextRequestId()
{
    const std::scoped_lock lock(m_mutex);
    return ++m_lastRequestId;
}

StatusCode Session::Create(const std::stop_token& stop)
{
    m_authenticationToken = {};
    const Reply reply = Exchange(MakeCreateRequest(m_options), stop);
    if (!IsGood(reply.status))
        return reply.status;
    Decoder decoder = reply.Parameters();
    decoder.GetNode();
    m_authenticationToken = decoder.GetNode();
    decoder.Get<double>();
    m_serverNonce = decoder.GetByteString();
    m_serverCertificate = decoder.GetByteString();
    if (m_serverCertificate.isEmpty())
        m_serverCertificate = m_options.serverCertificate;
    return decoder.IsOk() ? Good : BadDecodingError;
}

StatusCode Session::Activate(const std::stop_token& stop)
{
    const std::optional<QByteArray> login = EncodeLogin(m_options.login, m_serverCertificate, m_serverNonce);
    if (!login)
        return BadSecurityChecksFailed;
    Encoder encoder;
    encoder.PutString({}); // no signature of the client on an open channel
    encoder.PutByteString({});
    encoder.Put<std::uint32_t>(0);
    encoder.Put<std::uint32_t>(0);
    encoder.PutBytes(*login);
    const Reply reply = Exchange({Service::ActivateSession, encoder.Bytes()}, stop);
    if (IsGood(reply.status))
        m_serverNonce = reply.Parameters().GetByteString();
    return reply.status;
}

void Session::Serve(const std::stop_token& stop)
{
    m_lastReceived = m_lastProbe = Clock::now();
    const std::jthread receiver([this](const std::stop_token& end) { Receive(end); });
    while (SendAll()) {
        if (stop.stop_requested())
            return Drain();
        const std::optional<Clock::time_point> upkeep = Maintain();
        if (!upkeep)
            return;
        std::unique_lock lock(m_mutex);
        m_changed.wait_until(lock, stop, *upkeep, [this] { return m_ended || !m_outgoing.empty(); });
    }
}

bool Session::SendAll()
{
    for (std::unique_lock lock(m_mutex); !m_ended && !m_outgoing.empty(); lock.lock()) {
        const Outgoing next = std::move(m_outgoing.front());
        m_outgoing.pop_front();
        lock.unlock();
        const StatusCode status = m_channel->Send(next.request, next.requestId, m_authenticationToken);
        if (status == BadRequestTooLarge)
            Deliver({next.requestId, status});
        else if (!IsGood(status))
            return false;
    }
    const std::scoped_lock lock(m_mutex);
    return !m_ended;
}

void Session::Drain()
{
    std::unique_lock lock(m_mutex);
    m_changed.wait_for(lock, LeaveLimit, [this] { return m_ended || m_waiting.empty(); });
}

std::optional<Clock::time_point> Session::Maintain()
{
    const Clock::time_point now = Clock::now();
    const auto silence = now - m_lastReceived.load();
    if (!IsGood(m_channel->RenewIfDue()) || silence > ProbeInterval + m_options.limit)
        return std::nullopt;
    if (silence > ProbeInterval && now - m_lastProbe > ProbeInterval) {
        m_lastProbe = now;
        const ReadItem item{ServerState};
        Send(MakeReadRequest({&item, 1}, 0), [](const Reply&) {});
    }
    return std::min(m_channel->RenewalTime(), now + UpkeepInterval);
}

void Session::Receive(const std::stop_token& stop)
{
    platform::SetThreadName("OPC UA receive");
    Guarded("OPC UA receive", [&] {
        while (!stop.stop_requested()) {
            const std::optional<Message> message = m_channel->Receive(ReceiveSlice);
            if (!message)
                break;
            if (message->requestId != 0) {
                m_lastReceived = Clock::now();
                Deliver(*message);
            }
        }
    });
    NoteEnd();
}

void Session::NoteEnd()
{
    const std::scoped_lock lock(m_mutex);
    m_ended = true;
    m_changed.notify_all();
}

void Session::Deliver(const Message& message)
{
    std::unique_lock lock(m_mutex);
    const auto waiting = m_waiting.extract(message.requestId);
    m_changed.notify_all();
    lock.unlock();
    if (waiting.empty())
        return;
    const Reply reply =
        IsGood(message.fault) ? DecodeReply(waiting.mapped().service, message.body) : Reply{message.fault};
    if (IsSessionGone(reply.status))
        NoteEnd();
    waiting.mapped().completion(reply);
}

void Session::FailAll(StatusCode status)
{
    std::unique_lock lock(m_mutex);
    m_state = State::Lost;
    m_ended = false;
    m_outgoing.clear();
    const std::map<std::uint32_t, Waiting> waiting = std::exchange(m_waiting, {});
    lock.unlock();
    for (const auto& [requestId, request] : waiting)
        Guarded("OPC UA reply", [&] { request.completion({status}); });
}

void Session::Leave()
{
    if (!m_channel)
        return;
    if (!m_authenticationToken.IsNull()) {
        Encoder encoder;
        encoder.PutBool(true); // with its subscriptions
        m_channel->Exchange({Service::CloseSession, encoder.Bytes()}, NextRequestId(), m_authenticationToken,
                            LeaveLimit);
        m_authenticationToken = {};
    }
    m_channel->Close();
    m_channel.reset();
}

std::size_t MostNodesPerRead(Session& session)
{
    return OperationLimit(session, {0, 11705u});
}

std::size_t MostNodesPerWrite(Session& session)
{
    return OperationLimit(session, {0, 11707u});
}

ReadAnswer Read(Session& session, const std::vector<ReadItem>& items, double maxAgeMilliseconds)
{
    ReadAnswer answer;
    const std::size_t limit = items.size() > 1 ? MostNodesPerRead(session) : 1;
    for (std::span<const ReadItem> rest = items; !rest.empty();) {
        const std::span<const ReadItem> part = TakePart(rest, limit);
        answer.replies.push_back(session.Call(MakeReadRequest(part, maxAgeMilliseconds)));
        const std::vector<DataValue> values = ReadResults(answer.replies.back(), part.size());
        if (values.size() != part.size())
            return {};
        answer.values.insert(answer.values.end(), values.begin(), values.end());
    }
    return answer;
}

std::vector<std::vector<Reference>> Browse(Session& session, const std::vector<NodeId>& nodes,
                                           const NodeId& referenceType)
{
    std::vector<std::vector<Reference>> found(nodes.size());
    const std::size_t limit = nodes.size() > 1 ? OperationLimit(session, {0, 11710u}) : 1;
    std::vector<std::size_t> postponed;
    for (std::size_t first = 0; first < nodes.size();) {
        std::vector<std::size_t> places(std::min(limit, nodes.size() - first));
        std::iota(places.begin(), places.end(), first);
        first += places.size();
        std::ranges::copy(BrowsePlaces(session, nodes, referenceType, places, found), std::back_inserter(postponed));
    }
    for (const std::size_t place : postponed)
        BrowsePlaces(session, nodes, referenceType, {place}, found);
    return found;
}

std::vector<NodeId> FindNodes(Session& session, const std::vector<BrowsePath>& paths)
{
    std::vector<NodeId> found;
    const std::size_t limit = paths.size() > 1 ? OperationLimit(session, {0, 11712u}) : 1;
    for (std::span<const BrowsePath> rest = paths; !rest.empty();) {
        const std::span<const BrowsePath> part = TakePart(rest, limit);
        const std::vector<NodeId> nodes = TranslateResults(session.Call(MakeTranslateRequest(part)), part.size());
        if (nodes.empty())
            return {};
        found.insert(found.end(), nodes.begin(), nodes.end());
    }
    return found;
}

} // namespace opcua

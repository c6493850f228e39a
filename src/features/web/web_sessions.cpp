#include "features/web/web_sessions.h"

#include "common/strings/identifiers.h"
#include "common/time/clock.h"
#include "engine/acquisition/engine/zel.h"
#include "engine/settings/login/directory_login.h"
#include "engine/settings/users/users.h"
#include "features/web/http/http_message.h"

#include <QRandomGenerator>
#include <QUuid>

#include <array>

namespace {

/// Other programs know this name. But browsers send a cookie to every port of the computer, and a server at another one
/// replaces it. So there is a second one, whose name ends with the port.
constexpr char CookieName[] = "ZELK_SESSION_ID";
constexpr char PortCookieName[] = "ZELK_SESSION";
/// A cookie beside it that comes with links of other sites, too, and tells nothing but that there is a session.
constexpr char MarkName[] = "ZELK_HAS_SESSION";
constexpr double GroupsReadInterval = 600;
/// Of the names and texts in one session.
constexpr qsizetype MostVariableCharacters = 50000;
constexpr qsizetype CostOfVariable = 50;

QByteArray AtPort(const QByteArray& name, const QByteArray& head)
{
    const int port = FindHeaderLine(head, "host").split(':').last().toInt();
    return port > 0 ? name + '_' + QByteArray::number(port) : name;
}

QString MakeSessionId()
{
    std::array<quint32, 4> words;
    QRandomGenerator::system()->generate(words.begin(), words.end());
    return FormatGuid(QUuid::fromRfc4122(QByteArrayView(reinterpret_cast<const char*>(words.data()), sizeof words)));
}

} // namespace

QString GetSessionIdFromCookie(const QByteArray& head)
{
    const QByteArray line = FindHeaderLine(head, "cookie");
    for (const QByteArray& name : {AtPort(PortCookieName, head), QByteArray(CookieName)}) {
        const QByteArray start = name + "=\"";
        if (const qsizetype place = line.indexOf(start); place >= 0)
            return QString::fromLatin1(line.mid(place + start.size())).section(u'"', 0, 0);
    }
    return {};
}

QByteArray FormatSessionCookie(const QString& sessionId, const QByteArray& head, bool secure)
{
    const QByteArray end = secure ? ";Secure\r\n" : "\r\n";
    QByteArray lines;
    for (const QByteArray& name : {QByteArray(CookieName), AtPort(PortCookieName, head)})
        lines += "Set-Cookie: " + name + "=\"" + sessionId.toLatin1() +
                 "\";Version=\"1\";                       HttpOnly;Discard;Path=/;SameSite=Strict" + end;
    return lines + "Set-Cookie: " + AtPort(MarkName, head) + "=1;HttpOnly;Path=/;SameSite=Lax" + end;
}

bool KeepsSessionBack(const QByteArray& head)
{
    const QByteArray line = FindHeaderLine(head, "cookie");
    return line.contains(AtPort(MarkName, head) + '=') && !line.contains(CookieName);
}

QByteArray FormatLostSession(const QByteArray& head)
{
    return "Set-Cookie: " + AtPort(MarkName, head) + "=;Path=/;Max-Age=0\r\n";
}

void WebSessions::SetRunning(bool running)
{
    const std::scoped_lock lock(m_sessionLock);
    m_running = running;
}

bool WebSessions::IsRunning() const
{
    const std::scoped_lock lock(m_sessionLock);
    return m_running;
}

WSSessionInfo* WebSessions::Find(const QString& id)
{
    const auto found = m_sessions.find(id);
    return m_running && found != m_sessions.end() ? &found->second : nullptr;
}

void WebSessions::Touch(WSSessionInfo& session)
{
    session.lastAccessTime = TheEngine().PublishedClock();
    session.lastUse = ++m_uses;
}

void WebSessions::DropStalest()
{
    m_sessions.erase(std::ranges::min_element(
        m_sessions, {}, [](const auto& entry) { return std::pair(entry.second.user.loggedIn, entry.second.lastUse); }));
}

QString WebSessions::AddSession()
{
    const QString id = MakeSessionId();
    TraceWeb("AddSession", "****");
    const std::scoped_lock lock(m_sessionLock);
    if (!m_running)
        return {};
    if (std::ssize(m_sessions) >= MostSessions)
        DropStalest();
    WSSessionInfo& session = m_sessions[id];
    Touch(session);
    session.createdTime = session.lastAccessTime;
    return id;
}

bool WebSessions::SessionExists(const QString& id) const
{
    const std::scoped_lock lock(m_sessionLock);
    return m_sessions.contains(id);
}

bool WebSessions::RemoveSession(const QString& id)
{
    const std::scoped_lock lock(m_sessionLock);
    return m_sessions.erase(id) > 0;
}

QString WebSessions::RenewId(const QString& id)
{
    const std::scoped_lock lock(m_sessionLock);
    auto session = m_sessions.extract(id);
    if (session.empty())
        return id;
    session.key() = MakeSessionId();
    return m_sessions.insert(std::move(session)).position->first;
}

bool WebSessions::SetSessionUser(const QString& id, const WebUser& user)
{
    const std::scoped_lock lock(m_sessionLock);
    WSSessionInfo* session = Find(id);
    if (session) {
        session->user = user;
        session->storedPassword = StoredPasswordOf(user);
        session->groupsReadTime = GetPerformanceSeconds();
        Touch(*session);
    }
    return session != nullptr;
}

void WebSessions::FollowDirectory(const QString& id)
{
    std::unique_lock lock(m_sessionLock);
    WSSessionInfo* session = Find(id);
    const double now = GetPerformanceSeconds();
    if (!session || !session->user.loggedIn || now - session->groupsReadTime < GroupsReadInterval)
        return;
    session->groupsReadTime = now;
    const QString name = session->user.loginName;
    lock.unlock();
    if (Users()->DirectoryUserNamed(name))
        ReadLDAPUserGroups(name);
}

std::optional<WebUser> WebSessions::GetSessionUser(const QString& id)
{
    const std::scoped_lock lock(m_sessionLock);
    WSSessionInfo* session = Find(id);
    if (!session)
        return std::nullopt;
    Touch(*session);
    if (session->user.loggedIn &&
        (!MayStayLoggedIn(session->user) || StoredPasswordOf(session->user) != session->storedPassword))
        session->user = {};
    return session->user;
}

int WebSessions::TakeSessionFlags(const QString& id)
{
    const std::scoped_lock lock(m_sessionLock);
    // A page that reloaded now would find no server.
    if (!m_running)
        return 0;
    WSSessionInfo* session = Find(id);
    return session ? std::exchange(session->updateFlags, 0) : WS_FLAG_RELOAD_PAGE;
}

void WebSessions::SetSessionUpdateFlags(int bits)
{
    const std::scoped_lock lock(m_sessionLock);
    if (!m_running)
        return;
    for (auto& [id, session] : m_sessions) {
        if (bits != WS_FLAG_RELOAD_PAGE || session.pageRefresh != PageRefresh::Never)
            session.updateFlags |= bits;
    }
}

void WebSessions::SetSessionPageRefresh(const QString& id, PageRefresh refresh, bool reload)
{
    const std::scoped_lock lock(m_sessionLock);
    if (WSSessionInfo* session = Find(id)) {
        session->pageRefresh = refresh;
        session->updateFlags |= reload ? WS_FLAG_RELOAD_PAGE : 0;
    }
}

bool WebSessions::AsksForPolling(const QString& id)
{
    const std::scoped_lock lock(m_sessionLock);
    const WSSessionInfo* session = Find(id);
    return session && session->pageRefresh == PageRefresh::AlwaysPoll;
}

void WebSessions::SetSessionVariable(const QString& id, const QString& name, const VariableValue& value)
{
    const std::scoped_lock lock(m_sessionLock);
    if (WSSessionInfo* session = Find(id); session && !name.isEmpty())
        session->variables[name.toLower()] = value;
}

void WebSessions::SetSessionText(const QString& id, const QString& name, const QString& text)
{
    const std::scoped_lock lock(m_sessionLock);
    WSSessionInfo* session = Find(id);
    if (!session || name.isEmpty())
        return;
    const QString key = name.toLower();
    qsizetype size = key.size() + text.size();
    for (const auto& [other, value] : session->variables)
        size += other == key ? 0 : CostOfVariable + other.size() + value.data.toString().size();
    if (size <= MostVariableCharacters)
        session->variables[key] = {VariableType::Text, text};
}

VariableValue WebSessions::GetSessionVariable(const QString& id, const QString& name)
{
    const std::scoped_lock lock(m_sessionLock);
    const WSSessionInfo* session = Find(id);
    return session && session->variables.contains(name.toLower()) ? session->variables.at(name.toLower())
                                                                  : VariableValue();
}

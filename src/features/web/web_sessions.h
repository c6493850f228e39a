#pragma once

#include "common/time/time_value.h"
#include "engine/project/model/state/project_variables.h"
#include "features/web/web_user.h"

#include <QHash>

#include <map>
#include <mutex>

inline constexpr int WS_FLAG_RELOAD_PAGE = 0x1;
inline constexpr int WS_FLAG_RELOAD_IMAGES = 0x2;

enum class PageRefresh : int {
    Never = 0, ///< is not reloaded when all pages are
    Normal = 1,
    AlwaysPoll = 2, ///< also pages without live items
};

struct WSSessionInfo {
    WebUser user;
    QString storedPassword;    ///< of the user, when he logged in
    double groupsReadTime = 0; ///< from the directory; by `GetPerformanceSeconds`
    TimeValue createdTime = 0;
    TimeValue lastAccessTime = 0;
    std::uint64_t lastUse = 0;                  ///< counts up, whatever the clock does
    std::map<QString, VariableValue> variables; ///< by their names in lower case
    PageRefresh pageRefresh = PageRefresh::Normal;
    int updateFlags = 0;
};

/// Empty when the request has none.
QString GetSessionIdFromCookie(const QByteArray& head);
/// `head` is the request's.
QByteArray FormatSessionCookie(const QString& sessionId, const QByteArray& head, bool secure);
/// Whether the browser has a session and keeps its id to itself, since a link of another site has led it here.
bool KeepsSessionBack(const QByteArray& head);
/// For a browser that has lost the id alone.
QByteArray FormatLostSession(const QByteArray& head);

/// The browsers that the server knows, by the ids in their cookies. They outlast a restart of the server, but while it
/// is stopped they can only be tested for and removed. Any thread.
class WebSessions {
public:
    /// One more pushes out the one that was not used for longest; if possible one without a login.
    static constexpr int MostSessions = 1000;

    void SetRunning(bool running);
    bool IsRunning() const;

    /// Gives its id; empty while the server is stopped.
    QString AddSession();
    bool SessionExists(const QString& id) const;
    bool RemoveSession(const QString& id);
    /// The session goes on under the id that it gives.
    QString RenewId(const QString& id);

    bool SetSessionUser(const QString& id, const WebUser& user);
    /// Now and then, reads anew the directory groups from which the user has his rights. Waits for the directory.
    void FollowDirectory(const QString& id);
    /// Logs out a user who may no longer be logged in, or whose password has been changed.
    std::optional<WebUser> GetSessionUser(const QString& id);

    /// An unknown session is told to reload its page.
    int TakeSessionFlags(const QString& id);
    void SetSessionUpdateFlags(int bits);
    void SetSessionPageRefresh(const QString& id, PageRefresh refresh, bool reload);
    bool AsksForPolling(const QString& id);

    void SetSessionVariable(const QString& id, const QString& name, const VariableValue& value);
    /// For a browser, which cannot make its session grow without end.
    void SetSessionText(const QString& id, const QString& name, const QString& text);
    VariableValue GetSessionVariable(const QString& id, const QString& name);

private:
    /// Under the lock.
    WSSessionInfo* Find(const QString& id);
    void Touch(WSSessionInfo& session);
    void DropStalest();

    mutable std::mutex m_sessionLock;
    std::map<QString, WSSessionInfo> m_sessions;
    std::uint64_t m_uses = 0;
    bool m_running = false;
};

#include "features/web/web_request.h"

#include "common/files/file_content.h"
#include "common/files/files.h"
#include "common/files/paths.h"
#include "common/numbers/number_scanner.h"
#include "common/strings/string_lists.h"
#include "engine/audit/audit_trail.h"
#include "engine/devices/io_lists/digital_outputs.h"
#include "engine/project/scripts/project_scripts.h"
#include "engine/settings/program/settings.h"
#include "features/web/live_data.h"
#include "features/web/pages/page_markup.h"
#include "features/web/scripts/script_pages.h"
#include "features/web/web_files.h"
#include "platform/code_page.h"

namespace {

constexpr char LiveDataName[] = "$PROJECTDATA.TXT";
constexpr char CommandName[] = "$SENDCMD.TXT";
constexpr char InformationName[] = "$INFODATA.TXT";

enum class CommandKind {
    SetVariable,
    SetOutput,
    ClearOutput,
    ToggleOutput,
    Script
};

struct QueryCommand {
    CommandKind kind;
    QString text; ///< behind the prefix
};

/// What somebody types into a form is encoded, and so can neither end its item nor begin another.
QString DecodeItem(QByteArray item)
{
    // The blanks of a form. An output's name may hold a plus sign.
    if (item.contains('='))
        item.replace('+', ' ');
    return FromBrowserText(DecodeHexEscapes(item, '%'));
}

/// Unknown items are left out.
std::vector<QueryCommand> ParseCommands(const QByteArray& items, bool encoded)
{
    using enum CommandKind;
    static constexpr std::pair<QStringView, CommandKind> Prefixes[] = {{u"SSV:", SetVariable},
                                                                       {u"SDO:", SetOutput},
                                                                       {u"CDO:", ClearOutput},
                                                                       {u"TDO:", ToggleOutput},
                                                                       {u"SCRIPT:", Script}};
    std::vector<QueryCommand> commands;
    for (const QByteArray& item : items.split('&')) {
        const QString text = encoded ? DecodeItem(item) : FromBrowserText(item);
        const bool isAssignment = SplitString(item.contains('=') ? FromBrowserText(item) : text, u'=').size() == 2;
        for (const auto& [prefix, kind] : Prefixes) {
            if (text.startsWith(prefix) && (kind != SetVariable || isAssignment))
                commands.push_back({kind, text.sliced(prefix.size())});
        }
    }
    return commands;
}

std::vector<QueryCommand> CommandsOf(const HttpRequest& request)
{
    return ParseCommands(request.query, request.method == HttpRequest::Method::Get);
}

/// For a script, which splits it at each '&': one in a text stays encoded.
QString PathAndQuery(const HttpRequest& request)
{
    if (request.query.isEmpty())
        return request.path;
    QStringList items;
    for (const QByteArray& item : request.query.split('&'))
        items +=
            request.method == HttpRequest::Method::Get ? DecodeItem(item).replace(u'&', "%26") : FromBrowserText(item);
    return request.path + u'?' + items.join(u'&');
}

class WebRequest {
public:
    WebRequest(const HttpRequest& request, WebServerParts& server)
        : m_request(request), m_server(server), m_path(request.path), m_commands(CommandsOf(request)),
          m_sessionId(GetSessionIdFromCookie(request.head)), m_user(FindUser()), m_admitted(IsAdmitted(m_user)),
          m_fromOtherSite(IsFromOtherSite(request.head, m_user.loggedIn))
    {
    }

    HttpAnswer Answer()
    {
        if (m_path.contains(QChar::Null))
            return {HttpStatus::NotFound};
        if (m_fromOtherSite && !m_commands.empty())
            return {HttpStatus::Forbidden};
        return m_request.method == HttpRequest::Method::Get ? AnswerGet() : AnswerPost();
    }

private:
    WebUser FindUser() const
    {
        m_server.sessions.FollowDirectory(m_sessionId);
        return m_server.sessions.GetSessionUser(m_sessionId).value_or(WebUser());
    }

    HttpAnswer AnswerGet()
    {
        if (!m_admitted || m_commands.empty())
            return AnswerPath();
        RunQueryCommands(m_commands);
        return BuildCommandAnswer(m_path, TargetForm::Path);
    }

    HttpAnswer AnswerPost()
    {
        if (m_admitted)
            RunQueryCommands(m_commands);
        const auto names = [this](const char* file) { return m_path.contains(file, Qt::CaseInsensitive); };
        if (names(LiveDataName))
            return Traced("WS POST ANSWER", LiveData());
        if ((names(CommandName) || names(InformationName)) && (!m_admitted || m_fromOtherSite))
            return {HttpStatus::Forbidden};
        if (names(CommandName)) {
            RunQueryCommands(ParseCommands(m_request.body, false));
            return Traced("WS POST ANSWER SENDCMD", "OK\r\n");
        }
        if (names(InformationName))
            return Traced("WS POST ANSWER INFODATA", Information());
        if (m_path.compare(LoginFormName, Qt::CaseInsensitive) == 0)
            return AnswerLogin();
        return AnswerPath();
    }

    static HttpAnswer Traced(const QString& module, const QByteArray& body)
    {
        TraceWeb(module, body);
        return {.body = body};
    }

    HttpAnswer AnswerPath()
    {
        if (const std::optional<PageImage> image = ParseImageName(m_path)) {
            if (!m_admitted)
                return {HttpStatus::Forbidden};
            if (const std::optional<QByteArray> picture = GeneratePageImage(*image))
                return WithSession({.body = *picture});
        }
        const QString file = ResolveWebFile(m_path);
        // A link may give a page another name.
        const WebFileKind kind = std::max(KindOfWebFile(m_path), KindOfWebFile(file));
        if (!m_admitted && (m_path.isEmpty() || kind != WebFileKind::Plain))
            return AnswerFile(ResolveWebFile(LoginPageName), WebFileKind::Page);
        if (!m_admitted && !m_commands.empty())
            return {HttpStatus::Forbidden};
        if (m_path.isEmpty())
            return BuildCommandAnswer(Settings()->web.startPage, TargetForm::Url);
        HttpAnswer answer = AnswerFile(file, kind);
        if (answer.status == HttpStatus::Ok)
            answer.contentType = ContentTypeOf(m_path);
        return answer;
    }

    std::optional<QByteArray> GeneratePageImage(const PageImage& image)
    {
        const std::scoped_lock lock(m_server.imageLock);
        return m_server.paintImage(image, m_user, m_server.gui);
    }

    HttpAnswer AnswerFile(const QString& file, WebFileKind kind)
    {
        TraceWeb(m_request.client, file.toUtf8());
        if (kind == WebFileKind::Plain)
            return AnswerPlainFile(file);
        const std::optional<QByteArray> content = file.isEmpty() ? std::nullopt : ReadWholeFile(file);
        if (!content)
            return {HttpStatus::NotFound};
        HttpAnswer answer = WithSession({.body = *content});
        if (kind == WebFileKind::ScriptPage)
            answer = RunScriptPage(file, answer);
        if (answer.status == HttpStatus::Ok)
            answer.body = FillInMarkup(answer.body);
        return answer;
    }

    HttpAnswer AnswerPlainFile(const QString& file)
    {
        File content = file.isEmpty() ? File() : OpenFileShared(file, OpenMode::Read);
        if (!content)
            return {HttpStatus::NotFound};
        const std::int64_t length = content.Size();
        return WithSession({.file = std::make_shared<HttpFile>(HttpFile{std::move(content), length})});
    }

    /// A browser gets its session with the first thing that it fetches. A second one would log it out of the first.
    HttpAnswer WithSession(HttpAnswer answer)
    {
        if (m_request.method != HttpRequest::Method::Get || KeepsSessionBack(m_request.head) ||
            m_server.sessions.SessionExists(m_sessionId))
            return answer;
        m_sessionId = m_server.sessions.AddSession();
        if (!m_sessionId.isEmpty())
            answer.lines += FormatSessionCookie(m_sessionId, m_request.head, m_request.secure);
        return answer;
    }

    HttpAnswer RunScriptPage(const QString& file, const HttpAnswer& source)
    {
        const bool utf8 = IsUtf8Page(source.body);
        ScriptInfo script = MakeScript(file, PathAndQuery(m_request));
        script.isScriptPage = true;
        ConvertAspToScript(utf8 ? QString::fromUtf8(source.body) : FromCodePage(source.body), script.code);
        const std::shared_ptr<const ScriptResponse> response = m_server.scripts.Run(std::move(script), m_server.gui);
        if (!response)
            return {HttpStatus::Abandoned};
        HttpAnswer answer{.body = utf8 ? response->output.toUtf8() : ToCodePage(response->output)};
        TraceWeb("ASP output:", answer.body);
        if (!response->redirectUrl.isEmpty())
            answer = BuildCommandAnswer(response->redirectUrl, TargetForm::Url);
        answer.lines += source.lines + response->cookies.GetCookieHeaders();
        return answer;
    }

    QByteArray FillInMarkup(const QByteArray& page)
    {
        // The login page would be told to reload while the user types.
        Polling polling = m_server.sessions.AsksForPolling(m_sessionId) ? Polling::Always : Polling::ForLiveItems;
        if (!m_admitted)
            polling = Polling::Never;
        const QByteArray result = m_server.gui.Ask([&] { return ProcessPageMarkup(page, m_user, polling); });
        TraceWeb("WS GET DATA", result);
        return result;
    }

    HttpAnswer AnswerLogin()
    {
        if (!LogIn())
            return {.body = LoginPageName,
                    .lines = KeepsSessionBack(m_request.head) ? FormatLostSession(m_request.head) : QByteArray()};
        // Whoever knew the session before, or has chosen it, is not to share the login.
        m_sessionId = m_server.sessions.RenewId(m_sessionId);
        return {.body = Settings()->web.startPage.toUtf8(),
                .lines = FormatSessionCookie(m_sessionId, m_request.head, m_request.secure)};
    }

    bool LogIn()
    {
        if (!m_server.sessions.SessionExists(m_sessionId))
            return false;
        const std::optional<WebUser> user = CheckLoginForm(m_request.body, m_request.client, m_server.logins);
        if (!user || !m_server.sessions.SetSessionUser(m_sessionId, *user))
            return false;
        TheAuditTrail().LogAction(AuditAction::WebLogin, {},
                                  {.user = user->loginName, .userId = user->userId, .computer = m_request.client});
        TraceWeb("AddLogin", "****" + user->loginName.toUtf8());
        return true;
    }

    QByteArray LiveData()
    {
        // A server that is stopping knows no user any more, and a page that reloaded now would find none.
        if (!m_admitted)
            return QByteArray::number(m_server.sessions.IsRunning() ? WS_FLAG_RELOAD_PAGE : 0) + '\n';
        const QByteArray values = m_server.gui.Ask([this] { return FormatLiveData(m_request.body, m_user); });
        // While a measurement starts, a page may give up waiting. Without the order to reload it would never show it.
        const int flags = m_request.isGivenUp() ? 0 : m_server.sessions.TakeSessionFlags(m_sessionId);
        return QByteArray::number(flags) + '\n' + values;
    }

    QByteArray Information()
    {
        enum Question {
            BatchTimes = 0,
            ScriptOutput = 1
        };
        constexpr QStringView Prefix = u"cmd=";
        constexpr int NameKeyLength = 5;
        const QStringList items = FromBrowserText(m_request.body).split(u'&');
        const int question = items[0].startsWith(Prefix) ? LeadingInt(items[0].sliced(Prefix.size())) : -1;
        if (question == BatchTimes && items.size() > 1)
            return FormatBatchTimes(items[1].mid(NameKeyLength));
        std::optional<ScriptInfo> script =
            question == ScriptOutput && items.size() > 2 ? LoadScript(items[1], items[2]) : std::nullopt;
        const auto response = script ? m_server.scripts.Run(std::move(*script), m_server.gui) : nullptr;
        return response ? response->output.toUtf8() : QByteArray();
    }

    void RunQueryCommands(const std::vector<QueryCommand>& commands)
    {
        bool outputsChanged = false;
        for (const auto& [kind, text] : commands) {
            if (kind == CommandKind::SetVariable) {
                m_server.sessions.SetSessionText(m_sessionId, text.section(u'=', 0, 0), text.section(u'=', 1));
            } else if (kind == CommandKind::Script) {
                RunScriptCommand(text.split(u';'));
            } else {
                SwitchDigitalOutputByName(text, kind == CommandKind::ToggleOutput ? !IsDigitalOutputSet(text)
                                                                                  : kind == CommandKind::SetOutput);
                outputsChanged = true;
            }
        }
        if (outputsChanged)
            SetDigitalOutputs();
    }

    /// The file, a text for it, its project and flags.
    void RunScriptCommand(const QStringList& parts)
    {
        constexpr int WaitFlag = 0x1;
        std::optional<ScriptInfo> script = LoadScript(parts[0], parts.value(1));
        if (!script || (parts.size() > 2 && !m_server.gui.Ask([&] { return AssignProject(*script, parts[2]); })))
            return;
        if ((LeadingInt(parts.value(3)) & WaitFlag) != 0)
            m_server.scripts.Run(std::move(*script), m_server.gui);
        else
            m_server.scripts.Enqueue(std::move(*script));
    }

    /// False for a project that is not this user's. GUI thread.
    bool AssignProject(ScriptInfo& script, const QString& name) const
    {
        const std::shared_ptr<CProject> project = FindWebProject(name, ProjectScope::Open, m_user);
        script.context.project = project;
        return !project || MaySeeProject(m_user, *project);
    }

    ScriptInfo MakeScript(const QString& file, const QString& argument) const
    {
        return {.fileName = GetFileBaseName(file),
                .context = {.argument = argument, .text3 = m_sessionId, .text4 = m_request.client}};
    }

    std::optional<ScriptInfo> LoadScript(const QString& name, const QString& argument) const
    {
        const QString file = ResolveWebScript(name);
        const std::optional<QString> code = file.isEmpty() ? std::nullopt : LoadScriptFile(file, true);
        if (!code)
            return std::nullopt;
        ScriptInfo script = MakeScript(file, argument);
        script.code = *code;
        return script;
    }

    const HttpRequest& m_request;
    WebServerParts& m_server;
    const QString m_path;
    const std::vector<QueryCommand> m_commands;
    QString m_sessionId;
    const WebUser m_user;
    const bool m_admitted;
    const bool m_fromOtherSite;
};

} // namespace

HttpAnswer AnswerWebRequest(const HttpRequest& request, WebServerParts& server)
{
    try {
        return WebRequest(request, server).Answer();
    } catch (const GuiCalls::Cancelled&) {
        return {HttpStatus::Abandoned};
    }
}

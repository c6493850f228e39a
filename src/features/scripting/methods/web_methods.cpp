#include "features/scripting/methods/methods.h"

#include "common/connector.h"
#include "common/log/log.h"
#include "common/strings/string_lists.h"
#include "engine/hooks/web_notifications.h"
#include "engine/project/groups/group_tree_html.h"
#include "engine/project/model/project.h"
#include "engine/project/queues/script_queue.h"
#include "features/scripting/script_web_sessions.h"
#include "features/scripting/variable_values.h"

namespace script {

namespace {

ScriptWebSessions& Sessions()
{
    return Connected<ScriptWebSessions>();
}

const QString& Session()
{
    return CurrentScript().context.text3;
}

void WSSetSessionVariable(const QString& name, const vbs::Value& value, int flags)
{
    Sessions().SetVariable(Session(), name, ToVariable(value), flags);
}

vbs::Value WSGetSessionVariable(const QString& name)
{
    return FromVariable(Sessions().GetVariable(Session(), name));
}

void WSSetPageRefresh(int refresh, int flags)
{
    constexpr int Marked = 0x1;
    Sessions().SetPageRefresh(Session(), refresh, flags & Marked);
}

void WSSessionCommand(int bit, int)
{
    Connected<WebNotifications>().SetSessionUpdateFlags(static_cast<WebUpdate>(bit));
}

bool WSRemoveSession(int)
{
    return Sessions().Remove(Session());
}

template <QString WebSessionUser::*Field>
QString OfUser()
{
    Sessions().RenewAccessTime(Session());
    return Connected<WebNotifications>().FindSessionUser(Session()).value_or(WebSessionUser()).*Field;
}

vbs::Value WSGetProjectChannelField(CProject& project, const QString&, int)
{
    return ScriptArray(Sessions().VisibleChannels(Session(), project));
}

/// The parameters are the classes of groups and of channels, and the page's function.
QString WSMakeGMString(const QString& projectText, const QString& parameters, int flags)
{
    constexpr int BySelection = 0x1;
    constexpr int ParameterCount = 3;
    const QStringList lines = SplitString(parameters, '\n');
    QString html;
    if (lines.size() >= ParameterCount) {
        const std::shared_ptr<CProject> project = Sessions().FindProject(Session(), projectText, flags & BySelection);
        if (project && project->settings.groups)
            html = BuildGroupTreeHtml(*project, {lines[0], lines[1], lines[2], projectText});
    }
    WriteTrace(html, "HTMLGROUP");
    return html + "\r\n";
}

constexpr ScriptMethod Methods[] = {
    SCRIPT_METHOD(WSSetSessionVariable),
    SCRIPT_METHOD(WSGetSessionVariable),
    SCRIPT_METHOD(WSSetPageRefresh),
    SCRIPT_METHOD(WSSessionCommand),
    SCRIPT_METHOD(WSRemoveSession),
    Method<OfUser<&WebSessionUser::name>>("WSGetUser"),
    Method<OfUser<&WebSessionUser::userId>>("WSGetUserID"),
    SCRIPT_METHOD(WSGetProjectChannelField),
    SCRIPT_METHOD(WSMakeGMString),
};

} // namespace

ScriptMethods WebMethods()
{
    return Methods;
}

} // namespace script

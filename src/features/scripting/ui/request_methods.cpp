#include "features/scripting/ui/window_methods.h"

#include "common/busy.h"
#include "common/system/program_state.h"
#include "common/texts.h"
#include "engine/project/lifecycle/project_lookup.h"
#include "engine/project/model/project.h"
#include "engine/settings/files/file_selection.h"
#include "engine/settings/login/login_check.h"
#include "engine/settings/users/user_access.h"
#include "engine/settings/users/users.h"
#include "features/scripting/ui/scripting_feature.h"
#include "workbench/dialogs/channel_selection_dialog.h"

namespace script {

namespace {

RequestOptions OptionsOf(int style)
{
    return {.style = Flags<RequestStyle>::FromRaw(style)};
}

void OpenRequestWindow2(const QString& title, const QString& message, const QString& first, const QString& second,
                        const QString& third, int style, const QString& scriptFile)
{
    if (!TheScriptingFeature().RequestWindow())
        TheScriptingFeature().OpenRequestWindow({title, message, {first, second, third}, OptionsOf(style)}, scriptFile);
}

void OpenRequestWindow(const QString& title, const QString& message, const QString& first, const QString& second,
                       const QString& third)
{
    OpenRequestWindow2(title, message, first, second, third, 0, {});
}

int GetRequestStatus()
{
    PumpOneMessage();
    XReqDialog* window = TheScriptingFeature().RequestWindow();
    return window ? static_cast<int>(std::exchange(window->pressedButton, XReqDialog::Pressed::Nothing)) : 0;
}

void SetRequestWindowText(const QString& message)
{
    if (XReqDialog* window = TheScriptingFeature().RequestWindow())
        window->SetMessageText(message);
}

void CloseRequestWindow()
{
    TheScriptingFeature().CloseRequestWindow();
}

int MessageRequest(const QString& title, const QString& message, const QString& first, const QString& second,
                   const QString& third, int style)
{
    static const QList<RequestResult> Buttons{REQ_YES, REQ_ALTERNATIVE, REQ_NO};
    const PromptText caption = title.isEmpty() ? PromptText(text::ZelkMessage) : PromptText(title);
    return static_cast<int>(
               Buttons.indexOf(ShowRequestDialog3(caption, message, first, second, third, OptionsOf(style)))) +
           1;
}

QString SelectFile(const QString& folder, const QString& name, const QString& extensions, int save)
{
    return ::SelectFile(folder, extensions, extensions, save ? FileUse::Save : FileUse::Open, name);
}

QString SelectProjectChannels(CProject& project, int)
{
    std::vector<int> numbers;
    QString list;
    if (!IsServiceMode() && SelectChannels(project, numbers, 1)) {
        for (const int number : numbers)
            list += QString::number(number) + ';';
    }
    return list;
}

QString GetLoginID()
{
    return GetUserId();
}

int LoginCheck(const QString& user, const QString& password, const QString& userId, const QString&, int flags)
{
    constexpr int LocalLogin = 0x1;
    return static_cast<int>(CheckLogin({user, userId, password, (flags & LocalLogin) != 0}).result);
}

bool TestProjectAccess(const QString& name, const QString& user, const QString& userId, const QString&, int match)
{
    const std::shared_ptr<CProject> project = FindLoadedProject(name, static_cast<ProjectMatch>(match));
    return project && CheckProjectAccess(project->settings.owners, user, userId);
}

constexpr ScriptMethod Methods[] = {
    SCRIPT_METHOD(OpenRequestWindow),
    SCRIPT_METHOD(OpenRequestWindow2),
    SCRIPT_METHOD(GetRequestStatus),
    SCRIPT_METHOD(SetRequestWindowText),
    SCRIPT_METHOD(CloseRequestWindow),
    AskingUser(SCRIPT_METHOD(MessageRequest)),
    AskingUser(SCRIPT_METHOD(SelectFile)),
    AskingUser(SCRIPT_METHOD(SelectProjectChannels)),
    Method<GetCurrentUserName>("GetLoginName"),
    SCRIPT_METHOD(GetLoginID),
    SCRIPT_METHOD(LoginCheck),
    SCRIPT_METHOD(TestProjectAccess),
};

} // namespace

ScriptMethods RequestMethods()
{
    return Methods;
}

} // namespace script

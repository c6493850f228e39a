#include "features/scripting/ui/window_methods.h"

#include "engine/project/model/project.h"
#include "features/batch/batch_scripts.h"
#include "features/batch/database/batch_file_info.h"
#include "features/scripting/ui/scripting_feature.h"
#include "features/vbscript/values/dates.h"

template <>
struct ScriptParameter<ScriptDialog> {
    static constexpr int Arguments = 1;
    static ScriptDialog* Read(ScriptCall& call) { return TheScriptingFeature().dialogs.Find(call.Next<int>()); }
};

/// Left, top, width and height.
template <>
struct ScriptParameter<QRect> {
    static constexpr int Arguments = 4;
    static std::optional<QRect> Read(ScriptCall& call)
    {
        constexpr int Farthest = 32767;
        const auto next = [&call] { return std::clamp(call.Next<int>(), -Farthest, +Farthest); };
        return QRect{next(), next(), next(), next()};
    }
};

namespace script {

namespace {

/// Makes a function of a member of the dialog.
template <auto Member>
struct Forward;

template <class Result, class... Parameters, Result (DialogUniversalInput::*Member)(Parameters...)>
struct Forward<Member> {
    static Result Call(ScriptDialog& dialog, Parameters... arguments) { return (dialog.*Member)(arguments...); }
};

template <class Result, Result (DialogUniversalInput::*Member)(int) const>
struct Forward<Member> {
    static Result Call(ScriptDialog& dialog, int id) { return (dialog.*Member)(id); }
};

#define DIALOG_METHOD(member) Method<Forward<&DialogUniversalInput::member>::Call>("Dialog" #member)

int DialogCreate(const QString& title, int width, int height, int options)
{
    constexpr int Modeless = 0x1;
    ScriptDialogList& dialogs = TheScriptingFeature().dialogs;
    const int number = dialogs.Create(options & Modeless);
    ScriptDialog& dialog = *dialogs.Find(number);
    dialog.InitLayout(title, {width, height}, options & Modeless);
    if (const std::shared_ptr<CProject> project = ScriptRunner::Running().GetScriptProject())
        dialog.end.projectGuid = project->settings.guid;
    dialog.end.batchRecord = std::make_shared<BatchFileInfo>(MakeBatchFileInfo(TheScriptBatchData().batch));
    return CurrentScript().dialogNumber = number;
}

bool DialogRun(ScriptDialog& dialog)
{
    return dialog.Run();
}

void DialogRemove(int number)
{
    TheScriptingFeature().dialogs.DialogRemove(number);
}

int DialogAddDateTime(ScriptDialog& dialog, OleDate time, const QRect& place, int flags)
{
    return dialog.AddDateTime(vbs::SplitDate(time.days), place, flags);
}

int DialogAddSelectionString(ScriptDialog& dialog, int id, const QString& text)
{
    dialog.AddSelectionString(id, text);
    return 0;
}

bool DialogDependency(ScriptDialog& dialog, int source, int target, int value, int action, int)
{
    dialog.AddDependency({source, target, value, static_cast<DependencyAction>(action)});
    return true;
}

bool DialogDependencyText(ScriptDialog& dialog, int source, int target, const QString& text, int action, int)
{
    dialog.AddDependency({source, target, 0, static_cast<DependencyAction>(action), text});
    return true;
}

bool DialogSetEndScript(ScriptDialog& dialog, const QString& file, const QString& data, const QString&, int)
{
    dialog.end.endScript = file;
    dialog.end.endText = data;
    return true;
}

OleDate DialogGetDate(ScriptDialog& dialog, int id)
{
    const QDateTime time = dialog.GetDate(id);
    return {time.isValid() ? vbs::JoinDate(time) : 0};
}

int DialogGetSelection(ScriptDialog& dialog, int id)
{
    return dialog.GetSelection(id) + 1;
}

bool DialogSetSelection(ScriptDialog& dialog, int id, int item)
{
    return dialog.SetSelection(id, IndexOf(item));
}

constexpr ScriptMethod Methods[] = {
    SCRIPT_METHOD(DialogCreate),
    AskingUser(SCRIPT_METHOD(DialogRun)),
    SCRIPT_METHOD(DialogRemove),
    SCRIPT_METHOD(DialogAddDateTime),
    SCRIPT_METHOD(DialogAddSelectionString),
    SCRIPT_METHOD(DialogDependency),
    SCRIPT_METHOD(DialogDependencyText),
    SCRIPT_METHOD(DialogSetEndScript),
    SCRIPT_METHOD(DialogGetDate),
    SCRIPT_METHOD(DialogGetSelection),
    SCRIPT_METHOD(DialogSetSelection),
    DIALOG_METHOD(AddText),
    DIALOG_METHOD(AddEdit),
    DIALOG_METHOD(AddSelection),
    DIALOG_METHOD(AddCheckBox),
    DIALOG_METHOD(AddRadioButton),
    DIALOG_METHOD(AddGroupBox),
    DIALOG_METHOD(GetEditText),
    DIALOG_METHOD(GetSelectionText),
    DIALOG_METHOD(GetCheckStatus),
    DIALOG_METHOD(GetRadioStatus),
    DIALOG_METHOD(SetEditText),
    DIALOG_METHOD(SetSelectionText),
    DIALOG_METHOD(SetEditTextLength),
    DIALOG_METHOD(SetSelectionTextLength),
    DIALOG_METHOD(SetCheckStatus),
};

} // namespace

ScriptMethods DialogMethods()
{
    return Methods;
}

} // namespace script

#include "features/scripting/methods/methods.h"

#include "common/files/file_content.h"
#include "common/format.h"
#include "common/log/log.h"
#include "common/time/clock.h"
#include "common/time/time_text.h"
#include "engine/project/model/project.h"
#include "engine/project/tokens/variables.h"
#include "features/scripting/script_state.h"
#include "features/scripting/variable_values.h"
#include "features/vbscript/values/conversions.h"
#include "features/vbscript/values/dates.h"

namespace script {

namespace {

void SetProjectVariableEx(CProject& project, const QString& name, const vbs::Value& value, int type)
{
    SetVariable(project, name, ToVariable(value), Flags<VariableFlag>::FromRaw(type));
}

void SetProjectVariable(CProject& project, const QString& name, const vbs::Value& value)
{
    SetProjectVariableEx(project, name, value, 0);
}

vbs::Value GetProjectVariable(CProject& project, const QString& name)
{
    return FromVariable(GetVariable(project, name).value_or(VariableValue()));
}

void RemoveAllProjectVariables(CProject& project)
{
    const std::scoped_lock lock(project.variables.lock);
    project.variables.list.clear();
}

void SetGlobalVariable(const QString& name, const vbs::Value& value)
{
    TheScriptState().SetGlobalVariable(name, QVariant::fromValue(value));
}

vbs::Value GetGlobalVariable(const QString& name)
{
    return TheScriptState().GetGlobalVariable(name).value_or(QVariant()).value<vbs::Value>();
}

QString DumpOf(const VariableValue& value)
{
    switch (value.type) {
    case VariableType::Float:
    case VariableType::Double:
    case VariableType::Date:
        return Format("%f", value.data.toDouble());
    case VariableType::Text:
        return value.data.toString().replace('\r', '\001').replace('\n', '\002');
    default:
        return VariableToString(value);
    }
}

void LogProjectVariables(CProject& project, const QString& file, const QString& customText, const QString&, int)
{
    QString dump = file.isEmpty() ? FormatDateTime(GetLocalTimeSeconds()) + '\n' : QString();
    dump += Format("ProjectVars:\r\n%s\r\nCustomText:\r\n%s\r\n", project.files.path.Get(), customText);
    {
        const std::scoped_lock lock(project.variables.lock);
        for (const ProjectVariableInfo& variable : project.variables.list)
            dump += Format("%-60s: %02d,%02d  :%s\r\n", variable.name, variable.value.type, variable.flags.Raw(),
                           DumpOf(variable.value));
    }
    if (file.isEmpty())
        TraceCategory(ScriptTraceCategory, dump);
    else
        AppendTextToFile(file, ToCodePage(dump));
}

constexpr ScriptMethod Table[] = {
    SCRIPT_METHOD(SetProjectVariable),        SCRIPT_METHOD(SetProjectVariableEx), SCRIPT_METHOD(GetProjectVariable),
    SCRIPT_METHOD(RemoveAllProjectVariables), SCRIPT_METHOD(SetGlobalVariable),    SCRIPT_METHOD(GetGlobalVariable),
    SCRIPT_METHOD(LogProjectVariables),
};

} // namespace

ScriptMethods VariableMethods()
{
    return Table;
}

} // namespace script

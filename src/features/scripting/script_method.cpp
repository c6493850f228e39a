#include "features/scripting/script_method.h"

#include "engine/project/model/project.h"
#include "features/scripting/script_runner.h"
#include "features/vbscript/values/conversions.h"
#include "features/vbscript/values/dates.h"

ScriptInfo& CurrentScript()
{
    return ScriptRunner::Running().Current();
}

template <class Type>
Type ScriptCall::Next()
{
    const vbs::Value& value = Take();
    if (value.Is(vbs::Type::Missing))
        vbs::Raise(vbs::Fault::ArgumentNotOptional);
    if (value.Is(vbs::Type::Null) && !std::is_same_v<Type, vbs::Value>)
        vbs::Raise(vbs::Fault::TypeMismatch);
    if constexpr (std::is_same_v<Type, QString>)
        return vbs::ToText(value);
    else if constexpr (std::is_same_v<Type, std::int16_t>)
        return vbs::ToInteger(value);
    else if constexpr (std::is_same_v<Type, int>)
        return vbs::ToLong(value);
    else if constexpr (std::is_same_v<Type, float>)
        return vbs::ToSingle(value);
    else if constexpr (std::is_same_v<Type, double>)
        return vbs::ToDouble(value);
    else if constexpr (std::is_same_v<Type, OleDate>)
        return {vbs::ToDate(value)};
    else
        return value;
}

template QString ScriptCall::Next();
template std::int16_t ScriptCall::Next();
template int ScriptCall::Next();
template float ScriptCall::Next();
template double ScriptCall::Next();
template OleDate ScriptCall::Next();
template vbs::Value ScriptCall::Next();

CProject* ScriptCall::Project()
{
    if (!m_project)
        m_project = ScriptRunner::Running().GetScriptProject();
    return m_project.get();
}

Channel* ScriptCall::NextChannel()
{
    const int number = Next<int>();
    return Project() ? m_project->channels.Find(number) : nullptr;
}

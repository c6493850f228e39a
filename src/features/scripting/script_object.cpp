#include "features/scripting/script_object.h"

#include "features/scripting/methods/methods.h"
#include "features/scripting/script_runner.h"
#include "features/vbscript/values/conversions.h"

using vbs::Fault;

ScriptObject::ScriptObject()
{
    constexpr int PropertiesOfEachType = 10;
    for (int number = 1; number <= PropertiesOfEachType; ++number) {
        m_properties.insert('i' + QString::number(number), 0);
        m_properties.insert('d' + QString::number(number), 0.0);
    }
    AddMethods(script::RunMethods());
    AddMethods(script::ProjectMethods());
    AddMethods(script::VariableMethods());
    AddMethods(script::OnlineMethods());
    AddMethods(script::OfflineMethods());
    AddMethods(script::HistoryMethods());
    AddMethods(script::ChannelMethods());
    AddMethods(script::AlarmMethods());
    AddMethods(script::ToolMethods());
    AddMethods(script::GroupMethods());
    AddMethods(script::DeviceMethods());
    AddMethods(script::OutputMethods());
    AddMethods(script::TimerMethods());
    AddMethods(script::NetworkMethods());
    AddMethods(script::WebMethods());
    AddMethods(script::BatchDataMethods());
    AddMethods(script::BatchUnitMethods());
    AddMethods(script::BatchDatabaseMethods());
    AddMethods(script::PrintMethods());
    AddMethods(script::StatisticMethods());
}

void ScriptObject::AddMethods(ScriptMethods methods)
{
    for (const ScriptMethod& method : methods)
        m_methods.insert(QString(method.name).toLower(), &method);
}

vbs::Object::MemberKind ScriptObject::KindOf(const QString& name) const
{
    return m_methods.contains(name)      ? MemberKind::Method
           : m_properties.contains(name) ? MemberKind::Property
                                         : MemberKind::None;
}

vbs::Value ScriptObject::Invoke(const QString& name, vbs::Access access, vbs::Arguments arguments)
{
    const bool reads = access == vbs::Access::Get;
    if (const ScriptMethod* method = m_methods.value(name)) {
        if (!reads || std::ssize(arguments) != method->argumentCount)
            Raise(Fault::WrongArgumentCount, method->name);
        const WorkForOthers::Interruption ofScript;
        const WorkForOthers asked(method->asksUser ? AskedBy::User : ScriptRunner::Asker());
        return method->call(arguments);
    }
    if (!m_properties.contains(name))
        Raise(Fault::NoSuchMember, name);
    if (arguments.size() != (reads ? 0 : 1))
        Raise(Fault::WrongArgumentCount, name.toUpper());
    vbs::Value& property = m_properties[name];
    if (!reads) {
        ScriptCall call(arguments);
        property = property.Is(vbs::Type::Long) ? vbs::Value(call.Next<int>()) : vbs::Value(call.Next<double>());
    }
    return property;
}

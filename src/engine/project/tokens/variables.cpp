#include "engine/project/tokens/variables.h"

#include "common/strings/variant_variables.h"
#include "common/time/time_value.h"
#include "engine/project/model/project.h"

#include <QDateTime>

#include <algorithm>

namespace {

auto FindVariable(auto& list, const QString& name)
{
    return std::ranges::find_if(list, [&](const ProjectVariableInfo& variable) {
        return variable.name.compare(name, Qt::CaseInsensitive) == 0;
    });
}

} // namespace

bool SetVariable(CProject& project, const QString& name, const VariableValue& value, Flags<VariableFlag> flags)
{
    if (name.isEmpty())
        return false;
    std::scoped_lock lock(project.variables.lock);
    std::vector<ProjectVariableInfo>& list = project.variables.list;
    const auto found = FindVariable(list, name);
    if (found == list.end()) {
        list.push_back({flags, name, value});
        return true;
    }
    found->flags = flags;
    found->value = value;
    return false;
}

std::optional<VariableValue> GetVariable(const CProject& project, const QString& name)
{
    std::scoped_lock lock(project.variables.lock);
    const auto found = FindVariable(project.variables.list, name);
    return found != project.variables.list.end() ? std::optional(found->value) : std::nullopt;
}

void RemoveVariable(CProject& project, const QString& name)
{
    std::scoped_lock lock(project.variables.lock);
    if (const auto found = FindVariable(project.variables.list, name); found != project.variables.list.end())
        project.variables.list.erase(found);
}

QString VariableToString(const VariableValue& value)
{
    const bool isDate = value.type == VariableType::Date;
    return VariantToString(isDate ? QVariant(TimeValueToDateTime(value.data.toDouble())) : value.data);
}

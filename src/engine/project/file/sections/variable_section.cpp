#include "engine/project/file/sections/sections.h"

#include "common/log/log.h"
#include "common/numbers/stored_number.h"
#include "engine/project/model/state/project_variables.h"
#include "engine/project/tokens/variables.h"

#include <algorithm>

namespace {

// A text takes one line.
constexpr QChar StoredCr = u'\001';
constexpr QChar StoredLf = u'\002';
constexpr int StoredTrue = -1;

void WriteValue(SectionWriter& out, const VariableValue& value)
{
    switch (value.type) {
    case VariableType::Int16:
    case VariableType::Int32:
    case VariableType::Byte:
        return out.Fields(value.data.toInt());
    case VariableType::Float:
        return out.Fields(StoredNumber(value.data.toFloat()));
    case VariableType::Double:
        return out.Fields(StoredNumber(value.data.toDouble()));
    case VariableType::Date:
        return out.Fields(Fixed{value.data.toDouble()});
    case VariableType::Text:
        return out.TextLine(value.data.toString().replace(u'\r', StoredCr).replace(u'\n', StoredLf));
    case VariableType::Boolean:
        return out.Fields(value.data.toBool() ? StoredTrue : 0);
    default:
        return out.EmptyLines(1);
    }
}

/// Not valid for a type that files do not hold.
QVariant ParseValue(VariableType type, QString line)
{
    switch (type) {
    case VariableType::Int16:
        return int{static_cast<std::int16_t>(LeadingInt(line))};
    case VariableType::Int32:
        return LeadingInt(line);
    case VariableType::Byte:
        return int{static_cast<std::uint8_t>(LeadingInt(line))};
    case VariableType::Float:
        return static_cast<float>(LeadingDouble(line));
    case VariableType::Double:
    case VariableType::Date:
        return LeadingDouble(line);
    case VariableType::Text:
        return line.replace(StoredCr, u'\r').replace(StoredLf, u'\n');
    case VariableType::Boolean:
        return LeadingInt(line) != 0;
    default:
        return {};
    }
}

bool IsStored(const ProjectVariableInfo& variable)
{
    return variable.flags.Has(VariableFlag::Stored);
}

} // namespace

void WriteVariables(SectionWriter& out, const CProject& project)
{
    std::scoped_lock lock(project.variables.lock);
    out.Section(ProjectKey::Variables, std::ranges::count_if(project.variables.list, IsStored), Reserved{4});
    for (const ProjectVariableInfo& variable : project.variables.list) {
        if (!IsStored(variable))
            continue;
        out.Fields(variable.value.type, variable.flags, Reserved{1});
        out.TextLine(variable.name);
        WriteValue(out, variable.value);
    }
}

void ReadVariables(const SectionReader& body, CProject& project)
{
    auto in = body.Find(ProjectKey::Variables);
    if (!in)
        return;
    in->Repeat(in->Number(), [&](int) {
        ProjectVariableInfo variable;
        in->Fields(variable.value.type, variable.flags);
        in->TextLine(variable.name);
        variable.value.data = ParseValue(variable.value.type, in->TextLine());
        if (variable.value.data.isValid())
            SetVariable(project, variable.name, variable.value, variable.flags);
        else
            WriteTrace(variable.name, QStringLiteral("Invalid project variable type"));
    });
}

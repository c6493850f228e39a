#pragma once

#include "engine/project/model/state/project_variables.h"

#include <optional>

// The named variables of a project. Names match in any case. Any thread.

class CProject;

/// Sets value and flags. True when the variable is new; an empty name changes nothing.
bool SetVariable(CProject& project, const QString& name, const VariableValue& value, Flags<VariableFlag> flags = {});
std::optional<VariableValue> GetVariable(const CProject& project, const QString& name);
void RemoveVariable(CProject& project, const QString& name);

QString VariableToString(const VariableValue& value);

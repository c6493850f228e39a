#pragma once

#include "engine/project/model/state/project_variables.h"
#include "features/vbscript/values/value.h"

/// Other threads read the variables of projects and web sessions, so these hold no script's values, and no objects.
VariableValue ToVariable(const vbs::Value& value, int depth = 0);
vbs::Value FromVariable(const VariableValue& value);

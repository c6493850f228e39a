#pragma once

#include "features/scripting/script_method.h"

namespace script {

/// What a method gives in place of a value that does not exist.
inline constexpr float NoValue = 1e30f;
inline constexpr int ScriptTraceCategory = 4000;
inline constexpr char ScriptTimeFormat[] = "$D.$M.$Y $H:$I:$S";

// The table of each file.
ScriptMethods RunMethods();
ScriptMethods ProjectMethods();
ScriptMethods VariableMethods();
ScriptMethods OnlineMethods();
ScriptMethods OfflineMethods();
ScriptMethods HistoryMethods();
ScriptMethods ChannelMethods();
ScriptMethods AlarmMethods();
ScriptMethods ToolMethods();
ScriptMethods GroupMethods();
ScriptMethods DeviceMethods();
ScriptMethods OutputMethods();
ScriptMethods TimerMethods();
ScriptMethods NetworkMethods();
ScriptMethods WebMethods();
ScriptMethods BatchDataMethods();
ScriptMethods BatchUnitMethods();
ScriptMethods BatchDatabaseMethods();
ScriptMethods PrintMethods();
ScriptMethods StatisticMethods();

} // namespace script

#pragma once

#include "features/scripting/script_method.h"

namespace script {

// The tables of the methods that need widgets.
ScriptMethods WindowMethods();
ScriptMethods StatusWindowMethods();
ScriptMethods DialogMethods();
ScriptMethods RequestMethods();
ScriptMethods TrendMethods();

} // namespace script

#pragma once

#include "app/core/application.h"
#include "features/scripting/script_runner.h"
#include "support/test_folder.h"

inline QString WriteScript(const QString& name, const QString& code)
{
    WriteTestFile(TestPath(name), code.toUtf8());
    return TestPath(name);
}

/// Runs the code in the running program, and gives what it passes to SetReturnString.
inline QString ScriptAnswer(const QString& code, const ScriptContext& context = {})
{
    TheApp().Scripts().StartScript({.file = WriteScript("test.zbs", code), .context = context});
    TheApp().Scripts().WaitForQueuedScripts();
    return TheApp().Scripts().TakeScriptResult({});
}

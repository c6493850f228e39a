#pragma once

#include "features/scripting/script_object.h"
#include "features/scripting/script_runner.h"
#include "features/vbscript/interpreter.h"

#include <chrono>

/// Runs each script in a fresh engine of the language that the start-up keys choose, and reports its errors.
/// GUI thread.
class ScriptLanguages final : public ScriptEngine {
public:
    ScriptLanguages();

    void RunScript(ScriptInfo& script) override;

    /// Publishes an object to all later scripts, by its name and by the bare names of its members.
    void AddScriptItemName(const QString& name, vbs::Value object);
    /// How long a script may keep the windows from working before the user is offered to end it.
    void SetPatience(std::chrono::milliseconds patience) { m_patience = patience; }
    ScriptObject& Zelk() { return static_cast<ScriptObject&>(*m_items.front().object.AsObject()); }

private:
    std::vector<vbs::NamedItem> m_items;
    std::chrono::milliseconds m_patience = std::chrono::seconds(5);
};

/// The one that is connected. Only while there is one.
ScriptLanguages& TheScriptLanguages();

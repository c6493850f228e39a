#pragma once

#include "features/vbscript/run_control.h"
#include "features/vbscript/values/value.h"

#include <memory>
#include <optional>

class JScriptBridge;

/// Runs one JScript text on Qt's engine, with the objects and errors of the VBScript interpreter.
class JScriptEngine {
public:
    JScriptEngine();
    ~JScriptEngine();

    /// Scripts may leave out the name before the members.
    void AddNamedItem(const QString& name, const vbs::Value& object);
    std::optional<vbs::Error> Run(const QString& text);
    /// Asked by loops, and at each call of the program's objects.
    vbs::RunControl& Control();
    /// Any thread.
    void Stop();

private:
    std::unique_ptr<JScriptBridge> m_bridge;
    std::vector<vbs::Value> m_items;
};

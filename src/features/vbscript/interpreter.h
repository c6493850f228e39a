#pragma once

#include "features/vbscript/run_control.h"
#include "features/vbscript/values/value.h"

#include <optional>

namespace vbs {

struct NamedItem {
    QString name;
    Value object;
    bool globalMembers = true; ///< its members can be used without its name
};

/// Runs VBScript texts. Interpreters share nothing, so each thread can have its own, with objects of its own, and a
/// method that a script calls may start another.
class Interpreter {
public:
    /// With `globalMembers` scripts may leave out the name before the members that the object's `KindOf` knows.
    void AddNamedItem(const QString& name, Value object, bool globalMembers = true);

    /// Every run starts without variables. Gives the error that ended it, if one did.
    std::optional<Error> Run(const QString& text);

    RunControl& Control() { return m_control; }
    /// Any thread. Ends this and every later run at its next loop or call, without an error.
    void Stop() { m_control.Stop(); }

private:
    std::vector<NamedItem> m_items;
    RunControl m_control;
};

} // namespace vbs

#pragma once

#include "features/scripting/script_method.h"

#include <QHash>

#include <array>

/// What scripts know as "ZELK": all methods, and the properties I1 to I10 and D1 to D10. GUI thread.
class ScriptObject final : public vbs::Object {
public:
    /// With the methods that need no window.
    ScriptObject();

    void AddMethods(ScriptMethods methods);
    QList<const ScriptMethod*> Methods() const { return m_methods.values(); }

    QString TypeName() const override { return "Object"; }
    MemberKind KindOf(const QString& name) const override;
    vbs::Value Invoke(const QString& name, vbs::Access access, vbs::Arguments arguments) override;

private:
    QHash<QString, const ScriptMethod*> m_methods;
    QHash<QString, vbs::Value> m_properties; ///< each keeps its subtype
};

#pragma once

#include "features/vbscript/run_control.h"
#include "features/vbscript/values/value.h"

#include <QHash>
#include <QtQml/QJSEngine>

/// A JScript engine, and the way of values between it and the program's objects. Scripts reach an object through a
/// proxy that knows its handle; it lives until the run ends.
class JScriptBridge : public QObject {
    Q_OBJECT

public:
    JScriptBridge();

    QJSEngine& Engine() { return m_engine; }
    vbs::RunControl& Control() { return m_control; }
    void Publish(const QString& name, const vbs::Value& object);
    void PublishMember(const QString& name, const vbs::Value& object);

    /// For the loops. False while the run is being ended.
    Q_INVOKABLE bool goesOn();
    // For the proxies. An error is thrown into the script.
    Q_INVOKABLE QJSValue create(const QString& className);
    Q_INVOKABLE bool isMethod(int handle, const QString& name) const;
    Q_INVOKABLE QJSValue invoke(int handle, const QString& name, bool writes, const QJSValue& arguments);
    Q_INVOKABLE QJSValue items(int handle);

private:
    template <class Body>
    QJSValue Throwing(Body body);
    QJSValue ToScript(const vbs::Value& value, int depth = 0);
    QJSValue ListOf(const std::vector<vbs::Value>& items, int depth);
    vbs::Value FromScript(const QJSValue& value, int depth = 0);
    std::vector<vbs::Value> FromList(const QJSValue& list, int depth);
    vbs::Value Remember(vbs::Value object, const QJSValue& twin);

    vbs::RunControl m_control;
    QJSEngine m_engine;
    QJSValue m_helpers;
    std::vector<vbs::Value> m_objects; ///< by handle
    QHash<const vbs::Object*, QJSValue> m_twins;
};

#include "features/scripting/jscript/jscript_bridge.h"

#include "features/vbscript/objects/objects.h"
#include "features/vbscript/values/conversions.h"
#include "features/vbscript/values/dates.h"

#include <array>
#include <charconv>
#include <cmath>

namespace {

constexpr int DeepestArray = 64;

/// What JScript has beyond the standard language. It gives the functions that the bridge calls.
constexpr char Prelude[] = R"((function (global, bridge) {
    var list = function (items) { return Array.prototype.slice.call(items); };
    var hidden = function (object, name, value) {
        Object.defineProperty(object, name, {value: value, writable: true, configurable: true});
    };
    var handles = new Map();
    var assigned = null; // the value of `d.Item(k) = v`, until the call takes it
    var send = function (handle, name, items) {
        var more = assigned;
        assigned = null;
        return bridge.invoke(handle, name, more !== null, more === null ? items : items.concat(more));
    };
    hidden(Function.prototype, "$at", function () {
        var callee = this, items = arguments;
        return {
            get value() { return Reflect.apply(callee, undefined, items); },
            set value(value) {
                assigned = [value];
                try {
                    Reflect.apply(callee, undefined, items);
                } finally {
                    if (assigned !== null) {
                        assigned = null;
                        throw new ReferenceError("Cannot assign to a function result");
                    }
                }
            }
        };
    });
    // Below the global object, so that a script's own variables hide these names.
    var host = Object.create(Object.getPrototypeOf(global));
    Object.setPrototypeOf(global, host);

    function VBArray(array) {
        if (!(array instanceof VBArray))
            throw new TypeError("VBArray expected");
        return array;
    }
    VBArray.prototype = {
        dimensions: function () { return this.sizes.length; },
        lbound: function () { return 0; },
        ubound: function (dimension) { return this.sizes[(dimension || 1) - 1] - 1; },
        toArray: function () { return this.items.slice(); },
        getItem: function () {
            var offset = 0;
            for (var at = this.sizes.length - 1; at >= 0; --at) {
                if (!(arguments[at] >= 0 && arguments[at] < this.sizes[at]))
                    throw new RangeError("Subscript out of range");
                offset = offset * this.sizes[at] + arguments[at];
            }
            return this.items[offset];
        }
    };
    host.VBArray = VBArray;
    host.ActiveXObject = function (name) { return bridge.create(String(name)); };
    host.Enumerator = function (collection) {
        var items = handles.has(collection) ? bridge.items(handles.get(collection))
                  : collection instanceof VBArray ? collection.toArray() : list(collection || []);
        var at = 0;
        this.atEnd = function () { return at >= items.length; };
        this.item = function () { return items[at]; };
        this.moveNext = function () { ++at; };
        this.moveFirst = function () { at = 0; };
    };
    var rounds = 0;
    host.$goesOn = function () { return (++rounds & 15) !== 0 || bridge.goesOn(); };
    host.CollectGarbage = function () {};
    host.ScriptEngine = function () { return "JScript"; };
    hidden(Date.prototype, "getVarDate", function () { return new Date(this.getTime()); });
    Object.defineProperty(Error.prototype, "description", {
        get: function () { return this.message; }, set: function (text) { this.message = text; }});

    return {
        proxy: function (handle) {
            var call = function (name) {
                return function () { return send(handle, name, list(arguments)); };
            };
            var own = call("");
            var proxy = new Proxy(own, {
                get: function (target, name) {
                    if (typeof name === "symbol")
                        return name === Symbol.toPrimitive ? function () { return own(); } : undefined;
                    if (name === "$at")
                        return own.$at;
                    if (name === "toString" || name === "valueOf")
                        return function () { return name === "toString" ? String(own()) : own(); };
                    return bridge.isMethod(handle, name) ? call(name) : bridge.invoke(handle, name, false, []);
                },
                set: function (target, name, value) { bridge.invoke(handle, name, true, [value]); return true; },
                apply: function (target, self, items) { return send(handle, "", items); }
            });
            handles.set(proxy, handle);
            return proxy;
        },
        handleOf: function (value) { return handles.has(value) ? handles.get(value) : -1; },
        remember: function (value, handle) { handles.set(value, handle); },
        array: function (items, sizes) {
            var array = Object.create(VBArray.prototype);
            array.items = items;
            array.sizes = sizes;
            return array;
        },
        isArray: function (value) { return value instanceof VBArray; },
        publish: function (name, object) { host[name] = object; },
        publishMember: function (name, object) {
            if (!(name in global))
                Object.defineProperty(host, name, {
                    get: function () { return object[name]; }, set: function (value) { object[name] = value; }});
        }
    };
}))";

/// A script's own object in the hands of the program, which can only keep it or take it as text.
class ForeignObject final : public vbs::Object {
public:
    explicit ForeignObject(QString text) : m_text(std::move(text)) {}

    QString TypeName() const override { return "JScriptTypeInfo"; }
    vbs::Value Invoke(const QString& name, vbs::Access, vbs::Arguments) override
    {
        if (!name.isEmpty())
            Raise(vbs::Fault::NoSuchMember, name);
        return m_text;
    }

private:
    QString m_text;
};

vbs::Value FromNumber(double number)
{
    const bool whole = std::abs(number) <= INT32_MAX && number == std::trunc(number);
    return whole ? vbs::Value(static_cast<int>(number)) : vbs::Value(number);
}

/// A measured 0.1 is to be "0.1" in a script's text, and equal to 0.1.
double WithoutFalseDigits(float value)
{
    std::array<char, 20> digits;
    const char* const end = std::to_chars(digits.begin(), digits.end(), value).ptr;
    double number = value;
    std::from_chars(digits.begin(), end, number);
    return number;
}

} // namespace

JScriptBridge::JScriptBridge()
{
    QJSEngine::setObjectOwnership(this, QJSEngine::CppOwnership);
    m_helpers = m_engine.evaluate(Prelude, "host").call({m_engine.globalObject(), m_engine.newQObject(this)});
}

void JScriptBridge::Publish(const QString& name, const vbs::Value& object)
{
    m_helpers.property("publish").call({name, ToScript(object)});
}

void JScriptBridge::PublishMember(const QString& name, const vbs::Value& object)
{
    m_helpers.property("publishMember").call({name, ToScript(object)});
}

template <class Body>
QJSValue JScriptBridge::Throwing(Body body)
{
    constexpr unsigned ScriptFacility = 0x800A0000;
    try {
        return body();
    } catch (const vbs::Error& error) {
        QJSValue thrown = m_engine.newErrorObject(QJSValue::GenericError, error.description);
        thrown.setProperty("number", static_cast<int>(ScriptFacility | static_cast<unsigned>(error.number)));
        m_engine.throwError(thrown);
    } catch (const std::exception& failure) {
        // No exception may pass through the engine's compiled code.
        m_engine.throwError(QString(failure.what()));
    }
    return {};
}

QJSValue JScriptBridge::create(const QString& className)
{
    return Throwing([&] { return ToScript(vbs::CreateObject(className)); });
}

bool JScriptBridge::isMethod(int handle, const QString& name) const
{
    return m_objects[handle].AsObject()->KindOf(name.toLower()) == vbs::Object::MemberKind::Method;
}

bool JScriptBridge::goesOn()
{
    const bool goesOn = m_control.GoesOn();
    if (!goesOn)
        m_engine.setInterrupted(true);
    return goesOn;
}

QJSValue JScriptBridge::invoke(int handle, const QString& name, bool writes, const QJSValue& arguments)
{
    if (!goesOn())
        return {};
    return Throwing([&] {
        std::vector<vbs::Value> values = FromList(arguments, 0);
        return ToScript(
            m_objects[handle].AsObject()->Invoke(name.toLower(), writes ? vbs::Access::Let : vbs::Access::Get, values));
    });
}

QJSValue JScriptBridge::items(int handle)
{
    return Throwing([&] { return ListOf(m_objects[handle].AsObject()->Items(), 0); });
}

vbs::Value JScriptBridge::Remember(vbs::Value object, const QJSValue& twin)
{
    m_twins.insert(object.AsObject(), twin);
    return m_objects.emplace_back(std::move(object));
}

QJSValue JScriptBridge::ListOf(const std::vector<vbs::Value>& items, int depth)
{
    if (depth > DeepestArray)
        Raise(vbs::Fault::OutOfStackSpace);
    QJSValue list = m_engine.newArray(static_cast<uint>(items.size()));
    for (quint32 index = 0; index < items.size(); ++index)
        list.setProperty(index, ToScript(items[index], depth + 1));
    return list;
}

QJSValue JScriptBridge::ToScript(const vbs::Value& value, int depth)
{
    using enum vbs::Type;
    switch (value.GetType()) {
    case Empty:
    case Missing:
        return QJSValue::UndefinedValue;
    case Null:
        return QJSValue::NullValue;
    case Boolean:
        return ToBoolean(value);
    case String:
        return value.Text();
    case Date: {
        const QDateTime time = vbs::SplitDate(value.Real(), true);
        return m_engine.toScriptValue(QDateTime(time.date(), time.time()));
    }
    case Array: {
        const vbs::Array& array = value.AsArray();
        return m_helpers.property("array").call(
            {ListOf(array.items, depth), ListOf({array.sizes.begin(), array.sizes.end()}, depth)});
    }
    case Object:
        if (value.AsObject() && !m_twins.contains(value.AsObject()))
            Remember(value, m_helpers.property("proxy").call({static_cast<int>(m_objects.size())}));
        return m_twins.value(value.AsObject(), QJSValue::NullValue);
    case Single:
        return WithoutFalseDigits(static_cast<float>(value.Real()));
    default:
        return ToDouble(value);
    }
}

std::vector<vbs::Value> JScriptBridge::FromList(const QJSValue& list, int depth)
{
    constexpr quint32 LongestList = 1 << 24;
    const quint32 length = list.property("length").toUInt();
    if (depth > DeepestArray || length > LongestList)
        Raise(length > LongestList ? vbs::Fault::OutOfMemory : vbs::Fault::OutOfStackSpace);
    std::vector<vbs::Value> items;
    for (quint32 index = 0; index < length; ++index)
        items.push_back(FromScript(list.property(index), depth + 1));
    return items;
}

vbs::Value JScriptBridge::FromScript(const QJSValue& value, int depth)
{
    if (value.isNumber())
        return FromNumber(value.toNumber());
    if (value.isBool())
        return value.toBool();
    if (value.isUndefined() || value.isNull())
        return value.isNull() ? vbs::Value::Null() : vbs::Value();
    if (!value.isObject())
        return value.toString();
    if (value.isDate())
        return vbs::Value::Date(vbs::JoinDate(value.toDateTime().toLocalTime()));
    if (const int handle = m_helpers.property("handleOf").call({value}).toInt(); handle >= 0)
        return m_objects.at(handle);
    if (value.isArray())
        return FromList(value, depth);
    if (m_helpers.property("isArray").call({value}).toBool()) {
        std::vector<int> sizes;
        for (const vbs::Value& size : FromList(value.property("sizes"), depth))
            sizes.push_back(ToLong(size));
        vbs::Value array = FromList(value.property("items"), depth);
        array.ArrayToChange().Resize(sizes);
        return array;
    }
    const vbs::Value foreign = new ForeignObject(value.toString());
    m_helpers.property("remember").call({value, static_cast<int>(m_objects.size())});
    return Remember(foreign, value);
}

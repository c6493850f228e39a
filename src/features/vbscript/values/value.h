#pragma once

#include "features/vbscript/values/errors.h"

#include <QString>

#include <cstdint>
#include <span>
#include <utility>
#include <vector>

// The values of scripts. Their counts are not atomic: a value and its copies stay on one thread.

namespace vbs {

/// Up to `Byte` the numbers are those of `VarType`.
enum class Type : std::uint8_t {
    Empty = 0,
    Null = 1,
    Integer = 2,
    Long = 3,
    Single = 4,
    Double = 5,
    Currency = 6,
    Date = 7,
    Missing = 10, ///< an argument that was left out
    Boolean = 11,
    Byte = 17,
    Reference, ///< a ByRef argument; only script procedures meet one
    String,
    Object,
    Array,
};

inline constexpr int CurrencyScale = 10000;
inline constexpr qsizetype MaxStringLength = 1 << 28;

/// What values share: counted, and deleted with the last of them.
class Shared {
public:
    Shared() = default;
    Shared(const Shared&) {}
    Shared& operator=(const Shared&) = delete;
    virtual ~Shared() = default;

    void Retain() { ++m_count; }
    void Release()
    {
        if (--m_count == 0)
            Destroy();
    }
    bool IsUnique() const { return m_count == 1; }

protected:
    /// The last value is going. It is deleted unless this makes a new one.
    virtual void OnLastRelease() {}

private:
    void Destroy();

    int m_count = 0;
    Shared* m_nextToDestroy = nullptr;
};

struct String;
struct Array;
class Object;

class Value {
public:
    Value() = default;
    Value(bool value) : m_type(Type::Boolean), m_data{.whole = value ? -1 : 0} {}
    Value(std::uint8_t value) : m_type(Type::Byte), m_data{.whole = value} {}
    Value(std::int16_t value) : m_type(Type::Integer), m_data{.whole = value} {}
    Value(int value) : m_type(Type::Long), m_data{.whole = value} {}
    Value(float value) : m_type(Type::Single), m_data{.real = value} {}
    Value(double value) : m_type(Type::Double), m_data{.real = value} {}
    Value(QString text);
    Value(const char* text) : Value(QString(text)) {}
    /// Null is `Nothing`.
    Value(Object* object);
    Value(Array* array);
    /// An array of one dimension.
    Value(std::vector<Value> items);

    static Value Null() { return {Type::Null, {}}; }
    static Value Missing() { return {Type::Missing, {}}; }
    static Value Nothing() { return {Type::Object, {.shared = nullptr}}; }
    static Value Date(double days) { return {Type::Date, {.real = days}}; }
    static Value Currency(std::int64_t tenThousandths) { return {Type::Currency, {.whole = tenThousandths}}; }
    static Value ReferenceTo(Value& variable) { return {Type::Reference, {.variable = &variable}}; }
    /// A string of these bytes, which may be an odd number.
    static Value FromBytes(QByteArray bytes);

    Value(const Value& other) : m_type(other.m_type), m_data(other.m_data)
    {
        if (IsCounted())
            m_data.shared->Retain();
    }
    Value(Value&& other) noexcept : m_type(other.m_type), m_data(other.m_data) { other.m_type = Type::Empty; }
    /// The old value goes last, since its end may run script code.
    Value& operator=(Value other) noexcept
    {
        std::swap(m_type, other.m_type);
        std::swap(m_data, other.m_data);
        m_fixedSize = false;
        return *this;
    }
    ~Value()
    {
        if (IsCounted())
            m_data.shared->Release();
    }

    Type GetType() const { return m_type; }
    bool Is(Type type) const { return m_type == type; }
    /// The very same number, string, array or object.
    bool IsIdentical(const Value& other) const { return m_type == other.m_type && Whole() == other.Whole(); }

    // Each only for its own types.
    std::int64_t Whole() const { return m_data.whole; } ///< Boolean, Byte, Integer, Long, Currency
    double Real() const { return m_data.real; }         ///< Single, Double, Date
    const QString& Text() const;
    QByteArray Bytes() const;
    String& AsString() const;
    Object* AsObject() const;
    const Array& AsArray() const;
    /// First makes a copy of an array that other values share.
    Array& ArrayToChange();

    /// The variable that a reference stands for, else this one.
    Value& Target() { return m_type == Type::Reference ? *m_data.variable : *this; }

    /// Marks a variable that was declared with its bounds. Copies do not inherit the mark.
    void FixSize() { m_fixedSize = true; }
    bool HasFixedSize() const { return m_fixedSize; }

private:
    union Data {
        std::int64_t whole;
        double real;
        Shared* shared;
        Value* variable;
    };

    Value(Type type, Data data) : m_type(type), m_data(data) {}
    Value(Type type, Shared* shared);
    bool IsCounted() const { return m_type >= Type::String && m_data.shared; }

    Type m_type = Type::Empty;
    bool m_fixedSize = false;
    Data m_data{};
};

using Arguments = std::span<Value>;

/// Whether that optional argument was given.
inline bool IsGiven(Arguments arguments, std::size_t index)
{
    return index < arguments.size() && !arguments[index].Is(Type::Missing);
}

struct String final : Shared {
    QString text;
    bool oddBytes = false; ///< only the low byte of the last character counts
};

struct Array final : Shared {
    std::vector<int> sizes;   ///< none until a dynamic array gets its bounds
    std::vector<Value> items; ///< the first index runs fastest

    /// Keeps the items that still fit.
    void Resize(std::vector<int> newSizes);
    std::size_t OffsetOf(Arguments indexes) const;
};

Value MakeArray(std::vector<int> sizes);

enum class Access {
    Get, ///< also calls a method
    Let,
    Set,
};

/// Anything with members. Names come in lower case; the empty name is the default member.
class Object : public Shared {
public:
    virtual QString TypeName() const = 0;
    /// For Let and Set the last argument is the new value.
    virtual Value Invoke(const QString& name, Access access, Arguments arguments) = 0;
    /// For an item whose members need no prefix, and for other languages, which tell methods from properties.
    enum class MemberKind {
        None,
        Property,
        Method
    };
    virtual MemberKind KindOf(const QString& /*name*/) const { return MemberKind::None; }
    /// What For Each visits.
    virtual std::vector<Value> Items() { Raise(Fault::NotACollection); }
    virtual bool TakesReferences() const { return false; }
};

/// Reads or writes `holder(arguments)`: an element of an array, or the default member of an object.
Value Index(Value& holder, Access access, Arguments arguments);

inline String& Value::AsString() const
{
    return *static_cast<String*>(m_data.shared);
}

inline const QString& Value::Text() const
{
    return AsString().text;
}

inline Object* Value::AsObject() const
{
    return static_cast<Object*>(m_data.shared);
}

inline const Array& Value::AsArray() const
{
    return *static_cast<Array*>(m_data.shared);
}

} // namespace vbs

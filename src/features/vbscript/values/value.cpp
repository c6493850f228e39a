#include "features/vbscript/values/value.h"

#include "features/vbscript/values/conversions.h"

namespace vbs {

namespace {

constexpr int DeepestDestruction = 64;
constexpr std::int64_t MaxArrayItems = 1 << 26;

thread_local int destructionDepth = 0;
thread_local Shared* waitingForDestruction = nullptr;

} // namespace

// A long chain of objects would exhaust the stack, so its far end waits until the outermost call has room.
void Shared::Destroy()
{
    if (destructionDepth == DeepestDestruction) {
        m_nextToDestroy = std::exchange(waitingForDestruction, this);
        return;
    }
    ++destructionDepth;
    m_count = 1;
    OnLastRelease();
    if (--m_count == 0)
        delete this;
    while (destructionDepth == 1 && waitingForDestruction)
        std::exchange(waitingForDestruction, waitingForDestruction->m_nextToDestroy)->Destroy();
    --destructionDepth;
}

Value::Value(Type type, Shared* shared) : m_type(type), m_data{.shared = shared}
{
    if (shared)
        shared->Retain();
}

Value::Value(QString text) : Value(Type::String, new String)
{
    if (text.size() > MaxStringLength)
        Raise(Fault::OutOfStringSpace);
    AsString().text = std::move(text);
}

Value::Value(Object* object) : Value(Type::Object, object) {}

Value::Value(Array* array) : Value(Type::Array, array) {}

Value::Value(std::vector<Value> items) : Value(new Array)
{
    Array& array = ArrayToChange();
    array.sizes = {static_cast<int>(items.size())};
    array.items = std::move(items);
}

Value Value::FromBytes(QByteArray bytes)
{
    const bool odd = bytes.size() % 2 != 0;
    if (odd)
        bytes += '\0';
    Value value = QString(reinterpret_cast<const QChar*>(bytes.constData()), bytes.size() / 2);
    value.AsString().oddBytes = odd;
    return value;
}

QByteArray Value::Bytes() const
{
    return {reinterpret_cast<const char*>(Text().constData()), Text().size() * 2 - AsString().oddBytes};
}

Array& Value::ArrayToChange()
{
    if (!m_data.shared->IsUnique()) {
        Value copy(new Array(AsArray()));
        std::swap(m_data, copy.m_data);
    }
    return *static_cast<Array*>(m_data.shared);
}

void Array::Resize(std::vector<int> newSizes)
{
    std::int64_t count = newSizes.empty() ? 0 : 1;
    for (const int size : newSizes) {
        count *= size;
        if (size < 0 || count > MaxArrayItems)
            Raise(Fault::OutOfMemory);
    }
    items.resize(count);
    sizes = std::move(newSizes);
}

std::size_t Array::OffsetOf(Arguments indexes) const
{
    if (indexes.size() != sizes.size() || sizes.empty())
        Raise(Fault::SubscriptOutOfRange);
    std::size_t offset = 0;
    for (std::size_t dimension = sizes.size(); dimension-- > 0;) {
        const Value& given = indexes[dimension].Target();
        // Its default member could run script code that changes this array.
        if (given.Is(Type::Object))
            Raise(Fault::TypeMismatch);
        const int index = ToLong(given);
        if (index < 0 || index >= sizes[dimension])
            Raise(Fault::SubscriptOutOfRange, QString("[number: %1]").arg(index));
        offset = offset * sizes[dimension] + index;
    }
    return offset;
}

Value MakeArray(std::vector<int> sizes)
{
    Value array(new Array);
    array.ArrayToChange().Resize(std::move(sizes));
    return array;
}

Value Index(Value& holder, Access access, Arguments arguments)
{
    if (holder.Is(Type::Object)) {
        const Value keptAlive = holder;
        Object& object = ToObject(keptAlive);
        if (!object.TakesReferences()) {
            for (Value& argument : arguments)
                argument = argument.Target();
        }
        return object.Invoke({}, access, arguments);
    }
    if (!holder.Is(Type::Array))
        Raise(Fault::TypeMismatch);
    if (access == Access::Get)
        return arguments.empty() ? holder : holder.AsArray().items[holder.AsArray().OffsetOf(arguments)];
    const std::size_t offset = holder.AsArray().OffsetOf(arguments.first(arguments.size() - 1));
    holder.ArrayToChange().items[offset] = std::move(arguments.back());
    return {};
}

} // namespace vbs

#include "drivers/opc_ua/client/encoding.h"

#include "common/numbers/numeric.h"
#include "common/time/time_value.h"

#include <algorithm>
#include <cmath>

namespace opcua {
namespace {

constexpr int DeepestNesting = 100;

constexpr std::int64_t TicksPerSecond = 10'000'000;
/// From 1601, where its times begin.
constexpr std::int64_t UnixEpoch = 11'644'473'600;

constexpr std::uint8_t TypeBits = 0x3F;
constexpr std::uint8_t DimensionsBit = 0x40;
constexpr std::uint8_t ArrayBit = 0x80;

enum class NodeForm : std::uint8_t {
    TwoBytes = 0,
    FourBytes = 1,
    Numeric = 2,
    String = 3,
    Guid = 4,
    ByteString = 5,
};
constexpr std::uint8_t NodeFormBits = 0x3F;
constexpr std::uint8_t NamespaceUriBit = 0x80;
constexpr std::uint8_t ServerIndexBit = 0x40;

enum DataValueBit : std::uint8_t {
    HasValue = 0x01,
    HasStatus = 0x02,
    HasSourceTime = 0x04,
    HasServerTime = 0x08,
    HasSourcePicoseconds = 0x10,
    HasServerPicoseconds = 0x20,
};

/// 0 for a type whose values differ in size.
int FixedSize(ValueType type)
{
    switch (type) {
    case ValueType::Boolean:
    case ValueType::SByte:
    case ValueType::Byte:
        return 1;
    case ValueType::Int16:
    case ValueType::UInt16:
        return 2;
    case ValueType::Int32:
    case ValueType::UInt32:
    case ValueType::Float:
    case ValueType::StatusCode:
        return 4;
    case ValueType::Int64:
    case ValueType::UInt64:
    case ValueType::Double:
    case ValueType::DateTime:
        return 8;
    case ValueType::Guid:
        return 16;
    default:
        return 0;
    }
}

std::optional<float> ToFloat(double number)
{
    if (std::isnan(number))
        return std::nullopt;
    return static_cast<float>(std::clamp(number, -LargestFloat, LargestFloat));
}

template <class T>
void PutAs(Encoder& encoder, std::uint32_t value)
{
    encoder.Put(static_cast<T>(value));
}

void PutNumericNode(Encoder& encoder, std::uint16_t namespaceIndex, std::uint32_t number)
{
    if (namespaceIndex == 0 && number <= UINT8_MAX) {
        encoder.Put(NodeForm::TwoBytes);
        PutAs<std::uint8_t>(encoder, number);
    } else if (namespaceIndex <= UINT8_MAX && number <= UINT16_MAX) {
        encoder.Put(NodeForm::FourBytes);
        PutAs<std::uint8_t>(encoder, namespaceIndex);
        PutAs<std::uint16_t>(encoder, number);
    } else {
        encoder.Put(NodeForm::Numeric);
        encoder.Put(namespaceIndex);
        encoder.Put(number);
    }
}

void PutGuid(Encoder& encoder, const QUuid& guid)
{
    encoder.Put<std::uint32_t>(guid.data1);
    encoder.Put<std::uint16_t>(guid.data2);
    encoder.Put<std::uint16_t>(guid.data3);
    encoder.PutBytes({reinterpret_cast<const char*>(guid.data4), sizeof guid.data4});
}

QUuid GetGuid(Decoder& decoder)
{
    QUuid guid;
    guid.data1 = decoder.Get<std::uint32_t>();
    guid.data2 = decoder.Get<std::uint16_t>();
    guid.data3 = decoder.Get<std::uint16_t>();
    const QByteArrayView rest = decoder.GetBytes(sizeof guid.data4);
    std::copy(rest.begin(), rest.end(), guid.data4);
    return guid;
}

} // namespace

std::optional<float> Value::Number(int element) const
{
    if (element < 0 || element >= count)
        return std::nullopt;
    const char* const bytes = elements.data() + qsizetype{element} * FixedSize(type);
    switch (type) {
    case ValueType::Boolean:
        return *bytes != 0;
    case ValueType::SByte:
        return LoadLe<std::int8_t>(bytes);
    case ValueType::Byte:
        return LoadLe<std::uint8_t>(bytes);
    case ValueType::Int16:
        return LoadLe<std::int16_t>(bytes);
    case ValueType::UInt16:
        return LoadLe<std::uint16_t>(bytes);
    case ValueType::Int32:
        return static_cast<float>(LoadLe<std::int32_t>(bytes));
    case ValueType::UInt32:
        return static_cast<float>(LoadLe<std::uint32_t>(bytes));
    case ValueType::Int64:
        return static_cast<float>(LoadLe<std::int64_t>(bytes));
    case ValueType::UInt64:
        return static_cast<float>(LoadLe<std::uint64_t>(bytes));
    case ValueType::Float:
        return ToFloat(LoadLe<float>(bytes));
    case ValueType::Double:
        return ToFloat(LoadLe<double>(bytes));
    default:
        return std::nullopt;
    }
}

QString Value::Text() const
{
    return type == ValueType::String && !isArray ? Decoder(elements).GetString() : QString();
}

QStringList Value::Texts() const
{
    QStringList texts;
    if (type != ValueType::String || !isArray)
        return texts;
    Decoder decoder(elements);
    for (int element = 0; element < count; ++element)
        texts += decoder.GetString();
    return texts;
}

std::optional<int> Value::SecondsOfDay() const
{
    if (type != ValueType::DateTime || isArray)
        return std::nullopt;
    // The times begin at a midnight.
    const std::int64_t ticks = std::max<std::int64_t>(LoadLe<std::int64_t>(elements.data()), 0);
    return static_cast<int>(ticks / TicksPerSecond % SecondsPerDay);
}

void Encoder::PutByteString(const QByteArray& bytes)
{
    constexpr std::int32_t NullLength = -1;
    Put(bytes.isNull() ? NullLength : static_cast<std::int32_t>(bytes.size()));
    PutBytes(bytes);
}

void Encoder::PutString(const QString& text)
{
    PutByteString(text.isNull() ? QByteArray() : text.toUtf8());
}

void Encoder::PutNode(const NodeId& node)
{
    if (const auto* number = std::get_if<std::uint32_t>(&node.identifier))
        return PutNumericNode(*this, node.namespaceIndex, *number);
    if (const auto* guid = std::get_if<QUuid>(&node.identifier)) {
        Put(NodeForm::Guid);
        Put(node.namespaceIndex);
        return PutGuid(*this, *guid);
    }
    const auto* name = std::get_if<QString>(&node.identifier);
    Put(name ? NodeForm::String : NodeForm::ByteString);
    Put(node.namespaceIndex);
    PutByteString(name ? name->toUtf8() : std::get<QByteArray>(node.identifier));
}

void Encoder::PutName(const QualifiedName& name)
{
    Put(name.namespaceIndex);
    PutString(name.name);
}

void Encoder::PutLocalizedText(const QString& locale, const QString& text)
{
    constexpr std::uint8_t LocaleAndText = 0x03;
    Put(LocaleAndText);
    PutString(locale);
    PutString(text);
}

void Encoder::PutTime(double unixSeconds)
{
    Put(static_cast<std::int64_t>((unixSeconds + UnixEpoch) * TicksPerSecond));
}

void Encoder::PutObject(const NodeId& type, const QByteArray& body)
{
    PutNode(type);
    PutBool(!type.IsNull());
    if (!type.IsNull())
        PutByteString(body);
}

QByteArrayView Decoder::GetBlock()
{
    const auto length = Get<std::int32_t>();
    return length > 0 ? GetBytes(length) : QByteArrayView();
}

NodeId Decoder::GetNode()
{
    const auto mask = Get<std::uint8_t>();
    NodeId node;
    switch (static_cast<NodeForm>(mask & NodeFormBits)) {
    case NodeForm::TwoBytes:
        node.identifier = std::uint32_t{Get<std::uint8_t>()};
        break;
    case NodeForm::FourBytes:
        node.namespaceIndex = Get<std::uint8_t>();
        node.identifier = std::uint32_t{Get<std::uint16_t>()};
        break;
    case NodeForm::Numeric:
        node.namespaceIndex = Get<std::uint16_t>();
        node.identifier = Get<std::uint32_t>();
        break;
    case NodeForm::String:
        node.namespaceIndex = Get<std::uint16_t>();
        node.identifier = GetString();
        break;
    case NodeForm::Guid:
        node.namespaceIndex = Get<std::uint16_t>();
        node.identifier = GetGuid(*this);
        break;
    case NodeForm::ByteString:
        node.namespaceIndex = Get<std::uint16_t>();
        node.identifier = GetByteString();
        break;
    default:
        Fail();
    }
    if (mask & NamespaceUriBit)
        GetBlock();
    if (mask & ServerIndexBit)
        Get<std::uint32_t>();
    return node;
}

QualifiedName Decoder::GetName()
{
    const auto namespaceIndex = Get<std::uint16_t>();
    return {namespaceIndex, GetString()};
}

QString Decoder::GetLocalizedText()
{
    constexpr std::uint8_t HasLocale = 0x01;
    constexpr std::uint8_t HasText = 0x02;
    const auto mask = Get<std::uint8_t>();
    if (mask & HasLocale)
        GetBlock();
    return mask & HasText ? GetString() : QString();
}

int Decoder::GetCount(int leastSize)
{
    const auto count = Get<std::int32_t>();
    if (count <= 0)
        return 0;
    if (count > Remaining() / leastSize) {
        Fail();
        return 0;
    }
    return count;
}

Value Decoder::GetValue()
{
    const auto mask = Get<std::uint8_t>();
    Value value{.type = static_cast<ValueType>(mask & TypeBits), .isArray = (mask & ArrayBit) != 0};
    if (value.type == ValueType::Null)
        return {};
    value.count = value.isArray ? GetCount(std::max(FixedSize(value.type), 1)) : 1;
    Decoder start = *this;
    SkipAll(value.type, value.count);
    const qsizetype size = Position() - start.Position();
    if (mask & DimensionsBit)
        SkipAll(ValueType::Int32, GetCount(sizeof(std::int32_t)));
    if (!IsOk())
        return {};
    value.elements = start.GetBytes(size);
    return value;
}

DataValue Decoder::GetDataValue()
{
    const auto mask = Get<std::uint8_t>();
    DataValue result;
    if (mask & HasValue)
        result.value = GetValue();
    if (mask & HasStatus)
        result.status = Get<StatusCode>();
    constexpr int TimeSize = 8;
    constexpr int PicosecondsSize = 2;
    Skip((mask & HasSourceTime ? TimeSize : 0) + (mask & HasSourcePicoseconds ? PicosecondsSize : 0) +
         (mask & HasServerTime ? TimeSize : 0) + (mask & HasServerPicoseconds ? PicosecondsSize : 0));
    return result;
}

void Decoder::SkipDiagnosticInfo()
{
    constexpr std::uint8_t NumberBits = 0x0F; // four indexes of strings
    constexpr std::uint8_t HasAdditionalInfo = 0x10;
    constexpr std::uint8_t HasInnerStatus = 0x20;
    constexpr std::uint8_t HasInnerInfo = 0x40;
    const auto mask = Get<std::uint8_t>();
    Skip(std::popcount(static_cast<unsigned>(mask & NumberBits)) * qsizetype{sizeof(std::int32_t)});
    if (mask & HasAdditionalInfo)
        GetBlock();
    if (mask & HasInnerStatus)
        Get<StatusCode>();
    if (mask & HasInnerInfo)
        SkipOne(ValueType::DiagnosticInfo);
}

void Decoder::SkipAll(ValueType type, int count)
{
    if (const int size = FixedSize(type); size > 0)
        return Skip(qsizetype{count} * size);
    if (++m_depth > DeepestNesting)
        Fail();
    for (int element = 0; element < count && IsOk(); ++element) {
        switch (type) {
        case ValueType::String:
        case ValueType::ByteString:
        case ValueType::XmlElement:
            GetBlock();
            break;
        case ValueType::NodeId:
        case ValueType::ExpandedNodeId:
            GetNode();
            break;
        case ValueType::QualifiedName:
            GetName();
            break;
        case ValueType::LocalizedText:
            GetLocalizedText();
            break;
        case ValueType::ExtensionObject:
            GetNode();
            if (GetBool())
                GetBlock();
            break;
        case ValueType::DataValue:
            GetDataValue();
            break;
        case ValueType::Variant:
            GetValue();
            break;
        case ValueType::DiagnosticInfo:
            SkipDiagnosticInfo();
            break;
        default:
            Fail();
        }
    }
    --m_depth;
}

} // namespace opcua

#pragma once

// The binary encoding of OPC UA. Any thread, one at a time.

#include "common/binary_io.h"
#include "drivers/opc_ua/client/node_id.h"

#include <QStringList>

#include <optional>

namespace opcua {

/// Of a call or a value; see status.h.
using StatusCode = std::uint32_t;

enum class ValueType : std::uint8_t {
    Null = 0,
    Boolean = 1,
    SByte = 2,
    Byte = 3,
    Int16 = 4,
    UInt16 = 5,
    Int32 = 6,
    UInt32 = 7,
    Int64 = 8,
    UInt64 = 9,
    Float = 10,
    Double = 11,
    String = 12,
    DateTime = 13,
    Guid = 14,
    ByteString = 15,
    XmlElement = 16,
    NodeId = 17,
    ExpandedNodeId = 18,
    StatusCode = 19,
    QualifiedName = 20,
    LocalizedText = 21,
    ExtensionObject = 22,
    DataValue = 23,
    Variant = 24,
    DiagnosticInfo = 25,
};

struct QualifiedName {
    std::uint16_t namespaceIndex = 0;
    QString name = {};
};

/// A value as it lies in a reply, which must outlive it: nothing is copied until an element is asked for.
struct Value {
    ValueType type = ValueType::Null;
    bool isArray = false;
    int count = 0; ///< Elements; 1 for a scalar.
    QByteArrayView elements = {};

    /// Nothing when there is no such element, or it is no number. Numbers beyond the range of a float stop at its
    /// limits.
    std::optional<float> Number(int element = 0) const;
    /// Of a scalar String; null for any other value.
    QString Text() const;
    /// Of an array of Strings; none for any other value.
    QStringList Texts() const;
    /// Of a scalar DateTime: seconds since midnight, UTC.
    std::optional<int> SecondsOfDay() const;
};

struct DataValue {
    StatusCode status = 0;
    Value value = {};
};

class Encoder : public ByteWriter {
public:
    void PutBool(bool value) { Put<std::uint8_t>(value); }
    void PutByteString(const QByteArray& bytes);
    void PutString(const QString& text);
    void PutNode(const NodeId& node);
    void PutName(const QualifiedName& name);
    void PutLocalizedText(const QString& locale, const QString& text);
    void PutTime(double unixSeconds);
    /// `type` names the encoding of the body. A null id stands for no object.
    void PutObject(const NodeId& type = {}, const QByteArray& body = {});
};

/// After the first impossible value everything reads as zero, and IsOk() is false.
class Decoder : public ByteReader {
public:
    using ByteReader::ByteReader;

    bool GetBool() { return Get<std::uint8_t>() != 0; }
    QByteArray GetByteString() { return GetBlock().toByteArray(); }
    QString GetString() { return QString::fromUtf8(GetBlock()); }
    NodeId GetNode();
    QualifiedName GetName();
    QString GetLocalizedText();
    Value GetValue();
    DataValue GetDataValue();

    /// The length of an array, whose elements have at least so many bytes each.
    int GetCount(int leastSize = 1);
    void SkipAll(ValueType type, int count);
    void SkipOne(ValueType type) { SkipAll(type, 1); }

private:
    QByteArrayView GetBlock();
    void Fail() { GetBytes(-1); }
    void SkipDiagnosticInfo();

    int m_depth = 0;
};

} // namespace opcua

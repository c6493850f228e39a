#include "drivers/opc_ua/client/services.h"

#include "common/numbers/number_text.h"

#include <QDateTime>

#include <cmath>

namespace opcua {
namespace {

constexpr std::uint32_t ServiceFault = 397;
constexpr int ResponseOffset = 3;

// Of timestamps to return.
constexpr std::uint32_t SourceTimestamps = 0;
constexpr std::uint32_t BothTimestamps = 2;

double Now()
{
    return static_cast<double>(QDateTime::currentMSecsSinceEpoch()) / 1000;
}

std::uint32_t CountOf(const auto& entries)
{
    return static_cast<std::uint32_t>(entries.size());
}

/// False unless the reply holds as many results as were asked for.
bool HasResults(const Reply& reply, Decoder& decoder, std::size_t count)
{
    return IsGood(reply.status) && decoder.GetCount() == static_cast<int>(count);
}

template <class Result>
std::vector<Result> IfComplete(const Decoder& decoder, std::vector<Result> results)
{
    return decoder.IsOk() ? std::move(results) : std::vector<Result>();
}

/// For integers the whole part must fit.
template <class T>
bool PutNumber(Encoder& encoder, double number)
{
    if constexpr (std::is_integral_v<T>) {
        const double least = static_cast<double>(std::numeric_limits<T>::min());
        // One more than the largest, which a double may be unable to hold.
        const double end = std::ldexp(1.0, std::numeric_limits<T>::digits);
        number = std::trunc(number);
        if (!(number >= least && number < end))
            return false;
    }
    encoder.Put(static_cast<T>(number));
    return true;
}

bool PutNumber(Encoder& encoder, ValueType type, float number)
{
    switch (type) {
    case ValueType::Boolean:
        encoder.PutBool(number != 0);
        return !std::isnan(number);
    case ValueType::SByte:
        return PutNumber<std::int8_t>(encoder, number);
    case ValueType::Byte:
        return PutNumber<std::uint8_t>(encoder, number);
    case ValueType::Int16:
        return PutNumber<std::int16_t>(encoder, number);
    case ValueType::UInt16:
        return PutNumber<std::uint16_t>(encoder, number);
    case ValueType::Int32:
        return PutNumber<std::int32_t>(encoder, number);
    case ValueType::UInt32:
        return PutNumber<std::uint32_t>(encoder, number);
    case ValueType::Int64:
        return PutNumber<std::int64_t>(encoder, number);
    case ValueType::UInt64:
        return PutNumber<std::uint64_t>(encoder, number);
    case ValueType::Float:
        return PutNumber<float>(encoder, number);
    case ValueType::Double:
        return PutNumber<double>(encoder, number);
    case ValueType::String:
        encoder.PutString(FloatToString(number));
        return true;
    default:
        return false;
    }
}

} // namespace

QByteArray EncodeRequest(const Request& request, std::uint32_t requestId, const NodeId& authenticationToken)
{
    Encoder encoder;
    encoder.PutNode({0, static_cast<std::uint32_t>(request.service)});
    encoder.PutNode(authenticationToken);
    encoder.PutTime(Now());
    encoder.Put(requestId);
    encoder.Put<std::uint32_t>(0); // no diagnostics
    encoder.PutString({});
    encoder.Put<std::uint32_t>(0); // no time limit of the server's own
    encoder.PutObject();
    encoder.PutBytes(request.parameters);
    return encoder.Bytes();
}

Reply DecodeReply(Service service, const QByteArray& message)
{
    Decoder decoder(message);
    const NodeId type = decoder.GetNode();
    decoder.Get<std::int64_t>();
    decoder.Get<std::uint32_t>();
    Reply reply{decoder.Get<StatusCode>()};
    decoder.SkipOne(ValueType::DiagnosticInfo);
    decoder.SkipAll(ValueType::String, decoder.GetCount(sizeof(std::int32_t)));
    decoder.SkipOne(ValueType::ExtensionObject);
    if (!decoder.IsOk())
        return {BadDecodingError};
    if (type != NodeId{0, static_cast<std::uint32_t>(service) + ResponseOffset})
        return {type == NodeId{0, ServiceFault} && IsBad(reply.status) ? reply.status : BadUnknownResponse};
    reply.message = message;
    reply.headerSize = decoder.Position();
    return reply;
}

Request MakeReadRequest(std::span<const ReadItem> items, double maxAgeMilliseconds)
{
    Encoder encoder;
    encoder.Put(maxAgeMilliseconds);
    encoder.Put(BothTimestamps);
    encoder.Put(CountOf(items));
    for (const ReadItem& item : items) {
        encoder.PutNode(item.node);
        encoder.Put(item.attribute);
        encoder.PutString({}); // the whole value
        encoder.PutName({});
    }
    return {Service::Read, encoder.Bytes()};
}

std::vector<DataValue> ReadResults(const Reply& reply, std::size_t itemCount)
{
    Decoder decoder = reply.Parameters();
    const std::size_t count = IsGood(reply.status) ? decoder.GetCount() : 0;
    if (count > itemCount)
        return {};
    std::vector<DataValue> values;
    values.reserve(count);
    while (values.size() < count && decoder.IsOk())
        values.push_back(decoder.GetDataValue());
    return IfComplete(decoder, std::move(values));
}

std::optional<QByteArray> EncodeNumber(ValueType type, float number)
{
    Encoder encoder;
    encoder.Put(type);
    return PutNumber(encoder, type, number) ? std::optional(encoder.Bytes()) : std::nullopt;
}

QByteArray EncodeText(const QString& text)
{
    Encoder encoder;
    encoder.Put(ValueType::String);
    encoder.PutString(text.isNull() ? QString("") : text);
    return encoder.Bytes();
}

Request MakeWriteRequest(const std::vector<WriteItem>& items)
{
    constexpr std::uint8_t ValueAndSourceTime = 0x05;
    const double now = Now();
    Encoder encoder;
    encoder.Put(CountOf(items));
    for (const WriteItem& item : items) {
        encoder.PutNode(item.node);
        encoder.Put(Attribute::Value);
        encoder.PutString({});
        encoder.Put(ValueAndSourceTime);
        encoder.PutBytes(item.value);
        encoder.PutTime(now);
    }
    return {Service::Write, encoder.Bytes()};
}

std::vector<StatusCode> WriteResults(const Reply& reply, std::size_t itemCount)
{
    Decoder decoder = reply.Parameters();
    if (!HasResults(reply, decoder, itemCount))
        return {};
    std::vector<StatusCode> results(itemCount);
    for (StatusCode& result : results)
        result = decoder.Get<StatusCode>();
    return IfComplete(decoder, std::move(results));
}

Request MakeTranslateRequest(std::span<const BrowsePath> paths)
{
    Encoder encoder;
    encoder.Put(CountOf(paths));
    for (const BrowsePath& path : paths) {
        encoder.PutNode(ObjectsFolder);
        encoder.Put(static_cast<std::int32_t>(path.names.size()));
        for (const QString& name : path.names) {
            encoder.PutNode(path.referenceType);
            encoder.PutBool(false); // not inverse
            encoder.PutBool(true);  // with subtypes
            encoder.PutName({path.namespaceIndex, name});
        }
    }
    return {Service::TranslateBrowsePathsToNodeIds, encoder.Bytes()};
}

std::vector<NodeId> TranslateResults(const Reply& reply, std::size_t pathCount)
{
    Decoder decoder = reply.Parameters();
    if (!HasResults(reply, decoder, pathCount))
        return {};
    std::vector<NodeId> nodes(pathCount);
    for (NodeId& node : nodes) {
        const bool found = !IsBad(decoder.Get<StatusCode>());
        for (int target = 0, count = decoder.GetCount(); target < count && decoder.IsOk(); ++target) {
            const NodeId candidate = decoder.GetNode();
            decoder.Get<std::uint32_t>();
            if (found && target == 0)
                node = candidate;
        }
    }
    return IfComplete(decoder, std::move(nodes));
}

Request MakeBrowseRequest(std::span<const NodeId> nodes, const NodeId& referenceType)
{
    constexpr std::uint32_t Forward = 0;
    constexpr std::uint32_t AllClasses = 0;
    constexpr std::uint32_t AllButDirection = 61;
    Encoder encoder;
    encoder.PutNode({}); // no view
    encoder.Put<std::int64_t>(0);
    encoder.Put<std::uint32_t>(0);
    encoder.Put<std::uint32_t>(0); // as many references as the server likes
    encoder.Put(CountOf(nodes));
    for (const NodeId& node : nodes) {
        encoder.PutNode(node);
        encoder.Put(Forward);
        encoder.PutNode(referenceType);
        encoder.PutBool(true);
        encoder.Put(AllClasses);
        encoder.Put(AllButDirection);
    }
    return {Service::Browse, encoder.Bytes()};
}

Request MakeBrowseNextRequest(const std::vector<QByteArray>& continuationPoints)
{
    Encoder encoder;
    encoder.PutBool(false); // more, instead of no more
    encoder.Put(CountOf(continuationPoints));
    for (const QByteArray& point : continuationPoints)
        encoder.PutByteString(point);
    return {Service::BrowseNext, encoder.Bytes()};
}

std::vector<BrowseResult> BrowseResults(const Reply& reply, std::size_t count)
{
    Decoder decoder = reply.Parameters();
    if (!HasResults(reply, decoder, count))
        return {};
    std::vector<BrowseResult> results(count);
    for (BrowseResult& result : results) {
        result.status = decoder.Get<StatusCode>();
        result.continuationPoint = decoder.GetByteString();
        for (int left = decoder.GetCount(); left > 0 && decoder.IsOk(); --left) {
            Reference& reference = result.references.emplace_back();
            reference.type = decoder.GetNode();
            decoder.GetBool();
            reference.node = decoder.GetNode();
            reference.browseName = decoder.GetName();
            decoder.GetLocalizedText();
            reference.nodeClass = decoder.Get<NodeClass>();
            decoder.GetNode();
        }
    }
    return IfComplete(decoder, std::move(results));
}

Request MakeHistoryRequest(const std::vector<NodeId>& nodes, double start, double end, int valuesPerNode)
{
    const NodeId RawDetails{0, 649u};
    Encoder details;
    details.PutBool(false); // the values, not their modifications
    details.PutTime(start);
    details.PutTime(end);
    details.Put<std::uint32_t>(valuesPerNode);
    details.PutBool(true); // with those at the bounds

    Encoder encoder;
    encoder.PutObject(RawDetails, details.Bytes());
    encoder.Put(SourceTimestamps);
    encoder.PutBool(false); // values, instead of an end to an earlier request
    encoder.Put(CountOf(nodes));
    for (const NodeId& node : nodes) {
        encoder.PutNode(node);
        encoder.PutString({});
        encoder.PutName({});
        encoder.PutByteString({});
    }
    return {Service::HistoryRead, encoder.Bytes()};
}

std::vector<std::optional<int>> HistoryResults(const Reply& reply, std::size_t nodeCount)
{
    Decoder decoder = reply.Parameters();
    if (!HasResults(reply, decoder, nodeCount))
        return {};
    std::vector<std::optional<int>> counts(nodeCount);
    for (std::optional<int>& count : counts) {
        const bool good = IsGood(decoder.Get<StatusCode>());
        decoder.GetByteString();
        decoder.GetNode();
        const QByteArray values = decoder.GetBool() ? decoder.GetByteString() : QByteArray();
        if (good)
            count = values.isEmpty() ? 0 : Decoder(values).GetCount();
    }
    return IfComplete(decoder, std::move(counts));
}

} // namespace opcua

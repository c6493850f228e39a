#pragma once

// The requests that the client makes, and what their replies hold. Any thread.

#include "drivers/opc_ua/client/status.h"

#include <QStringList>

#include <span>
#include <vector>

namespace opcua {

/// The number of each request's encoding. That of its response is three higher.
enum class Service : std::uint32_t {
    GetEndpoints = 428,
    OpenSecureChannel = 446,
    CloseSecureChannel = 452,
    CreateSession = 461,
    ActivateSession = 467,
    CloseSession = 473,
    Browse = 527,
    BrowseNext = 533,
    TranslateBrowsePathsToNodeIds = 554,
    Read = 631,
    HistoryRead = 664,
    Write = 673,
};

struct Request {
    Service service;
    QByteArray parameters = {};
};

/// The request as it goes out.
QByteArray EncodeRequest(const Request& request, std::uint32_t requestId, const NodeId& authenticationToken = {});

struct Reply {
    StatusCode status = BadUnknownResponse; ///< Of the call as a whole.
    QByteArray message = {};
    qsizetype headerSize = 0;

    /// Reads from this reply, which must outlive it and the values that it gives.
    Decoder Parameters() const { return Decoder(QByteArrayView(message).sliced(headerSize)); }
};

Reply DecodeReply(Service service, const QByteArray& message);

enum class Attribute : std::uint32_t {
    Value = 13,
    AccessLevel = 17
};

struct ReadItem {
    NodeId node;
    Attribute attribute = Attribute::Value;
};

Request MakeReadRequest(std::span<const ReadItem> items, double maxAgeMilliseconds);
/// One for each item, in order, or fewer when the server gives no more; empty for a reply that makes no sense.
std::vector<DataValue> ReadResults(const Reply& reply, std::size_t itemCount);

struct WriteItem {
    NodeId node;
    QByteArray value; ///< Made by `EncodeNumber` or `EncodeText`.
};

/// Truncated for an integer. Nothing for a number that the type cannot hold, and for a type that takes no number.
std::optional<QByteArray> EncodeNumber(ValueType type, float number);
QByteArray EncodeText(const QString& text);
/// Writes the values with the present time.
Request MakeWriteRequest(const std::vector<WriteItem>& items);
/// One for each item, in order; empty for a reply that does not fit.
std::vector<StatusCode> WriteResults(const Reply& reply, std::size_t itemCount);

/// A way from the Objects folder down.
struct BrowsePath {
    NodeId referenceType;
    std::uint16_t namespaceIndex = 0; ///< Of all names.
    QStringList names;
};

Request MakeTranslateRequest(std::span<const BrowsePath> paths);
/// The first node at the end of each path, null for none; empty for a reply that does not fit.
std::vector<NodeId> TranslateResults(const Reply& reply, std::size_t pathCount);

enum class NodeClass : std::uint32_t {
    Object = 1,
    Variable = 2
};

struct Reference {
    NodeId type;
    NodeId node;
    QualifiedName browseName;
    NodeClass nodeClass = NodeClass::Object;
};

struct BrowseResult {
    StatusCode status = Good;
    QByteArray continuationPoint; ///< Not empty: there is more.
    std::vector<Reference> references;
};

/// The references of that type, and of its subtypes, which lead away from each node.
Request MakeBrowseRequest(std::span<const NodeId> nodes, const NodeId& referenceType);
Request MakeBrowseNextRequest(const std::vector<QByteArray>& continuationPoints);
/// One for each node or continuation point, in order; empty for a reply that does not fit.
std::vector<BrowseResult> BrowseResults(const Reply& reply, std::size_t count);

/// At most `valuesPerNode` recorded values of each node, from a span of unix time.
Request MakeHistoryRequest(const std::vector<NodeId>& nodes, double start, double end, int valuesPerNode);
/// The number of values of each node; nothing for one that failed.
std::vector<std::optional<int>> HistoryResults(const Reply& reply, std::size_t nodeCount);

} // namespace opcua

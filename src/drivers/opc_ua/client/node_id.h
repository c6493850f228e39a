#pragma once

#include <QByteArray>
#include <QString>
#include <QUuid>

#include <cstdint>
#include <variant>

namespace opcua {

/// The name of a node within one server. The default is the null id.
struct NodeId {
    using Identifier = std::variant<std::uint32_t, QString, QUuid, QByteArray>;

    std::uint16_t namespaceIndex = 0;
    Identifier identifier = std::uint32_t{0};

    bool IsNull() const { return *this == NodeId(); }
    /// "i=85", "ns=2;s=Line1.Temp", "ns=1;g=..." or "ns=1;b=..."; empty for the null id.
    QString ToString() const;
    /// The null id for a text in none of these forms.
    static NodeId Parse(QStringView text);

    bool operator==(const NodeId&) const = default;
};

// Nodes that every server has.
inline const NodeId ObjectsFolder{0, 85u};
inline const NodeId NamespaceArray{0, 2255u};
inline const NodeId ServerState{0, 2259u};

inline const NodeId References{0, 31u};
inline const NodeId HierarchicalReferences{0, 33u};
inline const NodeId Organizes{0, 35u};
inline const NodeId HasEventSource{0, 36u};
inline const NodeId HasNotifier{0, 48u};

} // namespace opcua

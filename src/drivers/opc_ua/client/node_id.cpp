#include "drivers/opc_ua/client/node_id.h"

#include <optional>

namespace opcua {
namespace {

struct IdentifierText {
    char kind;
    QString text;
};

IdentifierText TextOf(const NodeId::Identifier& identifier)
{
    struct {
        IdentifierText operator()(std::uint32_t number) const { return {'i', QString::number(number)}; }
        IdentifierText operator()(const QString& name) const { return {'s', name}; }
        IdentifierText operator()(const QUuid& guid) const { return {'g', guid.toString(QUuid::WithoutBraces)}; }
        IdentifierText operator()(const QByteArray& bytes) const
        {
            return {'b', QString::fromLatin1(bytes.toBase64())};
        }
    } toText;
    return std::visit(toText, identifier);
}

std::optional<NodeId::Identifier> ParseIdentifier(QStringView text)
{
    if (text.size() < 2 || text[1] != u'=')
        return std::nullopt;
    const QStringView value = text.sliced(2);
    bool valid = true;
    switch (text[0].unicode()) {
    case 'i': {
        const std::uint32_t number = value.toUInt(&valid);
        return valid ? std::optional<NodeId::Identifier>(number) : std::nullopt;
    }
    case 's':
        return value.toString();
    case 'g': {
        const QUuid guid = QUuid::fromString(value);
        return guid.isNull() ? std::nullopt : std::optional<NodeId::Identifier>(guid);
    }
    case 'b': {
        const auto bytes = QByteArray::fromBase64Encoding(value.toLatin1(), QByteArray::AbortOnBase64DecodingErrors);
        return bytes ? std::optional<NodeId::Identifier>(bytes.decoded) : std::nullopt;
    }
    default:
        return std::nullopt;
    }
}

} // namespace

QString NodeId::ToString() const
{
    if (IsNull())
        return {};
    const IdentifierText part = TextOf(identifier);
    const QString own = QChar(part.kind) + QStringLiteral("=") + part.text;
    return namespaceIndex == 0 ? own : QStringLiteral("ns=%1;").arg(namespaceIndex) + own;
}

NodeId NodeId::Parse(QStringView text)
{
    NodeId node;
    constexpr QStringView NamespaceMark = u"ns=";
    if (text.startsWith(NamespaceMark)) {
        const qsizetype end = text.indexOf(u';');
        bool valid = false;
        if (end > 0)
            node.namespaceIndex = text.first(end).sliced(NamespaceMark.size()).toUShort(&valid);
        if (!valid)
            return {};
        text = text.sliced(end + 1);
    }
    const std::optional<Identifier> identifier = ParseIdentifier(text);
    if (!identifier)
        return {};
    node.identifier = *identifier;
    return node;
}

} // namespace opcua

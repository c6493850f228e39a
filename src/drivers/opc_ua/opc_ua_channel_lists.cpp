#include "drivers/opc_ua/opc_ua_channel_lists.h"

#include "common/strings/stored_text.h"
#include "common/strings/string_lists.h"

#include <QSet>

#include <algorithm>

namespace {

enum FileField {
    Name,
    Tag,
    Type,
    Namespace
};

} // namespace

QByteArray FormatChannelLine(const OPCUAChannelInfo& channel)
{
    return FormatStored("%s;%s;%d;%d", channel.name, channel.tag, channel.outputKind, channel.namespaceIndex);
}

OPCUAChannels ParseChannelLines(QByteArrayView text)
{
    OPCUAChannels channels;
    int tagsAlone = 0;
    for (TextCursor cursor(text); !cursor.AtEnd();) {
        const QStringList fields = SplitString(cursor.TakeText(), ';', true);
        OPCUAChannelInfo& channel = channels.emplace_back();
        if (fields.size() <= 1) {
            channel.name = QString::number(++tagsAlone);
            channel.tag = fields.value(0);
            continue;
        }
        channel.name = fields[Name];
        channel.tag = fields[Tag];
        channel.outputKind = LeadingInt(fields.value(Type));
        channel.namespaceIndex = LeadingInt(fields.value(Namespace));
    }
    return channels;
}

OPCUAChannels NameNewChannels(const OPCUAChannels& present, const OPCUAChannels& added)
{
    QSet<QString> tags;
    qint64 highest = 0;
    for (const OPCUAChannelInfo& channel : present) {
        tags.insert(channel.tag);
        if (std::ranges::all_of(channel.name, [](QChar letter) { return letter >= u'0' && letter <= u'9'; }))
            highest = std::max(highest, channel.name.toLongLong());
    }
    OPCUAChannels named;
    for (const OPCUAChannelInfo& channel : added) {
        if (tags.contains(channel.tag))
            continue;
        tags.insert(channel.tag);
        named.push_back(channel);
        named.back().name = QString::number(++highest);
    }
    return named;
}

#include "drivers/mqtt/mqtt_channel_lists.h"

#include "common/files/text_cursor.h"
#include "common/format.h"
#include "common/numbers/number_scanner.h"
#include "common/numbers/number_text.h"
#include "common/numbers/stored_number.h"
#include "common/strings/stored_text.h"
#include "common/strings/string_lists.h"
#include "drivers/kit/channel_names.h"

namespace {

enum FileField {
    Name,
    Topic,
    Item,
    X1,
    Y1,
    X2,
    Y2,
    Unit,
    Timeout
};

} // namespace

QByteArray FormatChannelListFile(const MQTTChannels& channels)
{
    QByteArray text;
    for (const MQTTChannelInfo& channel : channels)
        text +=
            FormatStored("%s;%s;%s;%s;%s;%s;%s;%s;%d\r\n", channel.name, channel.topic, channel.item,
                         StoredNumber(channel.x1, "%g"), StoredNumber(channel.y1, "%g"), StoredNumber(channel.x2, "%g"),
                         StoredNumber(channel.y2, "%g"), channel.unit, channel.timeout);
    return text;
}

MQTTChannels ParseChannelListFile(QByteArrayView text)
{
    MQTTChannels channels;
    MQTTChannelInfo channel;
    for (TextCursor cursor(text); !cursor.AtEnd();) {
        const QStringList fields = SplitString(cursor.TakeText(), ';', true);
        if (fields.size() <= Unit)
            break;
        channel.name = fields[Name];
        channel.topic = fields[Topic];
        channel.item = fields[Item];
        channel.x1 = ParseFloatValue(fields[X1]);
        channel.y1 = ParseFloatValue(fields[Y1]);
        channel.x2 = ParseFloatValue(fields[X2]);
        channel.y2 = ParseFloatValue(fields[Y2]);
        channel.unit = fields[Unit];
        if (fields.size() > Timeout)
            channel.timeout = LeadingInt(fields[Timeout]);
        channels.push_back(channel);
    }
    MakeNamesUnique(channels);
    return channels;
}

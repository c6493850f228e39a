#include "features/external_control/ecs_info.h"

#include "platform/code_page.h"

#include <QtEndian>

bool ECSInfo::TestAndMarkFilled(RegisterArea area)
{
    const bool was = filled[area.first];
    filled[area.first] = true;
    return was;
}

QString ECSInfo::TextOf(RegisterArea area) const
{
    QByteArray bytes(2 * area.count, '\0');
    qToBigEndian<std::uint16_t>(&registers[area.first], area.count, bytes.data());
    bytes.truncate(qstrlen(bytes.constData()));
    while (bytes.endsWith(' '))
        bytes.chop(1);
    return FromCodePage(bytes);
}

void ECSInfo::SetText(RegisterArea area, const QString& text)
{
    const QByteArray bytes = ToCodePage(text).left(2 * area.count - 1).leftJustified(2 * area.count, '\0');
    qFromBigEndian<std::uint16_t>(bytes.constData(), area.count, &registers[area.first]);
}

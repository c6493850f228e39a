#include "common/strings/identifiers.h"

#include "common/format.h"
#include "common/numbers/number_scanner.h"

QString FormatGuid(const QUuid& guid)
{
    QString text = Format("%x-%x-%x", guid.data1, guid.data2, guid.data3);
    for (const uchar byte : guid.data4)
        text += Format("-%x", byte);
    return text;
}

QUuid ParseGuid(QStringView text)
{
    const QByteArray bytes = text.toLatin1();
    NumberScanner scanner(bytes);
    const auto readNext = [&scanner](auto& part) { return scanner.Skip('-') && scanner.ReadHex(part); };

    QUuid guid;
    bool more = scanner.ReadHex(guid.data1) && readNext(guid.data2) && readNext(guid.data3);
    for (uchar& byte : guid.data4)
        more = more && readNext(byte);
    return guid;
}

QString FormatIpAddress(std::uint32_t address)
{
    return Format("%d.%d.%d.%d", address >> 24, address >> 16 & 0xFF, address >> 8 & 0xFF, address & 0xFF);
}

std::uint32_t ParseIpAddress(QStringView text)
{
    std::uint8_t parts[4] = {};
    NumberScanner(text.toLatin1()).ReadList('.', parts[0], parts[1], parts[2], parts[3]);
    std::uint32_t address = 0;
    for (const std::uint8_t part : parts)
        address = address << 8 | part;
    return address;
}

#include "drivers/ct/ct_settings.h"

void CTDeviceSettings::Read(LocalLinesReader& reader)
{
    reader.SkipLine();
    const QByteArray line = reader.TakeLine();
    std::apply([&line](auto&... read) { NumberScanner(line).ReadList(';', read...); }, channelRead);
}

void CTDeviceSettings::Write(LocalLinesWriter& writer) const
{
    writer.Line("%d,0,0,0,0,0", static_cast<int>(channelRead.size()));
    QByteArray flags;
    for (const bool read : channelRead)
        flags += read ? "1;" : "0;";
    writer.Raw(flags + "\r\n");
}

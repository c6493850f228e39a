#include "common/files/graphic_print_options.h"

#include "common/files/text_cursor.h"
#include "common/format.h"
#include "common/numbers/number_scanner.h"
#include "common/strings/stored_text.h"

QByteArray GraphicPrintOptions::Write() const
{
    QByteArray text = FormatBytes("%d,%d,%d,%g,%d,%d,%d,%d,0,0,0\n", channelSelection, pageMode, pageCount, timeRange,
                                  timeUnit, autoscaleXAxis, useWindowLayout, usePrintLayout);
    if (channelSelection == ChannelSelection::Listed) {
        text += FormatBytes("%d,0,0,0\n", channels.size());
        for (const unsigned channel : channels)
            text += FormatBytes("%d\n", channel);
    }
    return text + FormatStored("%s\n%s\n%s\n\n", windowLayout, printLayoutFile, printer);
}

void GraphicPrintOptions::ReadFromText(TextCursor& cursor)
{
    ScanNumbers(cursor.TakeLine(), channelSelection, pageMode, pageCount, timeRange, timeUnit, autoscaleXAxis,
                useWindowLayout, usePrintLayout);
    if (channelSelection == ChannelSelection::Listed && !cursor.AtEnd()) {
        channels.clear();
        for (int count = LeadingInt(cursor.TakeLine()); count > 0 && !cursor.AtEnd(); --count)
            channels.push_back(static_cast<unsigned>(LeadingInt(cursor.TakeLine())));
    }
    for (QString* field : {&windowLayout, &printLayoutFile, &printer}) {
        if (!cursor.AtEnd())
            *field = cursor.TakeText();
    }
    cursor.SkipLine();
}

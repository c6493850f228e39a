#include "drivers/mx_mw/mx/mx_settings.h"

#include "drivers/kit/local_lines.h"

void MXDeviceConfig::Read(LocalLinesReader& reader)
{
    LineCounts counts;
    int backup = card.backup;
    reader.TakeNumbers(counts.modules, counts.rates, counts.digitalOutputs, backup, card.writeMode, card.timeout,
                       counts.analogOutputs);
    card.backup = backup != 0;
    card.writeMode = card.writeMode != 0;
    card.timeout = std::clamp(card.timeout, LeastCardTimeout, MostCardTimeout);
    MXEquipment::Read(reader, counts, LeastSecondRate);
}

void MXDeviceConfig::Write(LocalLinesWriter& writer) const
{
    const LineCounts counts;
    writer.Raw(FormatBytes("%d,%d,%d,%d,%d,%d,%d,0,0,0\n", counts.modules, counts.rates, std::ssize(digitalOutputs),
                           card.backup, card.writeMode, card.timeout, std::ssize(analogOutputs)));
    MXEquipment::Write(writer);
}

#include "drivers/mx_mw/mw/mw_settings.h"

#include "common/format.h"
#include "common/strings/hex_text.h"
#include "drivers/kit/local_lines.h"

#include <algorithm>

QStringList MWDeviceConfig::ChannelNames() const
{
    QStringList names;
    for (const int channel : InputChannels())
        names += Format("%02d", channel);
    for (int channel = 1; channel <= mathChannels; ++channel)
        names += Format("A%03d", channel);
    return names;
}

void MWDeviceConfig::TakeWhileMeasured(const MWDeviceConfig& other)
{
    keepsRunning = other.keepsRunning;
    noKeyLock = other.noKeyLock;
}

void MWDeviceConfig::Write(LocalLinesWriter& writer) const
{
    for (const QString& secret : {user, password})
        writer.Raw(ScrambleToHex(secret) + '\n');
    writer.Raw("\n\n");
    const LineCounts counts;
    writer.Raw(FormatBytes("%d,%d,%d,%d,%d,%d,%d,%d,%d,0,0,0,0,0,0\n", counts.modules, counts.rates,
                           digitalOutputs.size(), cardBackup, mathChannels, analogOutputs.size(), keepsRunning.load(),
                           noKeyLock.load(), fileLength));
    MXEquipment::Write(writer);
}

void MWDeviceConfig::Read(LocalLinesReader& reader)
{
    for (QString* secret : {&user, &password})
        *secret = UnscrambleFromHex(reader.TakeLine());
    reader.SkipLines(2);
    LineCounts counts;
    int stop = 0;
    int lock = 0;
    int backup = 1;
    reader.TakeNumbers(counts.modules, counts.rates, counts.digitalOutputs, backup, mathChannels, counts.analogOutputs,
                       stop, lock, fileLength);
    cardBackup = backup != 0;
    keepsRunning = stop != 0;
    noKeyLock = lock != 0;
    mathChannels = std::clamp(mathChannels, 0, MostMathChannels);
    fileLength = std::clamp<int>(fileLength, 0, std::ssize(FileLengths) - 1);
    MXEquipment::Read(reader, counts, LeastSecondRate);
}

#include "drivers/w750/w750_settings.h"

#include "common/strings/hex_text.h"
#include "common/strings/stored_text.h"
#include "drivers/kit/local_lines.h"

namespace {

constexpr QByteArrayView QornLine = "\x01QORN";
constexpr int CountsOfLongForm = 13;
constexpr int LinesPerScaling = 2;
constexpr int SpareLinesBehindLogins = 2;
constexpr int SpareLinesAtEnd = 12;

/// The lines of this section end with a line feed alone.
void WriteLine(LocalLinesWriter& writer, QByteArray line)
{
    writer.Raw(line.replace('\r', ' ').replace('\n', ' ') + '\n');
}

template <class... Arguments>
void WriteNumbers(LocalLinesWriter& writer, const char* pattern, const Arguments&... arguments)
{
    WriteLine(writer, FormatBytes(pattern, arguments...));
}

QString ReadScrambled(LocalLinesReader& reader)
{
    return UnscrambleFromHex(reader.TakeLine());
}

} // namespace

W750LiveScalings::W750LiveScalings(const std::vector<DeviceChannelInfo>& channels)
{
    for (const DeviceChannelInfo& channel : channels)
        m_scalings.push_back({channel.rawLow, channel.rawHigh, channel.scaledLow, channel.scaledHigh});
}

void W750LiveScalings::Set(int channel, const W750Scaling& scaling)
{
    const std::scoped_lock lock(m_mutex);
    if (channel >= 0 && channel < std::ssize(m_scalings))
        m_scalings[channel] = scaling;
}

void W750LiveScalings::CopyTo(std::vector<W750Scaling>& target) const
{
    const std::scoped_lock lock(m_mutex);
    target = m_scalings;
}

std::unique_ptr<W750DeviceInfo> W750DeviceInfo::CloneWithState() const
{
    auto clone = std::make_unique<W750DeviceInfo>(*this);
    static_cast<W750ControllerState&>(*clone) = *this;
    return clone;
}

void W750DeviceInfo::Write(LocalLinesWriter& writer) const
{
    WriteNumbers(writer, "%d,%d,%d,%d,%d,%d,%d,%d,%d,0,0,0,0", modules.size(), controllerCode, markerCount,
                 userScalings.size(), outputMarkerKinds.size(), int{markersOnly}, ftpPort, int{useSetupFunctions},
                 int{mathChannels});
    for (const W750ModuleInfo& module : modules)
        WriteNumbers(writer, "%d,%d,%d,%d,0,0,0", module.identifier, module.variant, module.option[0],
                     module.option[1]);
    for (const DeviceScalingInfo& scaling : userScalings) {
        WriteNumbers(writer, "%g,%g,%g,%g,%d,0,0", scaling.x1, scaling.y1, scaling.x2, scaling.y2, scaling.decimals);
        WriteLine(writer, ToStoredText(scaling.unit));
    }
    for (const W750OutputMarkerKind kind : outputMarkerKinds)
        WriteNumbers(writer, "%d,0,0", static_cast<int>(kind));

    WriteLine(writer, QornLine.toByteArray());
    WriteLine(writer, ToStoredText(commandFile));
    WriteNumbers(writer, "%d,%f,%d,%d,1,0,0,0,0,0,0", int{autoBackup}, backupSampleRate, backupFileSize,
                 lowDiskSpaceAction);
    for (const QString& text : {loginUser, loginPassword, qornPassword})
        WriteLine(writer, ScrambleToHex(text));
    writer.Raw(QByteArray(SpareLinesBehindLogins, '\n'));
    WriteNumbers(writer, "%d,%d,0,0,0,0,0,0,0,0,0,0,0,0", int{ftpUploadEnabled}, ftpUploadPort);
    WriteLine(writer, ToStoredText(ftpUploadServer));
    WriteLine(writer, ToStoredText(ftpUploadDirectory));
    WriteLine(writer, ScrambleToHex(ftpUploadUser));
    WriteLine(writer, ScrambleToHex(ftpUploadPassword));
    writer.Raw(QByteArray(SpareLinesAtEnd, '\n'));
}

void W750DeviceInfo::Read(LocalLinesReader& reader)
{
    int moduleCount = 0;
    int scalingCount = 0;
    int markerKindCount = 0;
    const QByteArray counts = reader.ScanToken();
    if (counts.count(',') + 1 >= CountsOfLongForm)
        reader.TakeNumbers(moduleCount, controllerCode, markerCount, scalingCount, markerKindCount, markersOnly,
                           ftpPort, useSetupFunctions, mathChannels);
    else
        reader.TakeNumbers(moduleCount, controllerCode, markerCount, scalingCount, markerKindCount, useSetupFunctions,
                           mathChannels);
    markerCount = std::clamp(markerCount, 0, MaxMarkers);

    for (int left = reader.LimitCount(moduleCount, 1); left > 0; --left) {
        W750ModuleInfo& module = modules.emplace_back();
        reader.TakeNumbers(module.identifier, module.variant, module.option[0], module.option[1]);
    }
    for (int left = reader.LimitCount(scalingCount, LinesPerScaling); left > 0; --left) {
        DeviceScalingInfo& scaling = userScalings.emplace_back();
        reader.TakeNumbers(scaling.x1, scaling.y1, scaling.x2, scaling.y2, scaling.decimals);
        scaling.decimals = std::clamp(scaling.decimals, 0, DeviceScalingInfo::MaxDecimals);
        scaling.unit = reader.TakeText();
    }
    markerKindCount = reader.LimitCount(markerKindCount, 1);
    outputMarkerKinds.resize(std::max(markerKindCount, DefaultOutputMarkers));
    for (int marker = 0; marker < markerKindCount; ++marker)
        reader.TakeNumbers(outputMarkerKinds[marker]);
    std::ranges::replace_if(
        outputMarkerKinds, [](auto kind) { return kind > W750OutputMarkerKind::Analog; }, W750OutputMarkerKind::None);
    if (reader.StartsWith(QornLine))
        ReadQornLines(reader);
}

void W750DeviceInfo::ReadQornLines(LocalLinesReader& reader)
{
    reader.SkipLine();
    commandFile = reader.TakeText();
    bool hasUploadLines = false;
    reader.TakeNumbers(autoBackup, backupSampleRate, backupFileSize, lowDiskSpaceAction, hasUploadLines);
    loginUser = ReadScrambled(reader);
    loginPassword = ReadScrambled(reader);
    qornPassword = ReadScrambled(reader);
    for (int line = 0; line < SpareLinesBehindLogins; ++line)
        reader.SkipLine();
    if (!hasUploadLines)
        return;
    reader.TakeNumbers(ftpUploadEnabled, ftpUploadPort);
    ftpUploadServer = reader.TakeText();
    ftpUploadDirectory = reader.TakeText();
    ftpUploadUser = ReadScrambled(reader);
    ftpUploadPassword = ReadScrambled(reader);
}

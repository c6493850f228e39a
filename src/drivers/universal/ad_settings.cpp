#include "drivers/universal/ad_settings.h"

#include "common/files/crc_trailer.h"
#include "common/files/file_content.h"
#include "common/numbers/number_text.h"
#include "common/strings/hex_text.h"
#include "common/strings/stored_text.h"
#include "drivers/kit/device_channels.h"
#include "engine/devices/config/local_config.h"
#include "engine/settings/startup/startup_settings.h"

#include <algorithm>

namespace {

constexpr char PrepareKey[] = "#~PREPARECMD:";
constexpr char CleanupKey[] = "#~CLEANUPCMD:";
constexpr char TagsKey[] = "\001TAGS:";
constexpr char OptionsKey[] = "\001ADSETTINGS:";
constexpr char LibraryKey[] = "\001DLLSETTINGS:";
constexpr char TestKey[] = "\001TESTCMD:";

// The fields behind the position.
constexpr int EvaluateFieldCount = 4;
constexpr int SeriesFieldCount = 10;
/// Up to the mark that says that a line with the name prefix follows.
constexpr int SeriesFieldsWithMark = 7;
constexpr int SpareLines = 2;

/// The lines of this format that end with a line feed alone.
template <class... Arguments>
void WriteShortLine(LocalLinesWriter& writer, const char* pattern, const Arguments&... arguments)
{
    writer.Raw(FormatBytes(pattern, arguments...).replace('\r', ' ').replace('\n', ' ').append('\n'));
}

void WriteTextWithSpareLines(LocalLinesWriter& writer, const QString& text)
{
    WriteShortLine(writer, "%s", text);
    writer.Raw(QByteArray(SpareLines, '\n'));
}

void WriteCommandLine(LocalLinesWriter& writer, const ADCmdInfo& line)
{
    const auto flags = line.flags.Raw();
    switch (line.type) {
    case ADLineType::NoOperation:
        return writer.Line("%d", line.type);
    case ADLineType::Send:
        writer.Line("%d,%d,%d,%d", line.type, line.endMode, line.endCharacter, flags);
        return writer.TextLine(line.text);
    case ADLineType::Receive:
        return writer.Line("%d,%d,%d,%d,%d", line.type, line.endMode, line.endCharacter, line.fixedLength, flags);
    case ADLineType::Evaluate:
        return writer.Line("%d,%s,%d,%s,%s,%d", line.type, line.position, line.length, line.channelName, line.unit,
                           flags);
    case ADLineType::Wait:
        return writer.Line("%d,%lf,%d", line.type, line.waitSeconds, flags);
    case ADLineType::ReadField:
        writer.Line("%d,%s,%d,%d,%d,%d,%d,%d,1,%d,0,0", line.type, line.position, line.length, line.firstNumber,
                    line.lastNumber, line.endMode, line.endCharacter, flags,
                    line.endMode == ADEndMode::FixedLength ? line.fixedLength : 0);
        return WriteTextWithSpareLines(writer, line.namePrefix);
    }
}

void WriteCommandLines(LocalLinesWriter& writer, const std::vector<ADCmdInfo>& lines)
{
    std::span used(lines);
    while (!used.empty() && used.back().type == ADLineType::NoOperation)
        used = used.first(used.size() - 1);
    writer.Line("%d", used.size());
    for (const ADCmdInfo& line : used)
        WriteCommandLine(writer, line);
}

void WriteSingleCommand(LocalLinesWriter& writer, const char* key, const ADCmdInfo& end, const QString& text,
                        const char* spareFields = "")
{
    WriteShortLine(writer, key);
    WriteShortLine(writer, "%d,%d%s", end.endMode, end.endCharacter, spareFields);
    WriteShortLine(writer, "%s", text);
}

void WriteTags(LocalLinesWriter& writer, const std::vector<ADTagInfo>& tags)
{
    WriteShortLine(writer, TagsKey);
    WriteShortLine(writer, "%d,0,0,0", tags.size());
    for (const ADTagInfo& tag : tags) {
        for (const QString& text : {tag.name, tag.unit, tag.startPattern, tag.endPattern})
            writer.Line("%s", TextToHex(text));
        writer.EmptyLines(1);
    }
}

bool TakeKey(LocalLinesReader& reader, QByteArrayView key)
{
    if (reader.ScanToken(0, static_cast<int>(key.size())).compare(key, Qt::CaseInsensitive) != 0)
        return false;
    reader.SkipLine();
    return true;
}

/// Takes the position off the front of a line's fields. Commas have no escape, so those that are too many for the line
/// are the position's own, as in "(2),".
QString TakePosition(QStringList& fields, int fieldsBehind)
{
    const qsizetype surplus = fields.size() - 1 - fieldsBehind;
    const qsizetype count = surplus > 0 && IsIntegerText(fields[1 + surplus]) ? 1 + surplus : 1;
    const QString position = fields.first(count).join(',');
    fields.remove(0, count);
    return position;
}

void ReadEvaluation(QStringList fields, ADCmdInfo& line)
{
    if (fields.size() < EvaluateFieldCount)
        return;
    line.position = TakePosition(fields, EvaluateFieldCount);
    line.length = LeadingInt(fields[0]);
    line.channelName = fields[1];
    line.unit = fields[2];
    line.flags = Flags<ADLineFlag>::FromRaw(LeadingInt(fields.value(3)));
}

void ReadSeries(LocalLinesReader& reader, QStringList fields, ADCmdInfo& line)
{
    line.position = TakePosition(fields, SeriesFieldCount);
    std::uint32_t flags = 0;
    int mark = 0;
    int fixedLength = 0;
    const int count = ScanNumbers(fields.join(',').toLatin1(), line.length, line.firstNumber, line.lastNumber,
                                  line.endMode, line.endCharacter, flags, mark, fixedLength);
    line.flags = Flags<ADLineFlag>::FromRaw(flags);
    if (fixedLength > 0)
        line.fixedLength = fixedLength;
    if (count >= SeriesFieldsWithMark && mark >= 1) {
        line.namePrefix = reader.TakeText();
        reader.SkipLines(SpareLines);
    }
}

/// What the type does not store stays as it is in `line`.
void ReadCommandLine(LocalLinesReader& reader, ADCmdInfo& line)
{
    const QByteArray entry = reader.TakeLine();
    const QByteArray fields = entry.mid(entry.indexOf(',') + 1);
    const auto type = static_cast<ADLineType>(LeadingInt(entry));
    line.type = IsKnownLineType(type) ? type : ADLineType::NoOperation;
    line.text.clear();
    line.flags = {};
    std::uint32_t flags = 0;
    switch (line.type) {
    case ADLineType::NoOperation:
        break;
    case ADLineType::Send:
        ScanNumbers(fields, line.endMode, line.endCharacter, flags);
        line.text = reader.TakeText();
        break;
    case ADLineType::Receive:
        line.fixedLength = ADCmdInfo().fixedLength;
        ScanNumbers(fields, line.endMode, line.endCharacter, line.fixedLength, flags);
        break;
    case ADLineType::Wait:
        ScanNumbers(fields, line.waitSeconds, flags);
        break;
    case ADLineType::Evaluate:
        return ReadEvaluation(FromStoredText(fields).split(','), line);
    case ADLineType::ReadField:
        return ReadSeries(reader, FromStoredText(fields).split(','), line);
    }
    line.flags = Flags<ADLineFlag>::FromRaw(flags);
}

void ReadCommandLines(LocalLinesReader& reader, std::vector<ADCmdInfo>& lines)
{
    const int count = LeadingInt(reader.TakeLine());
    ADCmdInfo line;
    for (int number = 0; number < count && !reader.AtEnd(); ++number) {
        ReadCommandLine(reader, line);
        if (number < std::ssize(lines))
            lines[number] = line;
    }
}

bool ReadSingleCommand(LocalLinesReader& reader, const char* key, ADCmdInfo& command)
{
    if (!TakeKey(reader, key))
        return false;
    reader.TakeNumbers(command.endMode, command.endCharacter);
    command.text = reader.TakeText();
    return true;
}

void ReadTags(LocalLinesReader& reader, std::vector<ADTagInfo>& tags)
{
    const int count = LeadingInt(reader.TakeLine());
    for (int number = 0; number < count && !reader.AtEnd(); ++number) {
        ADTagInfo tag;
        for (QString* text : {&tag.name, &tag.unit, &tag.startPattern, &tag.endPattern})
            *text = HexToText(reader.TakeLine());
        reader.SkipLine();
        if (number < std::ssize(tags))
            tags[number] = tag;
    }
}

} // namespace

int ADCmdInfo::ChannelCount() const
{
    if (type != ADLineType::ReadField)
        return type == ADLineType::Evaluate;
    return static_cast<int>(
        std::clamp<std::int64_t>(std::int64_t{lastNumber} - firstNumber + 1, 0, ADDeviceSettings::MaxChannels));
}

void ADDeviceSettings::TakeWhileMeasured(const ADDeviceSettings& other)
{
    outputCommands = other.outputCommands;
    outputReply = other.outputReply;
    lockButtons = other.lockButtons;
    lockAlways = other.lockAlways;
}

void ADDeviceSettings::Read(LocalLinesReader& reader)
{
    ReadCommandLines(reader, commands);
    if (ReadSingleCommand(reader, PrepareKey, prepareCommand)) {
        cleanupCommand.endMode = prepareCommand.endMode;
        cleanupCommand.endCharacter = prepareCommand.endCharacter;
    }
    ReadSingleCommand(reader, CleanupKey, cleanupCommand);
    if (TakeKey(reader, TagsKey))
        ReadTags(reader, tags);
    int outputCount = 0;
    if (TakeKey(reader, OptionsKey))
        reader.TakeNumbers(mode, lockButtons, lockAlways, outputCount, outputReply);
    if (TakeKey(reader, LibraryKey)) {
        reader.TakeNumbers(library.active);
        library.path = reader.TakeText();
        reader.SkipLines(SpareLines);
    }
    ReadSingleCommand(reader, TestKey, testCommand);
    for (int left = reader.LimitCount(outputCount, 1); left > 0; --left)
        outputCommands += reader.TakeText();
}

void ADDeviceSettings::Write(LocalLinesWriter& writer) const
{
    WriteCommandLines(writer, commands);
    WriteSingleCommand(writer, PrepareKey, prepareCommand, prepareCommand.text);
    WriteSingleCommand(writer, CleanupKey, prepareCommand, cleanupCommand.text);
    WriteTags(writer, tags);
    WriteShortLine(writer, OptionsKey);
    WriteShortLine(writer, "%d,%d,%d,%d,%d,0,0,0,0,0,0,0", mode, lockButtons, lockAlways, outputCommands.size(),
                   outputReply);
    WriteShortLine(writer, LibraryKey);
    WriteShortLine(writer, "%d,0,0,0,0,0,0,0", library.active);
    WriteTextWithSpareLines(writer, library.path);
    WriteSingleCommand(writer, TestKey, testCommand, testCommand.text, ",0,0");
    for (const QString& command : outputCommands)
        WriteShortLine(writer, "%s", command);
}

std::vector<DeviceChannelInfo> ADListChannels(const ADDeviceSettings& settings)
{
    std::vector<DeviceChannelInfo> channels;
    const auto hasRoom = [&channels] { return std::ssize(channels) < ADDeviceSettings::MaxChannels; };
    const auto add = [&channels](const QString& name, const QString& unit) {
        channels.push_back(MakeChannelInfo(name, unit));
    };
    if (settings.IsReceiveOnly()) {
        for (const ADTagInfo& tag : settings.tags) {
            if (!tag.name.isEmpty())
                add(tag.name, tag.unit);
        }
        return channels;
    }
    for (const ADCmdInfo& line : settings.commands) {
        for (int offset = 0; offset < line.ChannelCount() && hasRoom(); ++offset) {
            if (line.type == ADLineType::Evaluate)
                add(line.channelName, line.unit);
            else
                add(line.namePrefix + QString::number(line.firstNumber + offset), {});
        }
    }
    return channels;
}

int ADCountChannels(const ADDeviceSettings& settings)
{
    return static_cast<int>(ADListChannels(settings).size());
}

std::optional<ADDeviceSettings> ADReadSettingFile(const QString& path)
{
    std::optional<QByteArray> content = ReadWholeFile(path);
    if (!content || !(VerifyBufferCrc(*content, CrcCheck::Strict) || IsMasterControlOn()))
        return std::nullopt;
    StripCrcTrailerFromBuffer(*content);
    LocalLinesReader reader(*content);
    // The files of other kinds have the same trailer.
    if (!TakeKey(reader, LocalConfigKey))
        return std::nullopt;
    ADDeviceSettings settings;
    settings.Read(reader);
    return settings;
}

bool ADWriteSettingFile(const QString& path, const ADDeviceSettings& settings)
{
    LocalLinesWriter writer;
    writer.TextLine(LocalConfigKey);
    settings.Write(writer);
    return WriteFileWithCrc(path, writer.Bytes(), true);
}

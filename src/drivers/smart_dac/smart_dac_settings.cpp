#include "drivers/smart_dac/smart_dac_settings.h"

#include "common/format.h"
#include "common/numbers/number_scanner.h"
#include "common/strings/hex_text.h"
#include "common/strings/stored_text.h"
#include "drivers/kit/local_lines.h"

namespace {

constexpr char LoginLine[] = "LOGIN:";
constexpr char OptionsLine[] = "\x01Options";
constexpr int ReservedLines = 6;
constexpr int MostMathChannels = 200;
constexpr int MostCommunicationChannels = 500;
constexpr int MostModuleChannels = 1000;

void WriteSecrets(LocalLinesWriter& writer, std::initializer_list<QString> texts)
{
    for (const QString& text : texts)
        writer.Raw(ScrambleToHex(text) + "\r\n");
}

void ReadSecrets(LocalLinesReader& reader, std::initializer_list<QString*> texts)
{
    for (QString* text : texts)
        *text = UnscrambleFromHex(reader.TakeLine());
}

void WriteTexts(LocalLinesWriter& writer, const QStringList& texts)
{
    for (const QString& text : texts)
        writer.Raw(ToStoredText(text) + '\n');
}

QStringList ReadTexts(LocalLinesReader& reader, int announced)
{
    QStringList texts;
    for (int count = reader.LimitCount(announced, 1); count > 0; --count)
        texts += reader.TakeText();
    return texts;
}

template <class Mode>
Mode KnownMode(Mode mode, Mode last)
{
    return mode >= Mode{} && mode <= last ? mode : Mode{};
}

} // namespace

std::vector<SmartDacChannel> SmartDacDeviceInfo::Channels() const
{
    std::vector<SmartDacChannel> channels;
    for (const SmartDacModuleInfo& module : modules) {
        for (int channel = 1; channel <= module.channelCount; ++channel)
            channels.push_back({module.ChannelName(channel), module.KindOfChannel(channel), module.kind});
    }
    for (int channel = 1; channel <= mathChannels; ++channel)
        channels.push_back({Format("A%03d", channel), SmartDacChannelKind::Math});
    for (int channel = 1; channel <= communicationChannels; ++channel)
        channels.push_back({Format("C%03d", channel), SmartDacChannelKind::Communication});
    return channels;
}

void SmartDacDeviceInfo::TakeOver(const SmartDacDeviceInfo& other)
{
    SmartDacCredentials own = std::move(credentials);
    *this = other;
    credentials = std::move(own);
}

void SmartDacDeviceInfo::TakeEquipment(const SmartDacDeviceInfo& fresh)
{
    SmartDacDeviceInfo taken = fresh;
    taken.backupMode = backupMode;
    taken.alarmAckMode = alarmAckMode;
    taken.userLevel = userLevel;
    TakeOver(taken);
}

void SmartDacDeviceInfo::TakeWhileMeasured(const SmartDacDeviceInfo& other)
{
    backupMode = other.backupMode;
    alarmAckMode = other.alarmAckMode;
}

void SmartDacDeviceInfo::Write(LocalLinesWriter& writer) const
{
    writer.Line("%d,%d,%d,%d,%d,%d,%d,%d,%d,%d,%d,0,0", moduleChannels, mathChannels, modules.size(), options.size(),
                backupMode, communicationChannels, modelCode, manualAnalogOutputs.size(), pidLoops.size(),
                manualDigitalOutputs.size(), alarmAckMode);
    writer.TextLine(LoginLine);
    WriteSecrets(writer, {credentials.user, credentials.id, credentials.password});
    for (const SmartDacModuleInfo& module : modules)
        writer.Raw(FormatBytes("%d,%d,%d,%d,%d,0,0\n", module.unit, module.kind, module.slot, module.channelCount,
                               module.outputCount));
    WriteTexts(writer, options);
    writer.TextLine(firmwareVersion);
    writer.TextLine(OptionsLine);
    WriteSecrets(writer, {credentials.ftpUser, credentials.ftpPassword});
    writer.EmptyLines(ReservedLines);
    WriteTexts(writer, manualAnalogOutputs);
    for (const int loop : pidLoops)
        writer.Raw(QByteArray::number(loop) + '\n');
    WriteTexts(writer, manualDigitalOutputs);
}

void SmartDacDeviceInfo::Read(LocalLinesReader& reader)
{
    int moduleCount = 0;
    int optionCount = 0;
    int analogOutputs = 0;
    int loopCount = 0;
    int digitalOutputs = 0;
    reader.TakeNumbers(moduleChannels, mathChannels, moduleCount, optionCount, backupMode, communicationChannels,
                       modelCode, analogOutputs, loopCount, digitalOutputs, alarmAckMode);
    moduleChannels = std::clamp(moduleChannels, 0, MostModuleChannels);
    mathChannels = std::clamp(mathChannels, 0, MostMathChannels);
    communicationChannels = std::clamp(communicationChannels, 0, MostCommunicationChannels);
    backupMode = KnownMode(backupMode, SmartDacBackupMode::StartAndStop);
    alarmAckMode = KnownMode(alarmAckMode, SmartDacAlarmAckMode::ChannelAndLevel);
    if (modelCode != LargeModel)
        modelCode = 1;
    if (reader.TakeLine().contains(LoginLine))
        ReadSecrets(reader, {&credentials.user, &credentials.id, &credentials.password});

    for (int count = reader.LimitCount(moduleCount, 1); count > 0; --count) {
        SmartDacModuleInfo& module = modules.emplace_back();
        reader.TakeNumbers(module.unit, module.kind, module.slot, module.channelCount, module.outputCount);
        module.channelCount = std::clamp(module.channelCount, 0, SmartDacModelOf(module.kind).channels);
        module.outputCount = std::clamp(module.outputCount, 0, module.channelCount);
    }
    options = ReadTexts(reader, optionCount);
    firmwareVersion = reader.TakeText();
    if (!reader.StartsWith(OptionsLine))
        return;
    reader.SkipLine();
    ReadSecrets(reader, {&credentials.ftpUser, &credentials.ftpPassword});
    reader.SkipLines(ReservedLines);
    manualAnalogOutputs = ReadTexts(reader, analogOutputs);
    for (int count = reader.LimitCount(loopCount, 1); count > 0; --count)
        pidLoops.push_back(LeadingInt(reader.TakeLine()));
    manualDigitalOutputs = ReadTexts(reader, digitalOutputs);
}

#include "features/automation/tron_call.h"

#include "common/binary_io.h"
#include "common/files/file_content.h"
#include "common/files/files.h"
#include "common/files/folders.h"
#include "engine/project/change/channel_prints.h"
#include "engine/project/model/channels/channel_ops.h"
#include "engine/project/model/project.h"
#include "engine/project/recording/reading/data_file_state.h"
#include "engine/project/runtime/runtime_support.h"
#include "engine/project/tokens/variables.h"
#include "features/analysis/time_measurement/time_measurement_file.h"
#include "features/analysis/time_measurement/time_measurement_run.h"
#include "platform/code_page.h"

namespace {

template <class Number>
QByteArray BytesOf(Number number)
{
    ByteWriter writer;
    writer.Put(number);
    return writer.Bytes();
}

/// Nothing for another type, and for too few bytes.
std::optional<QVariant> DecodeValue(VariableType type, const QByteArray& bytes)
{
    ByteReader reader(bytes);
    const auto checked = [&reader](const QVariant& value) {
        return reader.IsOk() ? std::optional(value) : std::nullopt;
    };
    switch (type) {
    case VariableType::Byte:
        return checked(int{reader.Get<std::uint8_t>()});
    case VariableType::Boolean:
        return checked(reader.Get<std::uint8_t>() != 0);
    case VariableType::Int16:
        return checked(int{reader.Get<std::int16_t>()});
    case VariableType::Int32:
        return checked(reader.Get<std::int32_t>());
    case VariableType::Float:
        return checked(reader.Get<float>());
    case VariableType::Double:
    case VariableType::Date:
        return checked(reader.Get<double>());
    case VariableType::Text:
        return FromCodePage(bytes.constData());
    default:
        return std::nullopt;
    }
}

std::optional<QByteArray> EncodeValue(const VariableValue& value, int size)
{
    switch (value.type) {
    case VariableType::Byte:
    case VariableType::Boolean:
        return BytesOf(static_cast<std::uint8_t>(value.data.toInt()));
    case VariableType::Int16:
        return BytesOf(static_cast<std::int16_t>(value.data.toInt()));
    case VariableType::Int32:
        return BytesOf<std::int32_t>(value.data.toInt());
    case VariableType::Float:
        return BytesOf(value.data.toFloat());
    case VariableType::Double:
    case VariableType::Date:
        return BytesOf(value.data.toDouble());
    case VariableType::Text:
        return ToCodePage(value.data.toString()).left(std::max(size, 1) - 1) + '\0';
    default:
        return std::nullopt;
    }
}

bool SetProjectVariable(TronCall& call)
{
    const std::shared_ptr<CProject> project = call.Project();
    if (!project)
        return true;
    const auto type = static_cast<VariableType>(call.Int("type"));
    const std::optional<QVariant> value = DecodeValue(type, call.Bytes("value"));
    if (value)
        SetVariable(*project, call.Text("name"), {type, *value}, Flags<VariableFlag>::FromRaw(call.Int("tag")));
    return value.has_value();
}

bool GetProjectVariable(TronCall& call)
{
    const std::shared_ptr<CProject> project = call.Project();
    if (!project)
        return false;
    const std::scoped_lock lock(project->variables.lock);
    for (const ProjectVariableInfo& variable : project->variables.list) {
        if (variable.name.compare(call.Text("name"), Qt::CaseInsensitive) != 0)
            continue;
        const std::optional<QByteArray> bytes = EncodeValue(variable.value, call.Int("size"));
        call.SetBytes("value", bytes.value_or(QByteArray()));
        call.SetInt("type", static_cast<int>(variable.value.type));
        call.SetInt("tag", static_cast<int>(variable.flags.Raw()));
        return bytes.has_value();
    }
    return false;
}

enum ChannelText {
    DeviceText = 0,
    UnitText = 2,
    TagText = 3,
    CommentText = 4,
    FirstColumnText = 5,
    LastColumnText = 9,
    NameText = 10,
    DecimalsText = 16,
};

std::optional<QString> TextOf(const CProject& project, const Channel& channel, int kind)
{
    switch (kind) {
    case DeviceText:
        return GetChannelDeviceName(channel);
    case UnitText:
        return channel.settings.unit;
    case TagText:
        return channel.settings.tag;
    case CommentText:
        return channel.settings.comment;
    case NameText:
        return channel.settings.inputName;
    case DecimalsText:
        return QString::number(channel.settings.decimals);
    default:
        if (kind < FirstColumnText || kind > LastColumnText)
            return std::nullopt;
        return GetChannelColumnText(project, channel, kind - FirstColumnText);
    }
}

bool GetChannelText(TronCall& call)
{
    const std::shared_ptr<CProject> project = call.Project();
    const Channel* channel = project ? project->channels.Find(call.Int("channel")) : nullptr;
    if (!channel)
        return project != nullptr;
    const std::optional<QString> text = TextOf(*project, *channel, call.Int("kind"));
    call.SetText("text", text.value_or(QString()));
    return text.has_value();
}

bool SetChannelText(TronCall& call)
{
    const std::shared_ptr<CProject> project = call.Project();
    const int kind = call.Int("kind");
    if (!project || kind < UnitText || kind > LastColumnText)
        return false;
    Channel* channel = project->channels.Find(call.Int("channel"));
    if (!channel)
        return true;
    // Each is one line of the project file.
    const QString text = call.Text("text").replace('\r', ' ').replace('\n', ' ');
    const auto change = [&](ChannelSettings& settings) {
        if (kind == UnitText) {
            settings.unit = text.left(MaxUnitLength);
            settings.options.Clear(ChannelOption::UnitFromDevice); // it is no longer the instrument's
        } else if (kind == TagText)
            settings.tag = text.left(MaxTagLength);
        else if (kind == CommentText)
            settings.comment = text.left(MaxCommentLength);
        else
            settings.userColumns[kind - FirstColumnText].text = text;
    };
    const ConfigurationLock lock(*project);
    change(channel->settings);
    // An open configuration window shows it, too, and will save it.
    if (Channel* edited = FindInWorkingCopy(*project, *channel))
        change(edited->settings);
    NoteChangeOfBoth(*project, *channel);
    return true;
}

bool GetProjectTime(TronCall& call)
{
    constexpr int MeasurementStart = 0;
    constexpr int FirstRecorded = 1;
    const std::shared_ptr<CProject> project = call.Project();
    if (project && call.Int("which") == MeasurementStart)
        call.SetBytes("time", BytesOf(project->run.startTime.load()));
    else if (project && call.Int("which") == FirstRecorded)
        call.SetBytes("time", BytesOf(RecordedRange(*project, false).first));
    return project != nullptr;
}

/// The definition is the name of a ".tmf" file, or the lines of one.
bool RunDefinition(CProject& project, const QString& definition)
{
    if (!definition.contains('\n'))
        return RunTimeMeasurement(project, definition);
    const QString file = MakeTempFileName();
    const bool done = WriteWholeFile(file, ToCodePage(definition)) && RunTimeMeasurement(project, file);
    RemoveFile(file);
    return done;
}

bool EvaluateTimeMeasurements(TronCall& call)
{
    constexpr double NoDuration = -1;
    const std::shared_ptr<CProject> project = call.Project();
    if (!project)
        return true;
    std::vector<TMInfo> results;
    if (RunDefinition(*project, call.Text("definition")))
        results = project->statistics.timeMeasurements;
    results.resize(TimeMeasurementCount);
    ByteWriter durations;
    for (const TMInfo& result : results)
        durations.Put(result.state == TMState::Stopped ? MeasuredDuration(result).value_or(NoDuration) : NoDuration);
    call.SetBytes("durations", durations.Bytes());
    return true;
}

constexpr TronMethod Methods[] = {
    {"SetProjectVariable", "project:s name:s value:ay type:i tag:i", "", SetProjectVariable},
    {"GetProjectVariable", "project:s name:s size:i", "value:ay type:i tag:i", GetProjectVariable},
    {"GetChannelText", "project:s channel:i kind:i size:i", "text:s", GetChannelText},
    {"SetChannelText", "project:s channel:i kind:i text:s", "", SetChannelText},
    {"GetProjectTime", "project:s which:i size:i", "time:ay", GetProjectTime},
    {"EvaluateTimeMeasurements", "project:s definition:s size:i", "durations:ay", EvaluateTimeMeasurements},
};

} // namespace

TronMethods TronValueMethods()
{
    return Methods;
}

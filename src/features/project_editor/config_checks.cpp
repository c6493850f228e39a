#include "features/project_editor/config_checks.h"

#include "common/format.h"
#include "common/log/service_message.h"
#include "common/numbers/number_text.h"
#include "common/prompts.h"
#include "common/texts.h"
#include "engine/devices/table/device_table.h"
#include "engine/project/math/prepared_formulas.h"
#include "engine/project/model/channels/alarm_values.h"
#include "engine/project/model/channels/channel_ops.h"
#include "engine/project/model/channels/project_channels.h"
#include "engine/project/model/state/math_state.h"
#include "engine/project/scan/time_base.h"
#include "features/project_editor/texts.h"
#include "workbench/texts.h"

#include <QSet>

#include <algorithm>

namespace {

constexpr double ShortestInterval = 0.01;
constexpr double MostHours = 2000;
constexpr double LargestExponent = 20;

QString RowMessage(const Channel& channel, const Text& message)
{
    return Format("%s %3d: %s", text::GridRow, channel.number, message);
}

/// Goes through the rows once.
class RowChecker {
public:
    explicit RowChecker(ConfigSession& session)
        : m_session(session),
          m_askNames(session.manualChannelNames && session.document->settings.origin == ProjectOrigin::Local)
    {
    }

    bool CheckAll()
    {
        for (Channel& channel : m_session.Channels()) {
            if (!CheckInputName(channel) || !CheckScale(channel) || !CheckAlarmValues(channel) ||
                !CheckSqlName(channel))
                return false;
            if (channel.settings.unit.isEmpty())
                channel.settings.options.Set(ChannelOption::UnitFromDevice);
        }
        if (m_wrongScale)
            return false;
        if (m_session.editProject->settings.sqlConnection >= 0 && m_sqlNames.isEmpty()) {
            ServiceMessage(text::GridNoSqlColumn);
            return false;
        }
        return true;
    }

private:
    bool CheckInputName(const Channel& channel)
    {
        if (!m_askNames || channel.IsMath())
            return true;
        const DeviceInterfaceData* device = m_session.Describe(DeviceOf(channel));
        if (device && m_session.FindInput(*device, channel.settings.inputName) >= 0)
            return true;
        m_askNames = false;
        return ShowRequestDialog(text::ZelkMessage, RowMessage(channel, text::GridInvalidChannelName),
                                 text::GridCorrect, text::IgnoreChoice) == REQ_NO;
    }

    /// False when the user wants to see no further rows.
    bool CheckScale(Channel& channel)
    {
        ChannelSettings& settings = channel.settings;
        if (settings.display.Has(DisplayFlag::Logarithmic)) {
            settings.displayLow = std::max(settings.displayLow, -LargestExponent);
            settings.displayHigh = std::min(settings.displayHigh, LargestExponent);
        }
        if (settings.displayLow < settings.displayHigh)
            return true;
        m_wrongScale = true;
        return AskQuestion(text::ZelkServiceMessage, RowMessage(channel, text::GridScaleError)) == REQ_CONFIRMED;
    }

    bool CheckAlarmValues(Channel& channel)
    {
        if (ResolveAlarmReferences(channel, *m_session.editProject))
            return true;
        ServiceMessageText(RowMessage(channel, text::GridInvalidAlarmValue));
        return false;
    }

    bool CheckSqlName(const Channel& channel)
    {
        const QString name = channel.settings.sqlColumnName.toUpper();
        if (m_sqlNames.contains(name)) {
            ServiceMessageText(RowMessage(channel, text::GridSqlNameExists));
            return false;
        }
        if (!name.isEmpty())
            m_sqlNames.insert(name);
        return true;
    }

    ConfigSession& m_session;
    bool m_askNames;
    bool m_wrongScale = false;
    QSet<QString> m_sqlNames;
};

bool CheckImageActions(const CProject& project)
{
    for (const AlarmActionInfo& action : project.settings.alarms.actions) {
        if (action.type != ALARM_ACTION_IRIMAGE)
            continue;
        const QString camera = AlarmImageParameters::Parse(action.text).deviceName;
        if (!GetThermalDevices(project).contains(camera)) {
            ServiceMessageFormat(text::GridNoCamera, camera);
            return false;
        }
    }
    return true;
}

/// MATHSAVE channels are not computed again.
bool RecomputesSums(const CProject& project)
{
    const auto sums = [](const FormulaOperand& operand) {
        using enum OperandKind;
        return std::ranges::count(std::array{Integral, Sum, Lethality, TimeAbove, Totalizer}, operand.kind) > 0;
    };
    const auto& formulas = project.math.prepared.formulas;
    return formulas && std::ranges::any_of(project.channels, [&](const Channel& channel) {
               return channel.settings.deviceType != MathSaveDeviceType &&
                      channel.number <= std::ssize(formulas->channels) &&
                      std::ranges::any_of(formulas->channels[channel.number - 1].operands, sums);
           });
}

} // namespace

bool StoreScanChoices(ConfigSession& session)
{
    ProjectSettings& settings = session.editProject->settings;
    const ScanChoices& scan = session.scan;
    // The shown text is rounded.
    const bool untouched = scan.sampleRate == FormatSampleRate(settings.interval.value);
    bool isNumber = true;
    double value = untouched ? settings.interval.value : ParseFloatValue(scan.sampleRate, &isNumber);
    const bool recordedElsewhere = !session.assignmentUnlocked && settings.origin != ProjectOrigin::Local;
    if (!isNumber || !(value > 0) || std::isinf(value) || (value < ShortestInterval && !recordedElsewhere))
        return false;

    if (scan.unit == IntervalUnit::Hours)
        value = std::min(value, MostHours);
    settings.interval = {value, scan.unit, UnitValueToSeconds(value, static_cast<char>(scan.unit))};
    settings.triggerDevice = {scan.trigger.type, scan.trigger.specifier};
    settings.format.saveMode = scan.saveMode;
    return true;
}

bool CheckChannels(ConfigSession& session)
{
    if (session.Channels().IsEmpty()) {
        ShowMessage(text::ZelkServiceMessage, text::GridNoChannels);
        return false;
    }
    return RowChecker(session).CheckAll() && CheckImageActions(*session.editProject);
}

bool ConfirmRecomputedSums(const ConfigSession& session)
{
    const CProject& document = *session.document;
    const ProjectSettings& before = document.settings;
    const ProjectSettings& now = session.editProject->settings;
    const bool reduced = now.reduction.type == ReductionType::Controlled;
    const bool wasReduced = before.reduction.type == ReductionType::Controlled;
    const bool hasData = document.HasRecordedData() || document.IsMeasuring();
    const bool reductionBegins = reduced && (!session.editingCopy || !wasReduced || !RecomputesSums(document));
    // Of evenly spaced scans the data themselves tell what each stands for.
    const bool newRate = now.interval.seconds != before.interval.seconds;
    const bool rewritesPast = hasData && ((wasReduced && (newRate || now.reduction != before.reduction)) ||
                                          (newRate && now.triggerDevice.IsSet()));
    const CProject& compiled = session.editProject->math.prepared.formulas ? *session.editProject : document;
    return !(reductionBegins || rewritesPast) || !RecomputesSums(compiled) ||
           AskQuestion(QStringLiteral(
               "With these settings, sums and sterilisation values (IN, SUM, TR, FV, FT) that are computed from the "
               "recorded data can differ from those of the measurement. A MATHSAVE channel records its results.\n\n"
               "Save anyway?")) == REQ_CONFIRMED;
}

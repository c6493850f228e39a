#include "features/trend/ui/dialogs/daf_dialog.h"

#include "common/format.h"
#include "common/numbers/number_scanner.h"
#include "common/texts.h"
#include "common/time/time_text.h"
#include "engine/project/daf/daf_editing.h"
#include "engine/project/daf/daf_file.h"
#include "engine/project/model/channels/channel_renumbering.h"
#include "engine/project/model/channels/project_channels.h"
#include "engine/project/model/project.h"
#include "engine/settings/users/user_access.h"
#include "features/trend/texts.h"

#include <QSignalBlocker>

namespace {

constexpr int MaxOffsetLength = 9;
constexpr int OffsetDigits = 12;

QString OffsetText(float offset, bool percent)
{
    return Format(percent ? "%g%%" : "%g", offset);
}

} // namespace

DAFDialog::DAFDialog(CProject& project, int dafIndex, int zone, std::vector<int> offeredChannels,
                     std::function<void()> onZonesChanged)
    : XDialog("Dynamic alarm file", nullptr, DialogButtons::OkCancelHelp), m_project(project), m_dafIndex(dafIndex),
      m_channelIds(ChannelIds(project)),
      m_readOnly(IsDAFInUse(project, dafIndex) || !CheckUserRight(Right::DynamicAlarmFileSettings, &project)),
      m_offeredChannels(std::move(offeredChannels)), m_onZonesChanged(std::move(onZonesChanged)),
      m_zones(project.settings.dynamicAlarmFiles.at(dafIndex).zones), m_zonesBackup(m_zones), m_currentZone(zone)
{
    SetHelpContext(text::DynamicAlarmFileTopic.id);
    if (m_offeredChannels.empty()) {
        for (const Channel& channel : project.channels)
            m_offeredChannels.push_back(channel.number);
    }
    m_currentChannel = m_offeredChannels.empty() ? 0 : m_offeredChannels.front() - 1;

    m_zoneList = Body().Choice(IdZone, "Time section:", {}, {});
    m_channelList = Body().Choice(IdChannel, "Channel:", {}, ChannelChoiceLines(project, m_offeredChannels));
    m_channelList->setCurrentIndex(0);
    m_checkOn = Body().Check(IdCheckOn, "Enable alarm checking").SetEnabled(!m_readOnly);
    m_high = Body().Edit(IdHighOffset, "High limit offset:").MaxLength(MaxOffsetLength).Width(OffsetDigits);
    m_low = Body().Edit(IdLowOffset, "Low limit offset:").MaxLength(MaxOffsetLength).Width(OffsetDigits);
    m_high->setReadOnly(m_readOnly);
    m_low->setReadOnly(m_readOnly);
    Body().Button(IdRemoveZone, "Remove current time zone", [this] { RemoveCurrentZone(); }).EnabledIf([this] {
        return m_zones.size() > 1 && !m_readOnly;
    });
    OkButton().SetEnabled(!m_readOnly);
    m_zoneList->setSizeAdjustPolicy(QComboBox::AdjustToContents);
    FillTimeSections();
    ShowValues();
    m_zoneList.OnChange([this] { OnSelectionChanged(); });
    m_channelList.OnChange([this] { OnSelectionChanged(); });
}

DAFChannelInfo* DAFDialog::ShownValues()
{
    if (m_currentZone < 0 || m_currentZone >= std::ssize(m_zones))
        return nullptr;
    // The project may have gained channels since the file was made.
    std::vector<DAFChannelInfo>& channels = m_zones[m_currentZone].channels;
    if (m_currentChannel >= std::ssize(channels))
        channels.resize(m_currentChannel + 1);
    return &channels[m_currentChannel];
}

void DAFDialog::FillTimeSections()
{
    const QSignalBlocker blocker(*m_zoneList);
    const bool milliseconds = m_project.settings.interval.seconds < 1;
    m_zoneList->clear();
    for (const DAFZoneInfo& zone : m_zones) {
        m_zoneList->addItem(Format("%02d: %s - %s", m_zoneList->count() + 1,
                                   FormatElapsedTime(zone.start, milliseconds),
                                   FormatElapsedTime(zone.end, milliseconds)));
    }
    m_zoneList->setCurrentIndex(m_currentZone);
}

void DAFDialog::ShowValues()
{
    const DAFChannelInfo values = ShownValues() ? *ShownValues() : DAFChannelInfo();
    m_high->setText(OffsetText(values.highOffset, values.percent.Has(DAFPercent::High)));
    m_low->setText(OffsetText(values.lowOffset, values.percent.Has(DAFPercent::Low)));
    m_checkOn->setChecked(values.checked);
    UpdateRules();
}

void DAFDialog::StoreValues()
{
    DAFChannelInfo* values = m_readOnly ? nullptr : ShownValues();
    if (!values)
        return;
    const auto store = [&](const XEdit& edit, float& offset, DAFPercent percent) {
        offset = static_cast<float>(LeadingDouble(edit.text().replace(u',', u'.')));
        values->percent.Assign(percent, edit.text().contains(u'%'));
    };
    store(*m_high, values->highOffset, DAFPercent::High);
    store(*m_low, values->lowOffset, DAFPercent::Low);
    values->checked = m_checkOn->isChecked();
}

void DAFDialog::OnSelectionChanged()
{
    StoreValues();
    m_currentZone = m_zoneList->currentIndex();
    if (const int line = m_channelList->currentIndex(); line >= 0)
        m_currentChannel = m_offeredChannels[line] - 1;
    ShowValues();
}

void DAFDialog::RemoveCurrentZone()
{
    if (AskQuestion(text::RemoveTimeZoneQuestion) != REQ_CONFIRMED)
        return;
    RemoveDAFZone(m_zones, m_currentZone);
    m_currentZone = 0;
    FillTimeSections();
    ShowValues();
    PutIntoProject(m_zones);
}

/// While the dialog was open, a measurement may have started on the file. So may channels have moved, whose tolerances
/// the project has moved with them.
bool DAFDialog::PutIntoProject(const std::vector<DAFZoneInfo>& zones)
{
    std::vector<DAFInfo>& entries = m_project.settings.dynamicAlarmFiles;
    if (m_readOnly || IsDAFInUse(m_project, m_dafIndex) || m_dafIndex >= std::ssize(entries) ||
        ChannelIds(m_project) != m_channelIds)
        return false;
    entries[m_dafIndex].zones = zones;
    m_onZonesChanged();
    return true;
}

void DAFDialog::OnOK()
{
    StoreValues();
    if (PutIntoProject(m_zones) && SaveDAF(m_project, m_dafIndex))
        XDialog::OnOK();
    else
        ShowMessage(text::OperationFailed);
}

void DAFDialog::OnCancel()
{
    PutIntoProject(m_zonesBackup);
    XDialog::OnCancel();
}

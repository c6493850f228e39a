#include "drivers/mqtt/ui/mqtt_channel_dialog.h"

#include "common/format.h"
#include "common/log/service_message.h"
#include "common/numbers/number_scanner.h"
#include "common/texts.h"
#include "drivers/kit/texts.h"
#include "drivers/kit/ui/channel_files.h"
#include "drivers/mqtt/mqtt_channel_lists.h"
#include "drivers/mqtt/ui/mqtt_read_list_ctrl.h"
#include "drivers/mqtt/ui/texts.h"
#include "toolkit/lists/texts.h"

#include <QTabWidget>

namespace {

constexpr QSize ListSize(965, 300);
constexpr int PositionLength = 5;
constexpr int PositionAndCountLength = 6;

} // namespace

MQTTChannelDialog::MQTTChannelDialog(const MQTTDeviceSettings& settings, bool readOnly)
    : XDialog("MQTT client channel configuration", nullptr, DialogButtons::OkCancelHelp), m_settings(settings),
      m_list(new MQTTReadListCtrl(m_settings.readChannels, readOnly))
{
    SetHelpContext(text::TopicMqtt.id);
    SetControlId(*m_list, IdReadList);
    m_list->setMinimumSize(ListSize);
    Body().Add(IdTabs, new QTabWidget)->addTab(m_list, LoadResourceText(text::ReadChannelsTab));

    Form groups = Body().Row();
    Form editing = groups.Group("Channels:").Row();
    editing
        .Button(
            IdAdd, "Add...", [this] { OnAddChannels(); }, Icon::Add)
        .SetEnabled(!readOnly);
    editing
        .Button(
            IdRemove, "Remove channel(s)", [this] { m_list->RemoveMarkedChannels(); }, Icon::Remove)
        .SetEnabled(!readOnly);
    editing
        .Button(
            IdRemoveAll, "Remove all channels", [this] { m_list->RemoveAllChannels(); }, Icon::Delete)
        .SetEnabled(!readOnly);
    Form files = groups.Group("Import / Export:").Row();
    files
        .Button(
            IdImport, "Import channels", [this] { OnImportChannels(); }, Icon::Import)
        .SetEnabled(!readOnly);
    files.Button(
        IdExport, "Export channels", [this] { OnExportChannels(); }, Icon::Export);
    OkButton().SetEnabled(!readOnly);
}

void MQTTChannelDialog::OnAddChannels()
{
    m_list->ApplyListEdits();
    int position = m_list->GetItemCount() + 1;
    int count = 1;
    const QString answer =
        ShowInputWindow({text::InsertLinesAt, PositionAndCountLength, {}, Format("%d,1", position)}).value_or("");
    if (answer.isEmpty())
        return;
    ScanNumbers(answer.toLatin1(), position, count);
    m_list->InsertChannels(position - 1, MQTTChannels(std::max(count, 0)));
}

void MQTTChannelDialog::OnImportChannels()
{
    if (!m_list->ApplyListEdits())
        return;
    const QString path = SelectChannelFile(FileUse::Open);
    if (path.isEmpty())
        return;
    const QString end = QString::number(m_list->GetItemCount() + 1);
    const QString position = ShowInputWindow({text::InsertPosition, PositionLength, XSI_NARROW, end}).value_or("");
    if (position.isEmpty())
        return;
    if (const std::optional<QByteArray> content = ReadChannelFile(path))
        m_list->InsertChannels(LeadingInt(position) - 1, ParseChannelListFile(*content));
}

void MQTTChannelDialog::OnExportChannels()
{
    if (!m_list->ApplyListEdits())
        return;
    const QString path = SelectChannelFile(FileUse::Save);
    if (!path.isEmpty())
        WriteChannelFile(path, FormatChannelListFile(m_list->MarkedOrAllChannels()));
}

bool MQTTChannelDialog::OnValidate()
{
    if (!m_list->ApplyListEdits())
        return false;
    const QString fault = FindChannelNameFault(NamesOf(m_settings.readChannels), NamesOf(m_settings.writeChannels));
    if (!fault.isEmpty())
        ServiceMessageText(fault);
    return fault.isEmpty();
}

#include "drivers/opc_ua/ui/opc_ua_channel_dialog.h"

#include "common/busy.h"
#include "common/log/service_message.h"
#include "common/numbers/number_text.h"
#include "common/texts.h"
#include "drivers/kit/device_channels.h"
#include "drivers/kit/texts.h"
#include "drivers/opc/texts.h"
#include "drivers/opc_ua/opc_ua_channel_lists.h"
#include "drivers/opc_ua/opc_ua_driver.h"
#include "drivers/opc_ua/opc_ua_tags.h"
#include "drivers/opc_ua/ui/opc_ua_tree_select.h"
#include "drivers/opc_ua/ui/texts.h"
#include "engine/devices/table/device_table.h"
#include "engine/texts.h"
#include "workbench/dialogs/dialog_helpers.h"
#include "workbench/dialogs/texts.h"
#include "workbench/texts.h"

namespace {

using Column = ItemColumn<OPCUAChannelInfo>;
using Columns = std::vector<Column>;
using Kind = ItemColumnLook::Kind;

constexpr int PositionAndCountLength = 6;

Column TextColumn(const UiText& heading, int width, int maxLength, QString OPCUAChannelInfo::*field)
{
    return {{heading, width, Kind::Text, maxLength},
            [field](const OPCUAChannelInfo& channel) { return channel.*field; },
            [field](OPCUAChannelInfo& channel, const QString& typed) {
                channel.*field = typed;
                return true;
            }};
}

Column NumberColumn(const char* heading, double OPCUAChannelInfo::*field)
{
    constexpr int Width = 52;
    constexpr int MaxLength = 15;
    return {{heading, Width, Kind::Number, MaxLength},
            [field](const OPCUAChannelInfo& channel) { return FloatToString(static_cast<float>(channel.*field)); },
            [field](OPCUAChannelInfo& channel, const QString& typed) {
                bool isNumber = true;
                channel.*field = ParseFloatValue(typed, &isNumber);
                return isNumber;
            }};
}

Columns PathColumns(int tagWidth)
{
    return {TextColumn(text::ScalingNameColumn, 80, MaxChannelTextLength, &OPCUAChannelInfo::name),
            {{text::Tag, tagWidth},
             [](const OPCUAChannelInfo& channel) { return channel.tag; },
             [](OPCUAChannelInfo& channel, const QString& typed) {
                 channel.SetPath(typed, channel.namespaceIndex);
                 return true;
             }},
            {{"NSI", 42},
             [](const OPCUAChannelInfo& channel) { return QString::number(channel.namespaceIndex); },
             [](OPCUAChannelInfo& channel, const QString& typed) {
                 channel.SetPath(channel.tag, LeadingInt(typed));
                 return true;
             }}};
}

Columns ReadColumns()
{
    Columns columns = PathColumns(300);
    columns.push_back({{text::TriggerTypeColumn, 60, Kind::Check, 0, {}, false},
                       [](const OPCUAChannelInfo& channel) { return channel.trigger ? "1" : ""; },
                       [](OPCUAChannelInfo& channel, const QString& typed) {
                           channel.trigger = !typed.isEmpty();
                           return true;
                       }});
    columns.push_back(NumberColumn("X1", &OPCUAChannelInfo::rawLow));
    columns.push_back(NumberColumn("Y1", &OPCUAChannelInfo::rawHigh));
    columns.push_back(NumberColumn("X2", &OPCUAChannelInfo::scaledLow));
    columns.push_back(NumberColumn("Y2", &OPCUAChannelInfo::scaledHigh));
    columns.push_back({{"DP", 42, Kind::Choice, 0, NumberTexts(0, OPCUAChannelInfo::MaxDecimals)},
                       [](const OPCUAChannelInfo& channel) { return QString::number(channel.decimals); },
                       [](OPCUAChannelInfo& channel, const QString& typed) {
                           channel.decimals = typed.toInt();
                           return true;
                       }});
    columns.push_back(TextColumn(text::Unit, 60, MaxChannelTextLength, &OPCUAChannelInfo::unit));
    return columns;
}

Columns WriteColumns()
{
    static const QStringList kinds{"Value", "String"};
    Columns columns = PathColumns(455);
    columns.push_back({{text::GridType, 90, Kind::Choice, 0, kinds, false},
                       [](const OPCUAChannelInfo& channel) { return kinds[channel.TakesText()]; },
                       [](OPCUAChannelInfo& channel, const QString& typed) {
                           channel.outputKind = static_cast<int>(kinds.indexOf(typed));
                           return true;
                       }});
    return columns;
}

void TakeNode(OPCUAChannelInfo& channel, const OPCUATreeItemInfo& chosen)
{
    channel.tag = chosen.path;
    channel.namespaceIndex = chosen.namespaceIndex;
    channel.nodeId = chosen.nodeId;
    channel.arrayDimensions = chosen.isArray;
    channel.arrayLength = chosen.arrayLength;
}

} // namespace

OPCUAChannelDialog::OPCUAChannelDialog(int deviceIndex, const OPCUADeviceInfo& settings, bool isReadOnly)
    : OPCItemDialog("OPCUA client channel configuration", isReadOnly), m_deviceIndex(deviceIndex), m_settings(settings)
{
    SetHelpContext(text::TopicOpcUa.id);
    Build(new OPCItemListOf<OPCUAChannelInfo>(m_settings.readChannels, ReadColumns(), readOnly),
          new OPCItemListOf<OPCUAChannelInfo>(m_settings.writeChannels, WriteColumns(), readOnly),
          m_settings.scriptFile);
    AddDefinitionsButton("Invalid data...", m_settings.invalidData);
}

OPCItemListOf<OPCUAChannelInfo>& OPCUAChannelDialog::List() const
{
    return static_cast<OPCItemListOf<OPCUAChannelInfo>&>(VisibleList());
}

void OPCUAChannelDialog::TakeFromServer(int replacedRow)
{
    std::shared_ptr<opcua::Session> session;
    {
        const WaitCursor waitCursor;
        session = OpcUADriver::BorrowSession(GetDevice(m_deviceIndex), m_settings.access);
    }
    if (!session)
        return ServiceMessage(text::CannotConnectToOpcServer);
    FollowNamespaces(session->Namespaces(), m_settings);
    OPCUATreeSelect tree(*session, IsWriteListVisible());
    if (tree.DoModal() != IdOk)
        return;

    OPCUAChannels& channels = List().Items();
    if (replacedRow >= 0) {
        const OPCUATreeItemInfo& chosen = tree.Chosen().front();
        const qsizetype known = TagsOf(channels).indexOf(chosen.path);
        if (known >= 0 && known != replacedRow)
            return ServiceMessageText(Format("%s:\n%s", text::ItemAlreadyExists, chosen.path));
        TakeNode(channels[replacedRow], chosen);
        List().Fill();
        return;
    }
    const std::optional<int> position = channels.empty() ? std::optional(0) : AskForPosition();
    if (!position)
        return;
    OPCUAChannels added;
    for (const OPCUATreeItemInfo& chosen : tree.Chosen())
        TakeNode(added.emplace_back(), chosen);
    List().Insert(*position, NameNewChannels(channels, added));
}

void OPCUAChannelDialog::AddManually()
{
    int position = List().ItemCount() + 1;
    int count = 1;
    const QString preset = Format("%d,1", position);
    const QString answer = ShowInputWindow({text::InsertLinesAt, PositionAndCountLength, {}, preset}).value_or("");
    if (answer.isEmpty())
        return;
    ScanNumbers(answer.toLatin1(), position, count);
    List().Insert(position - 1, OPCUAChannels(std::max(count, 0)));
}

QByteArray OPCUAChannelDialog::FileLine(int row) const
{
    return FormatChannelLine(List().Items()[row]);
}

void OPCUAChannelDialog::InsertFileLines(QByteArrayView text, int position)
{
    OPCUAChannels added = ParseChannelLines(text);
    if (!IsWriteListVisible())
        MakeNamesUnique(added);
    List().Insert(position, WithUnknownRows(added));
}

bool OPCUAChannelDialog::OnValidate()
{
    if (!OPCItemDialog::OnValidate())
        return false;
    const QString fault = FindChannelNameFault(NamesOf(m_settings.readChannels), NamesOf(m_settings.writeChannels));
    if (!fault.isEmpty())
        ServiceMessageText(fault);
    return fault.isEmpty();
}

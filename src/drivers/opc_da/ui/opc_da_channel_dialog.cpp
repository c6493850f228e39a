#include "drivers/opc_da/ui/opc_da_channel_dialog.h"

#include "common/busy.h"
#include "common/log/service_message.h"
#include "common/texts.h"
#include "drivers/opc/texts.h"
#include "drivers/opc_da/ui/texts.h"
#include "engine/devices/table/device_table.h"
#include "engine/project/recording/texts.h"
#include "engine/texts.h"
#include "toolkit/dialogs/x_tree_select.h"
#include "toolkit/style/icons.h"
#include "workbench/dialogs/texts.h"
#include "workbench/texts.h"

namespace {

using Column = ItemColumn<OPCChannelInfo>;
using Kind = ItemColumnLook::Kind;

constexpr int ItemNameLength = 200;

enum TreeImage : int {
    BranchImage,
    LeafImage
};

Column ItemIdColumn()
{
    return {{.heading = text::Channel, .width = 400, .setsMarked = false, .isFixed = true},
            [](const OPCChannelInfo& item) { return item.itemId; },
            {}};
}

std::vector<Column> ReadColumns()
{
    return {ItemIdColumn(),
            {{text::TriggerTypeColumn, 60, Kind::Check, 0, {}, false},
             [](const OPCChannelInfo& item) { return item.trigger ? "1" : ""; },
             [](OPCChannelInfo& item, const QString& typed) {
                 item.trigger = !typed.isEmpty();
                 return true;
             }}};
}

std::vector<Column> WriteColumns()
{
    static const QStringList types{"Double R8", "String"};
    return {ItemIdColumn(),
            {{text::GridType, 90, Kind::Choice, 0, types, false},
             [](const OPCChannelInfo& item) { return types[item.TakesText()]; },
             [](OPCChannelInfo& item, const QString& typed) {
                 item.dataType = static_cast<int>(types.indexOf(typed));
                 return true;
             }}};
}

void AddToTree(std::vector<XTreeSelectInfo>& tree, QStringList& itemIds, const OPCBranch& branch)
{
    tree.push_back({.image = BranchImage, .text = branch.name});
    for (const OPCBranch& below : branch.branches)
        AddToTree(tree, itemIds, below);
    tree.push_back({.text = XTreeSelectInfo::EndOfSubGroups});
    for (const OPCBranch::Leaf& leaf : branch.leaves) {
        tree.push_back({.image = LeafImage, .text = leaf.name, .value = itemIds.size()});
        itemIds += leaf.itemId;
    }
    tree.push_back({.text = XTreeSelectInfo::EndOfGroup});
}

} // namespace

OPCChannelDialog::OPCChannelDialog(int deviceIndex, const OPCDeviceSettings& settings, bool isReadOnly)
    : OPCItemDialog("OPC Client channels", isReadOnly), m_deviceIndex(deviceIndex), m_settings(settings)
{
    SetHelpContext(text::TopicOpc.id);
    Build(new OPCItemListOf<OPCChannelInfo>(m_settings.readItems, ReadColumns(), readOnly),
          new OPCItemListOf<OPCChannelInfo>(m_settings.writeItems, WriteColumns(), readOnly), m_settings.scriptFile);
    AddDefinitionsButton("Invalid data definitions", m_settings.invalidData);
    AddButton(IdRename, "Rename item", [this] { RenameItem(); }).SetEnabled(!readOnly);
}

OPCItemListOf<OPCChannelInfo>& OPCChannelDialog::List() const
{
    return static_cast<OPCItemListOf<OPCChannelInfo>&>(VisibleList());
}

QStringList OPCChannelDialog::PickItems(const OPCBranch& root, bool isReplacing) const
{
    std::vector<XTreeSelectInfo> entries;
    QStringList itemIds;
    AddToTree(entries, itemIds, root);
    XTreeSelect tree(GetDevice(m_deviceIndex).name);
    tree.entries = &entries;
    tree.images = {LoadIcon(Icon::Folder), LoadIcon(Icon::Channel)};
    tree.okText = isReplacing ? UiText(text::ReplaceRecord) : UiText("Add");
    if (!isReplacing)
        tree.multiSelectionKeys = {MultiSelectKey::Shift, MultiSelectKey::Control};
    QStringList chosen;
    if (tree.DoModal() != IdOk)
        return chosen;
    for (const XTreeSelectInfo& entry : entries) {
        if (entry.flags == XTreeSelectInfo::Chosen)
            chosen += itemIds.value(entry.value);
    }
    return chosen;
}

void OPCChannelDialog::TakeFromServer(int replacedRow)
{
    if (!m_server)
        m_server = OPCServer::CreateForUser(m_deviceIndex, m_settings.access);
    if (!m_server)
        return ServiceMessage(text::CannotConnectToOpcServer);
    std::optional<OPCBranch> root;
    {
        const WaitCursor waitCursor;
        root = OPCBrowse(*m_server);
    }
    if (!root)
        return ServiceMessage(text::NoOpcItemList);
    root->name = m_settings.access.serverName;
    const QStringList chosen = PickItems(*root, replacedRow >= 0);
    if (chosen.isEmpty())
        return;

    OPCChannels& items = List().Items();
    QStringList known = ItemIdsOf(items);
    if (replacedRow >= 0) {
        const qsizetype row = known.indexOf(chosen.front());
        if (row >= 0 && row != replacedRow)
            return ServiceMessage(text::ItemAlreadyExists);
        items[replacedRow].itemId = chosen.front();
        return List().Fill();
    }
    const std::optional<int> position = items.empty() ? std::optional(0) : AskForPosition();
    if (!position)
        return;
    OPCChannels added;
    for (const QString& itemId : chosen) {
        if (known.contains(itemId))
            continue;
        known += itemId;
        added.push_back({.itemId = itemId});
    }
    List().Insert(*position, added);
}

void OPCChannelDialog::AddManually()
{
    const QString itemId = ShowInputWindow({text::EnterNewItemName, ItemNameLength}).value_or("");
    const std::optional<int> position = itemId.isEmpty() ? std::nullopt : AskForPosition();
    if (position && !ItemIdsOf(List().Items()).contains(itemId))
        List().Insert(*position, {{.itemId = itemId}});
}

void OPCChannelDialog::RenameItem()
{
    List().ApplyListEdits();
    const int row = List().FirstMarkedRow();
    if (row < 0)
        return;
    OPCChannels& items = List().Items();
    const QString itemId =
        ShowInputWindow({text::EnterNewItemName, ItemNameLength, {}, items[row].itemId}).value_or("");
    if (itemId.isEmpty())
        return;
    if (ItemIdsOf(items).contains(itemId, Qt::CaseInsensitive))
        return ServiceMessage(text::ItemAlreadyExists);
    items[row].itemId = itemId;
    List().Fill();
}

QByteArray OPCChannelDialog::FileLine(int row) const
{
    return FormatItemLine(List().Items()[row]);
}

void OPCChannelDialog::InsertFileLines(QByteArrayView text, int position)
{
    List().Insert(position, WithUnknownRows(ParseItemLines(text)));
}

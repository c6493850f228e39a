#include "drivers/opc_ua/ui/opc_ua_tree_select.h"

#include "common/busy.h"
#include "common/format.h"
#include "common/log/log.h"
#include "toolkit/style/icons.h"

#include <algorithm>
#include <ranges>

namespace {

constexpr double MaxAgeMilliseconds = 1000;

enum TreeImage : int {
    ObjectImage,
    VariableImage,
    WritableImage,
    ProtectedImage
};

void TraceReference(const opcua::Reference& reference)
{
    if (TraceLevel() != TraceLevelOff)
        WriteTrace(Format("%s, Node class: %d", reference.node.ToString(), static_cast<int>(reference.nodeClass)),
                   "refDescription");
}

bool IsVariable(const opcua::Reference& reference)
{
    return reference.nodeClass == opcua::NodeClass::Variable;
}

/// Such a node has its place elsewhere, as all that raises alarms, which the server names.
bool IsEventSource(const opcua::Reference& reference)
{
    return reference.type == opcua::HasEventSource || reference.type == opcua::HasNotifier;
}

} // namespace

OPCUATreeSelect::OPCUATreeSelect(opcua::Session& session, bool forWriting)
    : XTreeSelect("OPCUA"), m_session(session), m_forWriting(forWriting)
{
    multiSelectionKeys = {MultiSelectKey::Shift, MultiSelectKey::Control};
    images = {LoadIcon(Icon::Folder), LoadIcon(Icon::Channel), LoadIcon(Icon::Edit), LoadIcon(Icon::Locked)};
}

void OPCUATreeSelect::OnInitDialog()
{
    XTreeSelect::OnInitDialog();
    AddLevels({nullptr, opcua::ObjectsFolder});
    UpdateButtons();
}

void OPCUATreeSelect::OnItemExpanding(QTreeWidgetItem* item)
{
    const auto known = std::ranges::find(m_items, item, &OPCUATreeItemInfo::item);
    if (known != m_items.end())
        AddLevels({item, known->nodeId});
}

void OPCUATreeSelect::AddLevels(const Branch& branch)
{
    const WaitCursor waitCursor;
    WriteTrace(branch.node.ToString(), "Analysing node");
    AddChildren(AddChildren({branch}));
}

std::vector<OPCUATreeSelect::Branch> OPCUATreeSelect::AddChildren(const std::vector<Branch>& branches)
{
    std::vector<opcua::NodeId> nodes;
    std::ranges::transform(branches, std::back_inserter(nodes), &Branch::node);
    std::vector<std::vector<opcua::Reference>> found = opcua::Browse(m_session, nodes, opcua::HierarchicalReferences);

    std::vector<opcua::NodeId> variables;
    for (std::vector<opcua::Reference>& references : found) {
        if (!std::ranges::all_of(references, IsEventSource))
            std::erase_if(references, IsEventSource);
        std::ranges::stable_partition(references, IsVariable);
        std::ranges::transform(references | std::views::filter(IsVariable), std::back_inserter(variables),
                               &opcua::Reference::node);
    }
    const QSet<QString> protectedNodes = m_forWriting ? FindProtected(variables) : QSet<QString>();

    std::vector<Branch> children;
    for (std::size_t index = 0; index < branches.size(); ++index) {
        for (const opcua::Reference& reference : found[index]) {
            TraceReference(reference);
            const bool isProtected = protectedNodes.contains(reference.node.ToString());
            children.push_back({AddNode(branches[index].item, reference, isProtected), reference.node});
        }
    }
    return children;
}

QSet<QString> OPCUATreeSelect::FindProtected(const std::vector<opcua::NodeId>& variables)
{
    constexpr int CurrentWrite = 0x2;
    std::vector<opcua::ReadItem> items;
    for (const opcua::NodeId& node : variables) {
        if (!m_itemsByNode.contains(node.ToString()))
            items.push_back({node, opcua::Attribute::AccessLevel});
    }
    const opcua::ReadAnswer answer = opcua::Read(m_session, items, MaxAgeMilliseconds);
    QSet<QString> found;
    for (std::size_t index = 0; index < answer.values.size(); ++index) {
        const std::optional<float> level = answer.values[index].value.Number();
        if (level && (static_cast<int>(*level) & CurrentWrite) == 0)
            found.insert(items[index].node.ToString());
    }
    return found;
}

/// A node appears once, where it was found first.
QTreeWidgetItem* OPCUATreeSelect::AddNode(QTreeWidgetItem* parent, const opcua::Reference& reference, bool isProtected)
{
    QTreeWidgetItem*& item = m_itemsByNode[reference.node.ToString()];
    if (item)
        return item;
    const bool isVariable = IsVariable(reference);
    int image = isVariable ? VariableImage : ObjectImage;
    if (isVariable && m_forWriting)
        image = isProtected ? ProtectedImage : WritableImage;
    item = Tree().InsertItemImage(reference.browseName.name, image, image, parent);
    XTreeCtrl::SetItemBold(item, !isVariable);
    m_items.push_back({reference.node, reference.browseName.namespaceIndex, item, isVariable});
    leaves.push_back({item, static_cast<int>(m_items.size()) - 1, isVariable});
    return item;
}

void OPCUATreeSelect::OnOK()
{
    const WaitCursor waitCursor;
    m_chosen.clear();
    std::vector<opcua::ReadItem> items;
    for (const OPCUATreeItemInfo& known : m_items) {
        if (!known.item->isSelected())
            continue;
        m_chosen.push_back(known);
        m_chosen.back().path = XTreeCtrl::GetItemPath(known.item, '\\', true);
        items.push_back({known.nodeId});
    }
    const opcua::ReadAnswer answer = opcua::Read(m_session, items, MaxAgeMilliseconds);
    for (std::size_t index = 0; index < answer.values.size(); ++index) {
        const opcua::Value& value = answer.values[index].value;
        m_chosen[index].isArray = value.isArray;
        // Of other types the elements are no numbers, and one place is enough to say so.
        const bool hasNumbers = value.type <= opcua::ValueType::Double;
        m_chosen[index].arrayLength = value.isArray && hasNumbers ? value.count : value.isArray;
    }
    XTreeSelect::OnOK();
}

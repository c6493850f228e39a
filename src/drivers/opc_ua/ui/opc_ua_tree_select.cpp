#include "drivers/opc_ua/ui/opc_ua_tree_select.h"

#include "common/busy.h"
#include "common/format.h"
#include "common/log/log.h"
#include "toolkit/style/icons.h"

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

void TraceReferenceType(const opcua::NodeId& type)
{
    const std::pair<const opcua::NodeId&, const char*> names[] = {
        {opcua::Organizes, "Organizes"},
        {opcua::HierarchicalReferences, "HierarchicalReferences"},
        {opcua::HasChild, "HasChild"},
        {opcua::HasComponent, "HasComponent"},
    };
    for (const auto& [known, name] : names) {
        if (known == type)
            WriteTrace(Format("Setting ReferenceTypeId_%s", name));
    }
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
    AddLevels({nullptr, opcua::ObjectsFolder}, {opcua::Organizes});
    UpdateButtons();
}

void OPCUATreeSelect::OnItemExpanding(QTreeWidgetItem* item)
{
    const auto known = std::ranges::find(m_items, item, &OPCUATreeItemInfo::item);
    if (known != m_items.end())
        AddLevels({item, known->nodeId}, {opcua::Organizes, opcua::HierarchicalReferences, opcua::HasChild});
}

void OPCUATreeSelect::AddLevels(const Branch& branch, std::initializer_list<opcua::NodeId> referenceTypes)
{
    const WaitCursor waitCursor;
    WriteTrace(branch.node.ToString(), "Analysing node");
    const std::vector<Branch> children = AddChildren({branch}, referenceTypes);
    AddChildren(children, {opcua::HasChild, opcua::HasComponent, opcua::HierarchicalReferences}, true);
    AddChildren(children, {opcua::Organizes, opcua::HierarchicalReferences, opcua::HasChild});
}

std::vector<OPCUATreeSelect::Branch> OPCUATreeSelect::AddChildren(const std::vector<Branch>& branches,
                                                                  std::initializer_list<opcua::NodeId> referenceTypes,
                                                                  bool variablesOnly)
{
    std::vector<std::vector<opcua::Reference>> found(branches.size());
    for (const opcua::NodeId& type : referenceTypes) {
        std::vector<std::size_t> empty;
        std::vector<opcua::NodeId> nodes;
        for (std::size_t index = 0; index < branches.size(); ++index) {
            if (found[index].empty()) {
                empty.push_back(index);
                nodes.push_back(branches[index].node);
            }
        }
        if (nodes.empty())
            break;
        TraceReferenceType(type);
        std::vector<std::vector<opcua::Reference>> references = opcua::Browse(m_session, nodes, type);
        for (std::size_t index = 0; index < empty.size(); ++index)
            found[empty[index]] = std::move(references[index]);
    }

    std::vector<opcua::NodeId> variables;
    for (std::vector<opcua::Reference>& references : found) {
        if (variablesOnly)
            std::erase_if(references, [](const auto& each) { return each.nodeClass != opcua::NodeClass::Variable; });
        for (const opcua::Reference& reference : references) {
            if (reference.nodeClass == opcua::NodeClass::Variable)
                variables.push_back(reference.node);
        }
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
    const bool isVariable = reference.nodeClass == opcua::NodeClass::Variable;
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

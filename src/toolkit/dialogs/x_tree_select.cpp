#include "toolkit/dialogs/x_tree_select.h"

namespace {

constexpr QSize DialogSize{400, 560};

} // namespace

class XTreeSelect::XTreeSelectCtrl : public XTreeCtrl {
public:
    explicit XTreeSelectCtrl(XTreeSelect& owner) : m_owner(owner) {}

protected:
    void OnCheckChanged(QTreeWidgetItem*, QTreeWidgetItem*) override { m_owner.UpdateButtons(); }

private:
    XTreeSelect& m_owner;
};

XTreeSelect::XTreeSelect(const UiText& caption, QWidget* parent)
    : XDialog(caption, parent), m_tree(new XTreeSelectCtrl(*this))
{
    SetInitialSize(DialogSize.width(), DialogSize.height());
    Body().Add(IdTree, m_tree);
    OkButton()->setText("Select");
    m_secondButton = AddButton(
        IdSecondButton, {}, [this] { Finish(SecondButtonResult); }, ButtonPlace::Main);

    connect(m_tree, &QTreeWidget::itemDoubleClicked, SignalContext(), [this](const QTreeWidgetItem* item) {
        if (FindLeaf(item) && item->childCount() == 0 && OkButton()->isEnabled())
            OnOK();
    });
    // Qt lays the branch out and paints it only later, so the first hook is in time to fill it.
    connect(m_tree, &QTreeWidget::itemExpanded, SignalContext(), [this](QTreeWidgetItem* item) {
        OnItemExpanding(item);
        OnItemExpanded(item);
    });
}

void XTreeSelect::UpdateButtons()
{
    const bool possible = std::ranges::any_of(leaves, [this](const Leaf& leaf) {
        return IsChosen(leaf) && (checkBoxes || leaf.acceptWithChildren || leaf.item->childCount() == 0);
    });
    OkButton()->setEnabled(possible);
    m_secondButton->setEnabled(possible);
}

void XTreeSelect::OnInitDialog()
{
    m_tree->SetImageList(images);
    m_tree->ShowCheckBoxes(checkBoxes);
    m_tree->multiSelectionKeys = multiSelectionKeys;
    if (!okText.isEmpty())
        OkButton()->setText(okText);
    m_secondButton.SetVisible(!secondButtonText.isEmpty())->setText(secondButtonText);
    if (entries)
        BuildTree();
    UpdateButtons();
}

void XTreeSelect::OnOK()
{
    Finish(IdOk);
}

const XTreeSelect::Leaf* XTreeSelect::FindLeaf(const QTreeWidgetItem* item) const
{
    const auto found = std::ranges::find(leaves, item, &Leaf::item);
    return found == leaves.end() ? nullptr : &*found;
}

void XTreeSelect::BuildTree()
{
    leaves.clear();
    QTreeWidgetItem* group = nullptr;
    bool inLeaves = false;
    for (int position = 0; position < std::ssize(*entries); ++position) {
        const XTreeSelectInfo& entry = (*entries)[position];
        if (entry.text == XTreeSelectInfo::EndOfGroup) {
            if (!group)
                return;
            group = group->parent();
            inLeaves = false;
        } else if (!inLeaves && entry.text == XTreeSelectInfo::EndOfSubGroups) {
            inLeaves = true;
        } else if (QTreeWidgetItem* item = m_tree->InsertItemImage(entry.text, entry.image, entry.image, group);
                   inLeaves) {
            leaves.push_back({item, position});
        } else {
            XTreeCtrl::SetItemBold(item, true);
            group = item;
        }
    }
}

bool XTreeSelect::IsChosen(const Leaf& leaf) const
{
    return checkBoxes ? XTreeCtrl::GetCheckState(leaf.item) == TreeCheck::Checked : leaf.item->isSelected();
}

void XTreeSelect::Finish(int code)
{
    if (!SaveFields() || !OnValidate())
        return;
    const Leaf* current = FindLeaf(m_tree->currentItem());
    index = current ? current->listIndex : -1;
    selectedCount = 0;
    for (const Leaf& leaf : leaves) {
        if (!IsChosen(leaf))
            continue;
        ++selectedCount;
        if (entries && leaf.listIndex >= 0 && leaf.listIndex < std::ssize(*entries))
            (*entries)[leaf.listIndex].flags = XTreeSelectInfo::Chosen;
    }
    EndDialog(code);
}

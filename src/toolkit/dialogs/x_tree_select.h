#pragma once

#include "toolkit/dialogs/x_dialog.h"
#include "toolkit/trees/x_tree_ctrl.h"

#include <any>
#include <cstdint>
#include <vector>

/// One entry of a nested list written flat. The list is: groups, EndOfSubGroups, leaves, EndOfGroup; and a group is its
/// name followed by the same.
struct XTreeSelectInfo {
    static constexpr const char* EndOfSubGroups = "#~EOS";
    static constexpr const char* EndOfGroup = "#~EOF";
    static constexpr int Chosen = 1;

    int image = 0;
    QString text;
    std::int64_t value = 0;
    QString secondText;
    std::any data;
    /// Set to Chosen by the dialog.
    int flags = 0;
};

/// Lets the user choose leaves of a tree. Set the fields, then DoModal: IdOk, SecondButtonResult or IdCancel.
class XTreeSelect : public XDialog {
public:
    static constexpr int SecondButtonResult = 100;
    static constexpr int IdTree = 3016;
    static constexpr int IdSecondButton = 2670;

    explicit XTreeSelect(const UiText& caption = {}, QWidget* parent = nullptr);

    /// The caller's list; the dialog writes only the flags.
    std::vector<XTreeSelectInfo>* entries = nullptr;
    Flags<MultiSelectKey> multiSelectionKeys;
    /// Empty keeps "Select".
    UiText okText;
    /// Empty: no second button.
    UiText secondButtonText;
    QList<QIcon> images;
    /// The choice is then the ticked leaves instead of the highlighted ones.
    bool checkBoxes = false;

    /// The list index of the current item, -1 if it is no leaf.
    int index = -1;
    int selectedCount = 0;

protected:
    struct Leaf {
        QTreeWidgetItem* item = nullptr;
        int listIndex = 0;
        bool acceptWithChildren = false;
    };

    virtual void UpdateButtons();
    /// Around the opening of a branch. To be asked for a branch without children, set its child indicator policy.
    virtual void OnItemExpanding(QTreeWidgetItem* /*item*/) {}
    virtual void OnItemExpanded(QTreeWidgetItem* /*item*/) {}

    void OnInitDialog() override;
    void OnOK() override;

    XTreeCtrl& Tree() const { return *m_tree; }
    const Leaf* FindLeaf(const QTreeWidgetItem* item) const;

    /// Derived dialogs that add or delete items keep it up to date.
    std::vector<Leaf> leaves;

private:
    class XTreeSelectCtrl;

    void BuildTree();
    bool IsChosen(const Leaf& leaf) const;
    void Finish(int code);

    XTreeCtrl* m_tree;
    Field<XButton> m_secondButton;
};

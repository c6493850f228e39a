#pragma once

#include "drivers/opc_ua/client/session.h"
#include "toolkit/dialogs/x_tree_select.h"

#include <QHash>
#include <QSet>

/// A node in the tree.
struct OPCUATreeItemInfo {
    opcua::NodeId nodeId;
    int namespaceIndex = 0; ///< Of its name.
    QTreeWidgetItem* item = nullptr;
    bool isVariable = false;
    // Of a chosen one.
    QString path = {}; ///< The names from the Objects folder down, separated by '\'.
    bool isArray = false;
    int arrayLength = 0;
};

/// Lets the user choose nodes from the tree of a server, which is asked as branches open. GUI thread.
class OPCUATreeSelect : public XTreeSelect {
public:
    /// `forWriting` marks the variables that the server keeps from being written.
    OPCUATreeSelect(opcua::Session& session, bool forWriting);

    /// After IdOk; not empty.
    const std::vector<OPCUATreeItemInfo>& Chosen() const { return m_chosen; }

protected:
    void OnInitDialog() override;
    void OnItemExpanding(QTreeWidgetItem* item) override;
    void OnOK() override;

private:
    struct Branch {
        QTreeWidgetItem* item;
        opcua::NodeId node;
    };

    /// Gives the children of all branches, for each its variables first.
    std::vector<Branch> AddChildren(const std::vector<Branch>& branches);
    /// The children and their own children.
    void AddLevels(const Branch& branch);
    QTreeWidgetItem* AddNode(QTreeWidgetItem* parent, const opcua::Reference& reference, bool isProtected);
    /// Those of the variables that cannot be written.
    QSet<QString> FindProtected(const std::vector<opcua::NodeId>& variables);

    opcua::Session& m_session;
    const bool m_forWriting;
    std::vector<OPCUATreeItemInfo> m_items;
    QHash<QString, QTreeWidgetItem*> m_itemsByNode;
    std::vector<OPCUATreeItemInfo> m_chosen;
};

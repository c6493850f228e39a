#include "engine/project/model/project.h"
#include "toolkit/dialogs/x_dialog.h"
#include "workbench/groups/group_manager.h"

namespace {

class DialogGroupSelection : public XDialog {
public:
    explicit DialogGroupSelection(CProject& project)
        : XDialog("Channel selection"), m_tree(new GroupManager(project, GroupTreeKind::Selecting))
    {
        Body().Add(IdTree, m_tree);
        m_tree->Fill();
        SetInitialSize(Width, Height);
    }

    const GroupManager& Tree() const { return *m_tree; }

private:
    static constexpr int IdTree = 100;
    static constexpr int Width = 360;
    static constexpr int Height = 460;

    GroupManager* m_tree;
};

} // namespace

std::vector<std::uint8_t> SelectChannelsByGroup(CProject& project)
{
    DialogGroupSelection dialog(project);
    const bool confirmed = dialog.DoModal() == IdOk;
    std::vector<std::uint8_t> chosen(project.channels.Count());
    if (confirmed) {
        for (const int position : dialog.Tree().GetSelectedChannels())
            chosen[position] = 1;
    }
    return chosen;
}

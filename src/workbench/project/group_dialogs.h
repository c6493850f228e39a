#pragma once

#include "engine/project/model/settings/display_settings.h"
#include "toolkit/dialogs/x_dialog.h"
#include "workbench/groups/group_manager.h"

/// "Group management". Labels and width class change in the project at once; Cancel takes back only the labels.
class GMDialog : public XDialog {
public:
    static constexpr int IdTree = 10;
    static constexpr int IdWidth = 3026;
    static constexpr int IdSlider = 4227;
    static constexpr int IdDevice = 3214;
    static constexpr int IdChannel = 3018;
    static constexpr int IdTag = 3638;
    static constexpr int IdComment = 2720;

    /// For selecting, the dialog has no width options and leaves the groups as they are.
    explicit GMDialog(CProject& project, GroupTreeKind use = GroupTreeKind::Editing, QWidget* parent = nullptr);

    GroupManager& Tree() { return *m_tree; }

    bool changed = false;

protected:
    void OnOK() override;
    void OnCancel() override;

private:
    void AddLabelOptions(Form form);
    void AddWidthOptions(Form form);
    int ChosenWidth() const;

    GroupManagerSettings& m_settings;
    Flags<GroupLabel> m_savedLabels;
    GroupManager* m_tree;
    QSlider* m_slider = nullptr; ///< null without width options
};

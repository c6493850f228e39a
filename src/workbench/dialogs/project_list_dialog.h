#pragma once

#include "engine/acquisition/manager/project_list.h"
#include "toolkit/dialogs/x_dialog.h"

class XListCtrl;

/// Edits a project list and saves it.
class DialogProjectList : public XDialog {
public:
    static constexpr int IdList = 4049;
    static constexpr int IdAdd = 3512;
    static constexpr int IdDelete = 3279;

    explicit DialogProjectList(ProjectList list = {}, QWidget* parent = nullptr);

protected:
    void OnOK() override;

private:
    class PL_ListCtrl;

    void RefreshList();
    void OnAddProjects();
    void OnDeleteProjects();
    std::optional<std::size_t> AskInsertPosition() const;
    bool SaveOrDeleteFile() const;

    ProjectList m_projects;
    XListCtrl* m_list;
};

/// The command "Manage project lists...".
void ManageProjectLists();

#pragma once

#include "engine/project/model/settings/project_settings.h"
#include "toolkit/dialogs/x_property_sheet.h"

class CProject;

/// The definition of one user column. It edits a copy, which the caller takes after OK.
class DialogUserColumns : public XDialog {
public:
    enum : int {
        IdHeader = 101,
        IdType,
        IdLength,
        IdItems
    };

    DialogUserColumns(const UserColumnDef& shown, bool headerLocked);

    UserColumnDef definition;
};

struct ColumnPageRules {
    bool readOnly = false;
    bool userColumnsLocked = false;
    bool headersLocked = false;
    bool savingColumnsUsable = false; ///< "ST" and "STV"
};

/// Which columns the configuration grid shows, how wide and where.
class DialogProjectColumns : public XPropertyPage {
public:
    enum : int {
        IdList = 121,
        IdWidth,
        IdPosition,
        IdOptions
    };

    DialogProjectColumns(const CProject& project, ProjectSettings& settings, const ColumnPageRules& rules,
                         std::optional<ConfigColumn> initialColumn);

protected:
    void OnInitDialog() override;

private:
    class PCListCtrl;

    ColumnLayoutEntry& EntryOf(ConfigColumn column) { return m_settings.columns.at(static_cast<int>(column)); }
    std::optional<ConfigColumn> GetSelectedColumn() const;
    bool MayToggle(ConfigColumn column) const;
    void FillColumnList();
    void UpdateControls();
    void OnWidthTyped();
    void OnPositionChosen();
    void OnOptions();

    const CProject& m_project;
    ProjectSettings& m_settings;
    ColumnPageRules m_rules;
    std::optional<ConfigColumn> m_initialColumn;
    /// The column that each row shows.
    std::vector<ConfigColumn> m_order;
    PCListCtrl* m_list;
    XEdit* m_width;
    XComboBox* m_position;
};

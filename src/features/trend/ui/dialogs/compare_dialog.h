#pragma once

#include "engine/project/model/settings/display_settings.h"
#include "features/trend/paint/state/graph_state.h"
#include "toolkit/dialogs/x_dialog.h"

#include <array>

class QButtonGroup;
class QGridLayout;
class QRadioButton;

/// Which files a comparison window shows, and the project's reference file. It edits copies, to be read after IdOk.
class CompareDialog : public XDialog {
public:
    static constexpr int RowCount = 10;
    // Of the first row; those of the others follow.
    static constexpr int IdFileName = 3562;
    static constexpr int IdDisplay = 3572;
    static constexpr int IdCursor = 3374;

    static constexpr int IdScrollBar = 3179;
    static constexpr int IdReferenceName = 3585;
    static constexpr int IdNewReference = 3583;

    explicit CompareDialog(const GraphState& state);

    std::vector<GraphicCompareInfo> compareFiles;
    int compareCursorFile;
    ReferenceFile reference;

private:
    struct Row {
        XStatic* number;
        XStatic* name;
        QCheckBox* display;
        QRadioButton* cursor;
    };

    void AddRows();
    void AddRow(QGridLayout& grid, int index);
    void FillRows();
    void ChooseReferenceFile();

    CProject& m_project;
    std::array<Row, RowCount> m_rows{};
    int m_firstRow = 0;
    XStatic* m_referenceName = nullptr;
};

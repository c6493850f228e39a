#include "features/trend/ui/dialogs/compare_dialog.h"

#include "common/format.h"
#include "engine/project/file/file_names.h"
#include "engine/project/model/project.h"
#include "engine/project/model/project_locks.h"
#include "engine/project/model/state/auto_file_state.h"
#include "toolkit/controls/window_helpers.h"

#include <QGridLayout>
#include <QRadioButton>
#include <QScrollBar>

namespace {

constexpr int IdReferenceColor = 3205;
constexpr int IdShowReference = 3582;
constexpr int NameWidth = 240;

enum Column {
    NumberColumn,
    NameColumn,
    DisplayColumn,
    CursorColumn,
    ScrollColumn
};

} // namespace

CompareDialog::CompareDialog(const GraphState& state)
    : XDialog("Comparison settings"), compareFiles(state.compareFiles), compareCursorFile(state.compareCursorFile),
      reference(state.project.settings.referenceFile), m_project(state.project)
{
    AddRows();
    Form group = Body().Group("Reference file:");
    m_referenceName = group.Display(IdReferenceName, "File:");
    group.Colour(IdReferenceColor, "Color:", reference.color);
    Form row = group.Row();
    row.Check(IdShowReference, "Display reference file", reference.shown);
    row.Stretch();
    row.Button(IdNewReference, "New reference file", [this] { ChooseReferenceFile(); });
    FillRows();
}

void CompareDialog::AddRows()
{
    auto* grid = new QGridLayout(Body().Add(NoId, new QWidget));
    grid->addWidget(new XStatic("File:"), 0, NameColumn);
    grid->addWidget(new XStatic("Display:"), 0, DisplayColumn);
    grid->addWidget(new XStatic("Cursor:"), 0, CursorColumn);
    grid->setColumnMinimumWidth(NameColumn, NameWidth);
    grid->setColumnStretch(NameColumn, 1);
    for (int index = 0; index < RowCount; ++index)
        AddRow(*grid, index);

    auto* bar = new QScrollBar(Qt::Vertical);
    SetControlId(*bar, IdScrollBar);
    grid->addWidget(bar, 1, ScrollColumn, RowCount, 1);
    SetScrollBarInfo(*bar, 0, static_cast<int>(compareFiles.size()) - 1, 0, RowCount);
    bar->setVisible(compareFiles.size() > RowCount);
    connect(bar, &QScrollBar::valueChanged, SignalContext(), [this](int position) {
        m_firstRow = position;
        FillRows();
    });
}

void CompareDialog::AddRow(QGridLayout& grid, int index)
{
    const Row& row = m_rows[index] = {new XStatic, new XStatic, new QCheckBox, new QRadioButton};
    SetControlId(*row.name, IdFileName + index);
    SetControlId(*row.display, IdDisplay + index);
    SetControlId(*row.cursor, IdCursor + index);
    row.cursor->setAutoExclusive(false); // The chosen file may be scrolled out of sight.
    grid.addWidget(row.number, index + 1, NumberColumn);
    grid.addWidget(row.name, index + 1, NameColumn);
    grid.addWidget(row.display, index + 1, DisplayColumn, Qt::AlignCenter);
    grid.addWidget(row.cursor, index + 1, CursorColumn, Qt::AlignCenter);
    connect(row.display, &QCheckBox::clicked, SignalContext(),
            [this, index](bool shown) { compareFiles[m_firstRow + index].shown = shown; });
    connect(row.cursor, &QRadioButton::clicked, SignalContext(), [this, index] {
        compareCursorFile = m_firstRow + index;
        FillRows();
    });
}

void CompareDialog::FillRows()
{
    int file = m_firstRow;
    for (const Row& row : m_rows) {
        const bool used = file < std::ssize(compareFiles);
        for (QWidget* control : std::initializer_list<QWidget*>{row.number, row.name, row.display, row.cursor})
            control->setVisible(used);
        if (used) {
            row.number->setText(Format("%d:", file + 1));
            row.name->setText(GetFileTitleAfterTilde(compareFiles[file].fileName, false));
            row.display->setChecked(compareFiles[file].shown);
            row.cursor->setChecked(file == compareCursorFile);
        }
        ++file;
    }
    m_referenceName->setText(GetFileTitleAfterTilde(reference.name, false));
}

void CompareDialog::ChooseReferenceFile()
{
    QStringList names;
    QStringList paths;
    {
        const std::scoped_lock lock(AutoFileListLock());
        for (const AFInfo& file : m_project.autoFiles.list) {
            names << file.name;
            paths << file.path;
        }
    }
    reference.name = paths.value(RunSelectionWindow(names), reference.name);
    FillRows();
}

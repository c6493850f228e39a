#include "features/plc_editor/ui/plc_settings_dialog.h"

#include "features/plc_editor/operand_syntax.h"
#include "features/plc_editor/texts.h"
#include "workbench/texts.h"

namespace {

constexpr int IdGridX = 2786;
constexpr int IdGridY = 2789;
constexpr int IdModuleName = 2759;
constexpr int IdSteps = 4294;
constexpr int GridSteps[] = {1, 5, 10, 15, 20, 25, 30, 40, 50};

/// Shows the last step that is not above the grid.
void AddGrid(Form& form, int id, const char* label, int& grid)
{
    std::vector<ChoiceItem> items;
    int shown = GridSteps[0];
    for (const int offered : GridSteps) {
        items.emplace_back(QString::number(offered), offered);
        shown = offered <= grid ? offered : shown;
    }
    grid = shown;
    form.ChoiceOfValues(id, label, grid, items).Unit("Pixel");
}

} // namespace

DialogPLCESettings::DialogPLCESettings(int x, int y, const QString& name, const QString& steps)
    : XDialog("Editor settings"), gridX(x), gridY(y), moduleName(name), moduleSteps(steps)
{
    SetHelpContext(text::PlcEditorTopic.id);
    Form grid = Body().Group("Snap grid:").Row();
    AddGrid(grid, IdGridX, "X:", gridX);
    AddGrid(grid, IdGridY, "Y:", gridY);
    Form module = Body().Group("Modul settings:");
    module.Edit(IdModuleName, "Module name:", moduleName);
    const Field<XEdit> stepList = module.Edit(IdSteps, "Steps:", moduleSteps);
    stepList.Check([stepList] { return IsStepList(stepList->text()); }, text::InvalidInput);
}

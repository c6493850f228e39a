#include "features/screens/ui/dialogs/tool_bar_script_dialog.h"

#include "common/format.h"
#include "engine/settings/files/file_selection.h"
#include "engine/settings/program/base_config_info.h"
#include "toolkit/forms/form_table.h"

namespace {

constexpr int PathLength = 260;
constexpr int DialogWidth = 760;

struct RowIds {
    int script;
    int browseScript;
    int picture;
    int browsePicture;
};

constexpr std::array<RowIds, UserToolbarSettings::ButtonCount> Rows{{{3932, 3942, 3196, 3944},
                                                                     {3933, 3943, 3198, 3946},
                                                                     {3934, 3945, 3200, 3948},
                                                                     {3935, 3947, 3202, 3950},
                                                                     {3936, 3949, 3203, 3952},
                                                                     {3937, 3951, 3204, 3954},
                                                                     {3938, 3953, 3205, 3956},
                                                                     {3939, 3955, 3206, 3958},
                                                                     {3940, 3957, 3207, 3960},
                                                                     {3941, 3959, 3208, 3961}}};

void AddFile(Form cell, int id, int browseId, QString& file, QString (*select)())
{
    const Field<XEdit> edit = cell.Edit(id, {}, file).MaxLength(PathLength);
    cell.Beside(edit).BrowseButton(browseId, [edit, select] {
        if (const QString chosen = select(); !chosen.isEmpty())
            edit->setText(chosen);
    });
}

} // namespace

DialogCTScript::DialogCTScript(UserToolbarSettings& settings) : XDialog("Script settings for customized toolbar")
{
    FormTable table(*this, Body(), {"Script", "File", "Bitmap"});
    for (int row = 0; row < UserToolbarSettings::ButtonCount; ++row) {
        table.Cell(row, 0).Label(Format("%d:", row + 1));
        AddFile(table.Cell(row, 1), Rows[row].script, Rows[row].browseScript, settings.scripts[row], SelectScriptFile);
        AddFile(table.Cell(row, 2), Rows[row].picture, Rows[row].browsePicture, settings.images[row], SelectImageFile);
    }
    SetInitialSize(DialogWidth);
}

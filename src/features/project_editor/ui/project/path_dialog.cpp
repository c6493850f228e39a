#include "features/project_editor/ui/project/path_dialog.h"

#include "engine/project/dataops/copying/target_choice.h"
#include "engine/settings/texts.h"
#include "features/project_editor/ui/math/math_editors.h"
#include "features/project_editor/ui/project/texts.h"
#include "workbench/dialogs/settings_controls.h"

namespace {

Field<XEdit> LimitToStoredLength(Field<XEdit> edit)
{
    constexpr int MaxLength = 260;
    return edit.Check([edit] { return edit->text().size() <= MaxLength; }, "Please enter no more than 260 characters.");
}

} // namespace

PathDialog::PathDialog(ProjectSettings& settings, bool readOnly)
    : XDialog("Path settings", nullptr, DialogButtons::OkCancelHelp)
{
    SetHelpContext(text::ProjectPathsTopic.id);
    SetInitialSize(560);
    Form form = Body().Column().EnabledIf([readOnly] { return !readOnly; });

    Form functions = form.Group("User function file:");
    const auto functionFile =
        LimitToStoredLength(AddPathField(functions, IdFunctionFile, IdBrowseFunctions, {}, settings.functionFile,
                                         [] { return SelectFunctionFile(text::SelectCaption); }));
    functions.Row().Button(IdEditFunctions, "Edit functions",
                           [functionFile] { OpenFunctionEditor(functionFile->text()); });

    Form polynomials = form.Group("Polynomial file:");
    const auto polynomialFile = LimitToStoredLength(
        AddPathField(polynomials, IdPolynomialFile, IdBrowsePolynomials, {}, settings.polynomialFile,
                     [] { return SelectPolynomialFile(text::SelectCaption); }));
    polynomials.Row().Button(IdEditPolynomials, "Edit polynomials",
                             [polynomialFile] { OpenPolynomialEditor(polynomialFile->text()); });

    Form additional = form.Group("Filename for additional data saving:").Row();
    const auto active = additional.Check(IdAdditionalActive, "Active", settings.secondCopy.enabled);
    const auto file = additional.Edit(IdAdditionalFile, {}, settings.secondCopy.path).EnabledIf(active);
    file.Check([active, file] { return !active->isChecked() || !file->text().trimmed().isEmpty(); },
               "Please enter a folder or a file name for the additional data saving.");
    additional.BrowseButton(IdBrowseAdditional, [file] {
        if (const QString chosen = SelectProjectFileToSave(); !chosen.isEmpty())
            file->setText(chosen);
    });
}

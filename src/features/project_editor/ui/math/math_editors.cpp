#include "features/project_editor/ui/math/math_editors.h"

#include "common/system/program_folders.h"
#include "engine/project/model/texts.h"
#include "features/project_editor/ui/math/function_dialog.h"
#include "features/project_editor/ui/math/polynom_dialog.h"
#include "features/project_editor/ui/math/texts.h"
#include "toolkit/menus/command_ids.h"
#include "toolkit/menus/command_registry.h"

namespace {

QString SelectTableFile(Text title, Text description, const QString& extension, const PromptText& okLabel)
{
    return ChooseFile({.title = title,
                       .startFolder = GetProgramFolders().math,
                       .description = description,
                       .pattern = "*." + extension,
                       .defaultExtension = extension,
                       .okLabel = okLabel});
}

} // namespace

QString SelectPolynomialFile(const PromptText& okLabel)
{
    return SelectTableFile(text::ChoosePolynomialFileTitle, text::PolynomialsFilter, "pol", okLabel);
}

QString SelectFunctionFile(const PromptText& okLabel)
{
    return SelectTableFile(text::ChooseFunctionFileTitle, text::UserFunctionsFilter, "mat", okLabel);
}

void OpenPolynomialEditor(const std::optional<QString>& path)
{
    if (const QString file = path ? *path : SelectPolynomialFile(); path || !file.isEmpty())
        PolynomDialog().Edit(file);
}

void OpenFunctionEditor(const std::optional<QString>& path)
{
    if (const QString file = path ? *path : SelectFunctionFile(); path || !file.isEmpty())
        FunctionDialog().Edit(file);
}

void RegisterMathEditors()
{
    CommandSet& commands = TheCommandRegistry().Application();
    commands.Handle(Cmd::Polynomials, [] { OpenPolynomialEditor(); });
    commands.Handle(Cmd::UserFunctions, [] { OpenFunctionEditor(); });
}

#include "features/user_admin/ui/users/rights_output.h"

#include "common/connector.h"
#include "common/files/file_content.h"
#include "common/files/texts.h"
#include "common/prompts.h"
#include "common/strings/exported_text.h"
#include "common/system/program_folders.h"
#include "common/texts.h"
#include "features/user_admin/ui/users/rights_printout.h"
#include "toolkit/frames/frame_host.h"
#include "toolkit/lists/texts.h"
#include "toolkit/printing/print_document.h"
#include "workbench/texts.h"

namespace {

std::optional<RightsScope> AskScope()
{
    switch (ShowRequestDialog3(text::ZelkMessage, "Export of only users / user settings / all information", "Users",
                               "Settings", text::All)) {
    case REQ_YES:
        return RightsScope::UsersOnly;
    case REQ_ALTERNATIVE:
        return RightsScope::Settings;
    case REQ_NO:
        return RightsScope::All;
    default:
        return std::nullopt;
    }
}

} // namespace

void ExportRights(const RightsSelection& selection)
{
    const std::optional<RightsScope> scope = AskScope();
    if (!scope || selection.IsEmpty())
        return;
    const QString path = ChooseFile({.kind = FilePrompt::Kind::Save,
                                     .title = text::SelectExportFile,
                                     .startFolder = GetProgramFolders().exports,
                                     .description = text::ExportFiles,
                                     .pattern = "*.csv",
                                     .defaultExtension = "csv",
                                     .initialName = "zelkusers.csv"});
    if (!path.isEmpty() && !WriteWholeFile(path, ToExportedText(FormatRightsExport(selection, *scope))))
        ShowMessage(text::CannotWriteFile);
}

void PrintRights(const RightsSelection& selection, PageLayoutPtr& layout)
{
    const std::optional<RightsScope> scope = AskScope();
    if (!scope || !GetLayoutSelection(layout, {.singleFrameOnly = true}) || selection.IsEmpty())
        return;
    FrameHost& host = Connected<FrameHost>();
    RightsPrintout printout(selection, *scope, [&host](int page, int total) {
        if (page == 1)
            host.ShowStatusProgress(total);
        host.SetStatusProgress(page);
    });
    PrintDocument({.name = printout.DocumentName(), .layout = layout.get()}, printout, MakePrintScope(nullptr));
    host.HideStatusProgress();
}

#include "features/export/ui/automation/automation_sheet.h"

#include "engine/project/file/sections/sections.h"
#include "features/export/texts.h"

namespace {

constexpr AutomationFlags ExportSwitches{AUTOMATION_EXPORT_AT_STOP, AUTOMATION_EXPORT_AT_AUTOFILE,
                                         AUTOMATION_EXPORT_EACH_SCAN};

// Settings are compared in their stored form, which has no run state.

QByteArray StoredExports(const AutomationSettings& settings)
{
    SectionWriter out;
    WriteAutomation(out, {.flags = settings.flags & ExportSwitches, .autoExport = settings.autoExport});
    return out.TakeBytes();
}

QByteArray StoredPrintouts(AutomationSettings settings)
{
    SectionWriter out;
    settings.flags.Clear(ExportSwitches);
    out.Fields(settings.flags);
    WriteAutomaticPrints(out, settings);
    return out.TakeBytes();
}

} // namespace

AutomationSheet::AutomationSheet(const SettingsAccess& access, AutomationSettings& settings,
                                 std::vector<CVImageExportInfo>& images)
    : XPropertySheet(text::Automation)
{
    SetHelpContext(text::AutomationTopic.id);
    MakePage<DialogAutomationPrint>(access, settings);
    MakePage<DialogAutomationExport>(settings, images);
    MakePage<DialogAutomationScripts>(settings.scripts);
}

std::optional<AutomationResult> RunAutomationSheet(const SettingsAccess& access, std::vector<CVImageExportInfo>& images)
{
    AutomationSettings& stored = access.edited.settings.automation;
    AutomationSettings settings = stored;
    std::vector<CVImageExportInfo> editedImages = images;
    if (AutomationSheet(access, settings, editedImages).DoModal() != IdOk)
        return std::nullopt;

    const bool sameImages =
        std::ranges::equal(images, editedImages, {}, &CVImageExportInfo::settings, &CVImageExportInfo::settings);
    const AutomationResult result{.exportModified = !sameImages || StoredExports(settings) != StoredExports(stored),
                                  .printModified = StoredPrintouts(settings) != StoredPrintouts(stored)};
    stored = std::move(settings);
    images = std::move(editedImages);
    return result;
}

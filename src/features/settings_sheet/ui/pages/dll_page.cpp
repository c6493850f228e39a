#include "features/settings_sheet/ui/pages/pages.h"

#include "common/files/crc_trailer.h"
#include "common/format.h"
#include "common/texts.h"
#include "engine/acquisition/engine/zel.h"
#include "engine/settings/files/file_selection.h"
#include "engine/settings/program/config_file.h"
#include "engine/settings/program/settings.h"
#include "features/settings_sheet/ui/config_sheet.h"
#include "features/settings_sheet/ui/dll_dialogs.h"
#include "features/settings_sheet/ui/page_controls.h"
#include "features/settings_sheet/ui/texts.h"
#include "workbench/dialogs/settings_controls.h"

namespace {

enum : int {
    IdFirstActive = 3374,
    IdFirstPath = 4052,
    IdFirstBrowse = 3701,
    IdFirstFunctions = 3932,
    IdExport = 3196,
    IdImport = 3901
};
constexpr std::array<int, CustomDllSlotCount> StartupIds = {3144, 3145, 3147, 3150, 3153, 3156, 3158, 3160};

constexpr auto FileExtension = "dex";

/// The formulas of a running project may be calling the libraries.
bool IsNothingMeasured()
{
    return TheEngine().GetProjectCount() == 0;
}

class ConfigDllPage : public ConfigPage {
public:
    explicit ConfigDllPage(ConfigSheetOutcome& sheetOutcome)
        : ConfigPage("DLLs", sheetOutcome, text::TopicDllSettings.id)
    {
        for (int slot = 0; slot < CustomDllSlotCount; ++slot)
            AddSlot(Body().Row(), slot);
        Body().Separator();
        Form files = Body().Row();
        files.Button(IdExport, "Save settings into file...", [this] { OnExport(); });
        files.Button(IdImport, "Load settings from file...", [this] { OnImport(); }).EnabledIf(IsNothingMeasured);
        files.Stretch();
        Body().Stretch();
    }

private:
    void AddSlot(Form row, int slot)
    {
        CustomDllSlot& library = config.dllSlots[slot];
        row.Check(IdFirstActive + slot, Format("%d:", slot + 1), library.active).EnabledIf(IsNothingMeasured);
        AddPathField(row, IdFirstPath + slot, IdFirstBrowse + slot, "DLL:", library.path, SelectLibraryFile)
            .MaxLength(MaxSettingsPathLength)
            .EnabledIf(IsNothingMeasured);
        row.Button(IdFirstFunctions + slot, "Functions...", [this, slot] { EditSlot<DialogDLLFunctionManager>(slot); })
            .EnabledIf(IsNothingMeasured);
        row.Button(StartupIds[slot], "ZELK Startup / Shutdown...", [this, slot] { EditSlot<DialogDLLStartup>(slot); });
    }

    template <class Dialog>
    void EditSlot(int slot)
    {
        CustomDllSlot library = Settings()->dllSlots[slot];
        Dialog(library, this).DoModal();
        if (library == Settings()->dllSlots[slot])
            return;
        ChangeSettings([&](BaseConfigInfo& settings) { settings.dllSlots[slot] = library; });
        m_changedByDialog = true;
        CancelToClose();
    }

    void OnExport()
    {
        const QString path = SelectFile({}, "DLL Export", FileExtension, FileUse::Save);
        if (path.isEmpty() || !OnKillActive())
            return;
        CancelToClose();
        if (!WriteFileWithCrc(path, FormatDllSection(config.dllSlots), true))
            ShowMessage(text::OperationFailed);
    }

    void OnImport()
    {
        const QString path = SelectFile({}, "DLL Import", FileExtension);
        if (path.isEmpty())
            return;
        if (LoadDllSection(path))
            LoadFields();
        else
            ShowMessage(text::OperationFailed);
    }

    void OnCommit() override
    {
        if (std::exchange(m_changedByDialog, false) || config.dllSlots != before.dllSlots) {
            Audit("DLL functionality");
            SetChangedMark();
        }
    }

    bool m_changedByDialog = false;
};

} // namespace

void AddDllPage(ConfigSheet& sheet)
{
    sheet.MakePage<ConfigDllPage>(sheet.outcome);
}

#include "features/settings_sheet/ui/pages/pages.h"

#include "common/files/file_listing.h"
#include "common/format.h"
#include "common/log/service_message.h"
#include "engine/project/file/relocation.h"
#include "engine/project/saving/alternative_saving.h"
#include "engine/project/saving/save_manager.h"
#include "engine/settings/files/file_selection.h"
#include "features/settings_sheet/setting_texts.h"
#include "features/settings_sheet/ui/config_sheet.h"
#include "features/settings_sheet/ui/page_controls.h"
#include "features/settings_sheet/ui/texts.h"

namespace {

enum : int {
    IdList = 4049,
    IdDx = 3247,
    IdBrowseDx = 3249,
    IdDarwin = 3251,
    IdBrowseDarwin = 3253,
    IdUseAlternative = 3668,
    IdAlternative = 3255,
    IdBrowseAlternative = 3257
};

enum Column : int {
    FileType,
    Directory
};

constexpr int Bold = 1;
constexpr char DataWaits[] =
    "Recorded data still waits in the former alternative directory: %s\nIt returns to its project "
    "only from the directory that is set now. Move its files there when no measurement uses them.";

void TellOfWaitingData(const QString& folder)
{
    const std::vector<FoundFile> files = ListFiles(folder, "*.dat", false);
    if (std::ranges::any_of(files, IsRelocatedFile, &FoundFile::path))
        ServiceMessageText(Format(DataWaits, folder));
}

class ConfigDirPage : public ConfigPage {
public:
    explicit ConfigDirPage(ConfigSheetOutcome& sheetOutcome)
        : ConfigPage("Directories", sheetOutcome, text::TopicDirectorySettings.id)
    {
        std::ranges::copy_if(DefaultFolders(), std::back_inserter(m_rows), [this](const DefaultFolder& folder) {
            return !folder.ofBatchManager || config.batch.managerMenu;
        });
        AddFolderList(Body().Group("Default directories:"));

        Form programs = Body().Group("External setting software:");
        AddFolderField(programs, IdDx, IdBrowseDx, "DX:", config.folders.dxSetupProgram);
        AddFolderField(programs, IdDarwin, IdBrowseDarwin, "Darwin:", config.folders.darwinSetupProgram);

        Form alternative = Body().Group("Alternative directory for data saving:").Row();
        alternative.Check(IdUseAlternative, "Use", config.folders.useAlternativeSaving);
        m_alternative =
            AddFolderField(alternative, IdAlternative, IdBrowseAlternative, {}, config.folders.alternativeSaving);
    }

private:
    void AddFolderList(Form form)
    {
        const auto list = form.Add(IdList, new SettingsList(static_cast<int>(m_rows.size())));
        list->AddColumn("File type", 120);
        list->AddColumn("Directory", 415);
        list->StretchColumn(Directory);
        list->onButton = [](int, int) { return SelectFolder(); };
        const auto fill = [this, list] {
            for (const DefaultFolder& folder : m_rows) {
                const int row = list->AddRow({folder.label});
                list->SetCellState(row, FileType, Bold);
                list->SetEditableCell(row, Directory, folder.Of(config, folders));
                list->SetCellButton(row, Directory, ButtonZone::RightEnd);
            }
        };
        const auto store = [this, list] {
            for (int row = 0; const DefaultFolder& folder : m_rows) {
                // An emptied cell keeps the folder, or its files would land in the root folder.
                if (const QString entered = list->GetCellText(row++, Directory); !entered.trimmed().isEmpty())
                    folder.Of(config, folders) = entered;
            }
        };
        ExchangeList(*this, *list, fill, store);
    }

    bool OnValidate() override
    {
        return !config.folders.useAlternativeSaving || CanSaveAlternativelyTo(config.folders.alternativeSaving) ||
               Refuse(m_alternative, text::AlternativeFolderReadOnly);
    }

    void OnCommit() override
    {
        for (const DefaultFolder& folder : m_rows) {
            AuditChange(QString("(Directories) ") + folder.auditName + " directory: %s (%s)",
                        folder.Of(config, folders), folder.Of(before, foldersBefore));
        }
        const FolderSettings& now = config.folders;
        const FolderSettings& old = before.folders;
        AuditChange("(Directories) DX setup program: %s (%s)", now.dxSetupProgram, old.dxSetupProgram);
        AuditChange("(Directories) Darwin setup program: %s (%s)", now.darwinSetupProgram, old.darwinSetupProgram);
        AuditSwitchedText("(Directories) Alternative saving directory: %s, %s (%s, %s)",
                          {now.useAlternativeSaving, now.alternativeSaving},
                          {old.useAlternativeSaving, old.alternativeSaving});
        // The save manager uses only a directory that it has tested itself.
        if (now.useAlternativeSaving)
            TheSaveManager().TestAlternativeDirectory();
        if (now.alternativeSaving != old.alternativeSaving)
            TellOfWaitingData(old.alternativeSaving);
        if (HasAudited())
            SetChangedMark();
    }

    std::vector<DefaultFolder> m_rows;
    Field<XEdit> m_alternative;
};

} // namespace

void AddDirectoriesPage(ConfigSheet& sheet)
{
    sheet.MakePage<ConfigDirPage>(sheet.outcome);
}

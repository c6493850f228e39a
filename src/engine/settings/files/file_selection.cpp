#include "engine/settings/files/file_selection.h"

#include "common/format.h"
#include "common/system/program_folders.h"
#include "common/texts.h"
#include "engine/settings/files/texts.h"
#include "engine/settings/program/settings.h"
#include "engine/settings/startup/program_paths.h"
#include "engine/settings/texts.h"

namespace {

FilePrompt::Kind KindOf(FileUse use)
{
    return use == FileUse::Save ? FilePrompt::Kind::Save : FilePrompt::Kind::Open;
}

PromptText Or(const PromptText& title, const Text& usual)
{
    return title.isEmpty() ? PromptText(usual) : title;
}

FilePrompt ProjectPrompt(FilePrompt::Kind kind, const PromptText& title, const PromptText& okLabel = {})
{
    return {.kind = kind,
            .title = Or(title, text::TitleOpenProject),
            .startFolder = GetProgramFolders().projects,
            .description = text::FilterProjects,
            .pattern = "*.pro",
            .defaultExtension = "pro",
            .okLabel = okLabel};
}

QList<FileFilter> ImportFormats()
{
    return {{"Data files (*.dat)", "*.dat"},
            {"Wave files (*.wvf)", "*.wvf"},
            {"RTM files (*.rtm)", "*.rtm"},
            {"DX/MV display files (*.dds)", "*.dds"},
            {"DX/MV event files (*.dev)", "*.dev"},
            {"CX display files (*.cds)", "*.cds"},
            {"CX event files (*.cev)", "*.cev"},
            {"DXP display files (*.dbd)", "*.dbd"},
            {"DXP event files (*.dbe)", "*.dbe"},
            {"MX backup files (*.mxd)", "*.mxd"},
            {"DXA display files (*.dad,*.dsd)", "*.dad;*.dsd"},
            {"DXA event files (*.dae,*.dse)", "*.dae;*.dse"},
            {"XL data files (*.dlo)", "*.dlo"},
            {"W750 csv files (*.csv)", "*.csv"},
            {"W750 Encrypted files (*.wag)", "*.wag"},
            {"GX display files (*.gds;*.gsd)", "*.gds;*.gsd"},
            {"GX event files (*.gev;*.gse)", "*.gev;*.gse"},
            {"GL files (*.gbd)", "*.gbd"}};
}

} // namespace

QString SelectFile(const QString& startFolder, const PromptText& description, const QString& extensions, FileUse use,
                   const QString& initialName)
{
    const QString pattern = extensions.contains('*') ? extensions : "*." + QString(extensions).replace(";", ";*.");
    return ChooseFile({.kind = KindOf(use),
                       .startFolder = startFolder.isEmpty() ? GetProgramFolders().work : startFolder,
                       .description = description,
                       .pattern = pattern,
                       .defaultExtension = extensions,
                       .initialName = initialName});
}

QString SelectFolder(const PromptText& title, const QString& startFolder)
{
    return ChooseFile({.kind = FilePrompt::Kind::Folder, .title = title, .startFolder = startFolder});
}

QString SelectImageFile()
{
    return SelectFile({}, text::FilterImages, "bmp;jpg;jpeg;png;tiff;gif;ico");
}

QString SelectBatchDatabaseFile(FileUse use)
{
    return SelectFile(GetProgramFolders().batchDatabase, text::FilterBatchDatabases, "bdb", use);
}

QString SelectLibraryFile()
{
    return SelectFile(GetProgramFolders().program, text::FilterLibraries, "so;DLL");
}

QString SelectIrFile()
{
    return SelectFile(GetProgramPath(ProgramPath::InfraredFolder), text::FilterInfraredFiles, "ird");
}

QString SelectSoundFile()
{
    return SelectFile({}, text::FilterSounds, "wav");
}

QString SelectVideoFile()
{
    return SelectFile({}, text::FilterVideos, "avi");
}

QString SelectPrinterLayoutFile()
{
    return SelectFile(GetProgramFolders().layouts, text::FilterPrinterLayouts, "ply");
}

QString SelectScriptFile()
{
    return SelectFile(GetProgramFolders().scripts, text::FilterScripts, "vaz");
}

QString SelectTemplateFile(FileUse use)
{
    const bool saving = use == FileUse::Save;
    return ChooseFile({.kind = KindOf(use),
                       .title = saving ? text::TitleSaveTemplate : text::TitleLoadTemplate,
                       .startFolder = Settings()->folders.templates,
                       .description = text::FilterTemplates,
                       .pattern = saving ? "*.tml" : "*.tml;*.pro",
                       .defaultExtension = "tml",
                       .okLabel = text::SelectCaption});
}

QString SelectProjectFileToOpen(const PromptText& title)
{
    return ChooseFile(ProjectPrompt(FilePrompt::Kind::Open, title));
}

QStringList SelectProjectFiles(const PromptText& title, const PromptText& okLabel)
{
    return ChooseFiles(ProjectPrompt(FilePrompt::Kind::OpenSeveral, title, okLabel));
}

QString SelectProjectListFile(const PromptText& title)
{
    return ChooseFile({.title = Or(title, text::TitleOpenProjectList),
                       .startFolder = GetProgramFolders().projects,
                       .description = text::FilterProjectLists,
                       .pattern = "*.prl",
                       .defaultExtension = "prl"});
}

QStringList SelectImportFiles()
{
    const QList<FileFilter> formats = ImportFormats();
    QStringList everyPattern;
    for (const FileFilter& format : formats)
        everyPattern.append(format.pattern);
    return ChooseFiles({.kind = FilePrompt::Kind::OpenSeveral,
                        .title = text::ImportCaption,
                        .startFolder = GetProgramFolders().imports,
                        .description = "All import files",
                        .pattern = everyPattern.join(';'),
                        .defaultExtension = "dat",
                        .okLabel = text::ImportCaption,
                        .furtherFilters = formats});
}

std::optional<QString> AskImportMode()
{
    const RequestResult answer = ShowRequestDialog(text::ZelkServiceMessage, text::ImportModeQuestion,
                                                   text::ImportCaption, text::DefaultImportCaption);
    if (answer == REQ_YES)
        return QString();
    const QString base = answer == REQ_NO ? SelectProjectFileToOpen(text::TitleSelectBaseProject) : QString();
    return base.isEmpty() ? std::nullopt : std::optional(base);
}

void ShowFileNotFound(const QString& path)
{
    ShowMessage(Format("%s:\n%s", LoadResourceText(text::NotFound), path));
}

#pragma once

#include "common/prompts.h"

#include <QStringList>

#include <optional>

// The file dialog for each kind of file, with its folder and filter. A result is empty when the user cancels, and an
// empty title stands for the usual one. GUI thread. See also `SelectProjectFileToSave`.

enum class FileUse {
    Open,
    Save
};

/// `extensions` is "bmp;jpg", or ready wildcards. An empty start folder is the working folder.
QString SelectFile(const QString& startFolder, const PromptText& description, const QString& extensions,
                   FileUse use = FileUse::Open, const QString& initialName = {});
QString SelectFolder(const PromptText& title = {}, const QString& startFolder = {});

QString SelectImageFile();
QString SelectBatchDatabaseFile(FileUse use);
QString SelectLibraryFile();
QString SelectIrFile();
QString SelectSoundFile();
QString SelectVideoFile();
QString SelectPrinterLayoutFile();
QString SelectScriptFile();
QString SelectTemplateFile(FileUse use);
QString SelectProjectFileToOpen(const PromptText& title = {});
QStringList SelectProjectFiles(const PromptText& title = {}, const PromptText& okLabel = {});
QString SelectProjectListFile(const PromptText& title = {});
/// The data files of recorders and loggers.
QStringList SelectImportFiles();

/// The base project of an import, which is empty for a plain one; nothing when cancelled.
std::optional<QString> AskImportMode();
void ShowFileNotFound(const QString& path);

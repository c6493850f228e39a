#pragma once

#include "common/files/path_substitutions.h"

#include <QString>

#include <array>

/// The folders that path macros, file dialogs and dumps refer to. The start-up keys and the program configuration
/// fill them.
struct ProgramFolders {
    QString program;       ///< ($EXEDIR)
    QString work;          ///< ($WORKDIR)
    QString scripts;       ///< ($SCRIPTDIR)
    QString layouts;       ///< ($LAYOUTDIR)
    QString exports;       ///< ($EXPORTDIR)
    QString imports;       ///< ($IMPORTDIR)
    QString setups;        ///< ($SETUPDIR)
    QString batches;       ///< ($BATCHDIR)
    QString projects;      ///< ($PROJECTDIR)
    QString math;          ///< ($MATHDIR)
    QString batchSessions; ///< ($BSDIR)
    QString batchDatabase; ///< ($BDBDIR)
    QString logging;

    bool useLocalConfig = false;
    QString localConfig;

    /// The user's own substitutions, which follow the macros.
    bool useReplacements = false;
    std::array<W_FileReplacementInfo, 3> replacements;
};

/// Any thread.
ProgramFolders GetProgramFolders();
/// Also registers the path macros.
void SetProgramFolders(const ProgramFolders& folders);

/// Fills the path substitution table from the program folders.
void RegisterPathMacros();
/// Offers to create the folder of the local project configuration when it is in use but missing.
void EnsureLocalConfigFolder();

/// These ask for a file in the import or batch folder; empty when cancelled.
QString SelectImportTextFile();
QString SelectBatchFile();

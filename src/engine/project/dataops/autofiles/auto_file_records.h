#pragma once

#include "engine/project/model/state/auto_file_state.h"

#include <QList>

#include <vector>

class CProject;

// Deleting and joining whole automatic files. A failure is reported. GUI thread.

/// Looks for the files again and lets the user choose. Copies, since a running project's list may change meanwhile.
std::vector<AFInfo> ChooseAutoFileRecords(CProject& project);

/// Archives each file first. The one that is being recorded stays, as does one that could not be archived.
bool DeleteAutoFileRecords(CProject& project, const std::vector<AFInfo>& records);

/// Makes a project with the same settings whose one data file holds the records in time order. Cancelling keeps what
/// was joined so far.
bool CombineAutoFileRecords(CProject& project, const std::vector<AFInfo>& records, const QString& targetPath);

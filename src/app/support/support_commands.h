#pragma once

#include <QStringList>

// What the maker's support needs of an installation. GUI thread.

/// Asks for a zip file and has an archiver pack the logs and settings into it, without waiting.
void CreateSupportArchive();
/// The native paths of what goes in.
QStringList SupportArchiveFiles();

/// After a question, describes the computer in "msinfo.txt" in the working folder.
void WriteSystemReport();

void ShowSystemInformation();
/// Item and value, separated by a tab.
QStringList SystemInformationLines();

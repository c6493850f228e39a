#pragma once

#include <QString>
#include <QUuid>

#include <optional>

class CProject;

/// A second copy outlives the deletion of its project's data, and a drive may bring one of long ago. Where the project
/// has got other channels or another format since, neither its blocks nor those behind them could be read. So it makes
/// way for the new one, and is kept beside it as a project of its own. Gives one of its files, or none if there
/// was no such copy.
/// In one of what the project holds itself, the channels may read other inputs since. `inUse` says so where that cannot
/// be seen.
std::optional<QString> KeepOldSecondCopyApart(const CProject& project, bool inUse = false);

/// When the project's data have become those of this predecessor: their second copy is named after it, too, or the new
/// recording would go on in it and replace its files.
void HandSecondCopyOver(const CProject& project, const QString& predecessor);

/// Before a project is started or stored: its channels may be others than those of the data that it has no more. What
/// still waits for their second copy is dropped then.
void GiveUpFormerSecondCopy(const CProject& project);

/// For the project file of a second copy: a new one that also tells whose copy it is.
QUuid NewSecondCopyIdentity(const QUuid& project);

/// Whether the second copy that this project names is that of another one, which may have the same name or be the one
/// that this was made from.
bool IsSecondCopyOfOther(const CProject& project);

/// Before the project is recorded: where that is so, its second copy gets a name of its own in that folder, which stays
/// among its settings. Whether it did.
bool NameSecondCopyApart(CProject& project);

/// The copy had another name when this data file was recorded, and its drive was away. Gives it a project file if it
/// has none. False while the project's own one or the data cannot be read. Save thread.
bool CompleteEarlierSecondCopy(const CProject& project, const QString& dataFile);

#pragma once

// The user's changes to a project's list of dynamic alarm files. GUI thread.

#include <QStringList>

#include <optional>

class CProject;

enum class DAFReference {
    OneFile,
    Envelope
};

/// Builds the reference curves from these data files, gives the entry one zone over their length, and saves the
/// project. Returns the entry's index. A failure leaves neither an entry nor files behind.
std::optional<int> CreateDAFEntry(CProject& project, const QString& name, DAFReference reference,
                                  const QStringList& dataFiles);

/// Deletes the entry with its files, keeps the active one active, and saves the project.
void RemoveDAFEntry(CProject& project, int index);

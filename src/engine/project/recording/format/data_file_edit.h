#pragma once

#include <QByteArrayView>
#include <QString>

#include <cstdint>
#include <functional>

// Changes in the middle of a data file. Any thread, without a lock, while nobody writes the file.

class CProject;

/// Takes the next piece of a file; false when it could not be written.
using PieceWriter = std::function<bool(QByteArrayView)>;

/// Replaces the bytes from `from` up to `to` by what `produce` writes. A failure leaves the file as it was.
bool ReplaceFileRange(const QString& path, std::int64_t from, std::int64_t to,
                      const std::function<bool(const PieceWriter&)>& produce);
bool ReplaceFileRange(const QString& path, std::int64_t from, std::int64_t to, QByteArrayView bytes);

/// After blocks have moved: writes the index anew, and into the batch file if that has an index section. Fixed blocks
/// need none.
bool RenewIndex(CProject& project, const QString& dataFile);

/// Somebody else may have added to the batch file that the project shows, which moves the data behind it. Any thread.
void FollowBatchFile(CProject& project);

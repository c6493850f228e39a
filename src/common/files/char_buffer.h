#pragma once

#include <QByteArray>
#include <QByteArrayView>

// In-place edits of lines and device replies, beyond what QByteArray itself offers.

/// Overwrites the closing run of `character` (a replacement of 0 removes it). Returns the index of the last
/// character left alone, -1 when there is none.
qsizetype TrimTrailingChar(QByteArray& buffer, char character, char replacement = '\0');
void TrimLeadingBlanks(QByteArray& buffer);
/// Cuts at the first CR or LF.
void CutAtLineEnd(QByteArray& buffer);
/// Overwrites the characters from `index` on; the buffer grows, filled with blanks, when it is too short.
void PutAt(QByteArray& buffer, QByteArrayView text, qsizetype index);

#pragma once

#include <QString>
#include <QStringList>

// The PDF manual. A topic is the number of the text that names a destination in it; 0 is none. User-interface thread.

/// The topic of the open dialog wins over `topic`. A topic without text opens nothing, nor does a key that repeats.
void OpenManualAtTopic(int topic);

/// A dialog with a topic of its own sets it while it is open and puts the previous one back.
int CurrentHelpTopic();
void SetCurrentHelpTopic(int topic);

/// The arguments with which that PDF reader opens the manual at the destination, which may be empty.
QStringList ManualReaderArguments(const QString& reader, const QString& manual, const QString& destination);

/// In the language of the program.
QString ManualPath();

#pragma once

#include <QStringList>

// The steps of the start that come before the main window. GUI thread, in this order.

/// Decides the language from the last settings and the installer's file, and loads the replacement texts. False when
/// the site's own file of them is malformed.
bool ChooseLanguage();

/// False when the user neither wants the CONFIG mode nor the normal one.
bool AskForConfigMode();

/// Puts the standard graph layout and a prepared device configuration in place, and keeps copies of the autostart
/// lists. True on a first start.
bool PrepareWorkFolder();

/// Opens the logs, and reads the messages, the users and the devices. False when the program cannot start. Only the
/// owner of the working folder removes what an earlier run left behind.
bool InitializeProgram(const QStringList& arguments, bool ownsWorkFolder);

/// Those of the folder for temporary files. What the alternative saving has put there, by default the same folder, is
/// no leftover: it is recorded data that could not be written at home.
QStringList FindLeftoverFiles(const char* pattern);

/// All tell when the folder cannot be written.
bool TestWorkFolder();
void TestTemporaryFolder();
/// True also while that folder is not used. Again whenever its setting changes.
bool TestAlternativeSaveFolder();

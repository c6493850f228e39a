#pragma once

#include <QStringList>

#include <optional>

class CProject;
class QComboBox;

// What many dialogs share. GUI thread only.

/// The entry in capitals; nothing when cancelled.
std::optional<QString> AskFilterText();

// These two tell the user what is wrong.
/// 32 hexadecimal digits; an empty text, or one of nothing but '2', stands for no password.
bool CheckHexPassword(const QString& password);
/// Addresses separated by ';'.
bool CheckEmailAddressList(const QString& addresses);

/// With what is chosen but not offered now: closing a dialog must not lose an output whose device is away.
QStringList WithChosen(QStringList offered, const QStringList& chosen);
// The first entry of these two lists stands for the empty name.
void FillDigitalOutputCombo(QComboBox& combo, const QString& selectedName);
/// For a remote project, the printers of its server.
void FillPrinterCombo(QComboBox& combo, const QString& selectedName, const CProject* project = nullptr);
QString GetComboSelectionText(const QComboBox& combo);

/// The entries of a drop-down list of numbers.
QStringList NumberTexts(int first, int last, const char* format = "%d");

// The choices of the channel tables; an entry's position is the stored value.

#pragma once

class QDialog;

/// Gives one of Qt's own dialogs what an XDialog has: F1 opens the manual, and the automatic logout cancels it. Without
/// a topic F1 does what it does in other prompts of the running command.
void AdoptQtDialog(QDialog& dialog, int helpTopic = 0);

#pragma once

#include "common/prompts.h"

class QWidget;

enum class SecureFileDialogMode {
    Off = 0,
    /// Nothing can be deleted, renamed, moved or created in the dialog, and a file is saved only with its extension.
    Restricted = 1,
    /// The extension is checked in the program's own dialog, but not in the desktop's.
    Relaxed = 2,
};

/// Follows the audit trail and its settings.
SecureFileDialogMode GetSecureFileDialogMode();

/// Where a prompt without a start folder begins; the working folder until it is set. User-interface thread only.
void SetFileDialogDirectory(const QString& folder);

/// False for a file that the program itself needs, and for one of a project unless its extension is among `ownKinds`,
/// after telling the user.
bool MayWriteOver(const QString& path, const QStringList& ownKinds = {});

/// The window behind ChooseFiles. Native paths; empty when cancelled. User-interface thread only.
QStringList RunFileDialog(const FilePrompt& prompt, QWidget* parent = nullptr);

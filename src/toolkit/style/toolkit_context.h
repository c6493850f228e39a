#pragma once

#include <QPointer>
#include <QWidget>

/// What the toolkit knows of the running program. User-interface thread only.
struct ToolkitContext {
    /// Default owner and reference window of dialogs; null before InitToolkit and after ShutdownToolkit.
    QPointer<QWidget> mainFrame;
};

ToolkitContext& TheToolkitContext();

/// Gives the application the program's style, palette and fonts. Call it before the first window is made, after
/// ApplyStartUpLook.
void InstallToolkitStyle();

/// Call it once the main frame exists.
void InitToolkit(QWidget& mainFrame);
void ShutdownToolkit();

/// `parent` if there is one, else the modal dialog in front, else the main frame, else null.
QWidget* DialogOwner(QWidget* parent = nullptr);

#pragma once

#include <QStringList>

class CProject;

/// The layout in which "Smart quit" keeps the open windows for the next start.
inline const QString LastSettingsLayout = QStringLiteral("#~LASTSETTINGS~#");

/// Named arrangements of windows: `Connected<WindowLayouts>()`. A null project means the layouts of the machine,
/// which span all projects. Unconnected, there are none. GUI thread only.
class WindowLayouts {
public:
    virtual ~WindowLayouts() = default;

    /// The machine's and the batches' layouts, with those of the search paths.
    virtual void LoadMachineWindowLayouts(bool /*afterAutostart*/) {}
    virtual QStringList LayoutNames(const CProject*) { return {}; }
    virtual bool ShowLayoutByName(CProject*, const QString& /*name*/) { return false; }
    virtual bool ShowLayoutOfFile(const QString& /*file*/, const QString& /*name*/) { return false; }
    /// Captures the open windows. Both save the layout file.
    virtual void AddLayout(CProject*, const QString& /*name*/) {}
    virtual void RemoveLayout(CProject*, const QString& /*name*/) {}
    /// A project made from a template takes its layouts.
    virtual void CopyLayouts(CProject& /*from*/, CProject& /*to*/) {}
};

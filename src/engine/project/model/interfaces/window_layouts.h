#pragma once

#include "common/time/calendar.h"
#include "engine/project/model/channels/formula_references.h"

#include <QStringList>

#include <memory>
#include <optional>

class CProject;
struct GraphSettings;

/// The layout in which "Smart quit" keeps the open windows for the next start.
inline const QString LastSettingsLayout = QStringLiteral("#~LASTSETTINGS~#");

enum class LayoutList {
    Project,
    Common,       ///< of the machine, for any one project
    MultiProject, ///< of the machine, spanning all projects
};

/// Named arrangements of windows: `Connected<WindowLayouts>()`. A null project means the layouts of the machine,
/// which span all projects. Unconnected, there are none. GUI thread only.
class WindowLayouts {
public:
    virtual ~WindowLayouts() = default;

    /// The machine's and the batches' layouts, with those of the search paths.
    virtual void LoadMachineWindowLayouts(bool /*afterAutostart*/) {}
    virtual QStringList LayoutNames(const CProject*) { return {}; }
    virtual QStringList MultiProjectLayoutNames() { return {}; }
    /// The layouts with a trend of recorded data, first the project's and then the common ones: name, tab and 0 or 1.
    virtual QStringList TrendLayoutReferences(const CProject&) { return {}; }
    virtual bool ShowLayoutByName(CProject*, const QString& /*name*/) { return false; }
    virtual bool ShowLayoutOfFile(const QString& /*file*/, const QString& /*name*/) { return false; }
    /// Captures the open windows. Both save the layout file.
    virtual void AddLayout(CProject*, const QString& /*name*/) {}
    virtual void RemoveLayout(CProject*, const QString& /*name*/) {}
    /// A project made from a template takes its layouts.
    virtual void CopyLayouts(CProject& /*from*/, CProject& /*to*/) {}

    // A project's own layouts (the ".pwm" file)
    virtual void LoadWindowLayouts(CProject&) {}
    /// `renumber` is for a copy of the project that has other channels.
    virtual bool SaveWindowLayouts(CProject&, const QString& /*path*/, const ChannelRenumbering& /*renumber*/ = {})
    {
        return false;
    }
    /// `reference` is that of a `StartLayout`; windows of recorded data show the range.
    virtual bool ShowWindowLayout(CProject&, const QString& /*reference*/, std::optional<TimeRange> = {})
    {
        return false;
    }
    /// Those of the layout's first trend of recorded data; null for none.
    virtual std::shared_ptr<GraphSettings> GetLayoutGraphSettings(CProject&, const QString& /*reference*/)
    {
        return {};
    }
    /// Captures the windows of all projects into a file of their own.
    virtual void SaveLayoutToFile(const QString& /*file*/, const QString& /*name*/) {}

    /// Channels were inserted into the project or removed: its windows in all lists go on showing the same ones.
    /// Another program may have changed the project's own list already.
    virtual void FollowChannels(CProject&, const ChannelRenumbering&, bool /*ownListIsDone*/ = false) {}

    // For the menu commands. Each asks the user for the name or the layout.
    virtual bool HasLayouts(LayoutList, const CProject* = nullptr) { return false; }
    virtual void SaveCurrentLayout(LayoutList, CProject*) {}
    virtual void SelectAndShowLayout(LayoutList, CProject*) {}
    /// Returns the layout file that was rewritten; empty when nothing was deleted.
    virtual QString SelectAndDeleteLayout(LayoutList, CProject*) { return {}; }
    /// Without a project, those of the common layouts.
    virtual void OpenWindowLayoutSettings(CProject*) {}
};

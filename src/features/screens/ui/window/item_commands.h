#pragma once

#include "features/screens/ui/window/status_window_bar.h"

#include <map>

/// Turns a project's designed items into commands of the status window. GUI thread only.
class ItemCommandBuilder {
public:
    /// In the design form nothing can be operated, and buttons and trends are only drawn.
    ItemCommandBuilder(StatusWindowBar& bar, CProject& project, bool designForm)
        : m_bar(bar), m_project(project), m_designForm(designForm)
    {
    }

    /// Null for an item that cannot be shown: its channel or its analysis is gone, or its clip cannot be played.
    SWCommandInfo* BuildStatusWindowItem(SWCmdArrayInfo& list, const SWItemInfo& item);
    /// That of a bitmap or a button, or one of a multi-bitmap's. Each is decoded once for as long as the builder lives.
    SWPicture PictureOf(const SWItemInfo& item, int index = 0);

private:
    SWCommandInfo* Add(SWCmdArrayInfo& list, SWCommandInfo command, const SWItemInfo& item);
    void FillText(SWCommandInfo& command, const SWItemInfo& item) const;
    void FillLed(SWCommandInfo& command, const SWItemInfo& item) const;
    void FillMultiBitmap(SWCommandInfo& command, const SWItemInfo& item);
    SWCommandInfo* AddGauge(SWCmdArrayInfo& list, SWCommandInfo command, const SWItemInfo& item);
    SWCommandInfo* AddVideo(SWCmdArrayInfo& list, SWCommandInfo command, const SWItemInfo& item);
    SWProjectLinkInfo LinkTo(int channel, int alarmLevel = SWProjectLinkInfo::ShowsValue) const;

    StatusWindowBar& m_bar;
    CProject& m_project;
    bool m_designForm;
    std::map<std::pair<QString, QByteArray>, SWPicture> m_pictures; ///< by file name and embedded content
};

/// What a text shows before it has a value.
QString DesignTextOf(const SWItemInfo& item);

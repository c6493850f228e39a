#pragma once

#include "features/printing/paint/multi_frame.h"

/// Alarms, statistics, values, events, trends and the audit trail for the frames of a multi-frame layout.
class FrameContents : public OutputFrames {
public:
    std::unique_ptr<PageContent> MakeContent(const LayoutItem& frame, const PrintScope& scope) override;
    std::vector<int> WindowLayoutChannels(CProject& project, const QString& reference) override;
};

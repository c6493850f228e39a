#pragma once

#include "features/printing/paint/layout.h"
#include "toolkit/printing/paint/page_layout.h"

#include <QStringList>

enum class PrintLayoutSlot : std::int32_t;

/// A layout that is ready to be printed on. GUI thread only.
class FilledLayout : public PageLayout {
public:
    explicit FilledLayout(Layout pages, QStringList texts = {}) : layout(std::move(pages)), inputTexts(std::move(texts))
    {
    }

    bool IsLandscape() const override { return layout.orientation == PageOrientation::Landscape; }
    bool IsMultiFrame() const override { return layout.frameMode == FrameMode::MultiFrame; }
    bool Print(QPainter& painter, PageFeed& feed, PageContent& content, const PrintScope& scope) const override;

    Layout layout;
    QStringList inputTexts; ///< one for each input field

private:
    bool PrintClassic(QPainter& painter, PageFeed& feed, PageContent& content, const PrintScope& scope) const;
    bool PrintMultiFrame(QPainter& painter, PageFeed& feed, PageContent& content, const PrintScope& scope) const;
};

/// For printouts that ask nobody. Null, which means plain pages, for an empty name and for a file that cannot be
/// loaded, which is logged.
std::shared_ptr<const FilledLayout> LoadPageLayout(const QString& file);
/// An empty name stands for the project's default layout.
std::shared_ptr<const FilledLayout> LoadPageLayout(const QString& file, const CProject& project, PrintLayoutSlot slot);

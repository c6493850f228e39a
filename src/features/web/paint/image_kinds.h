#pragma once

// The painters behind `PaintPageImage`. They are called on the GUI thread, and find out what the picture shows. Those
// that take a project are called only for one that the user may see.

#include "features/web/paint/page_images.h"

/// Makes the picture on the thread of the request. Nothing when the project's channels were replaced meanwhile, so that
/// it must be begun anew. Null when the fields leave nothing to show.
using PicturePainting = std::function<std::optional<QByteArray>(GuiCalls&)>;

/// Without a project, and for a channel that is not there, these show that nothing is known.
PicturePainting PaintLamp(const PageImage& image, CProject* project, const WebUser& user);
PicturePainting PaintBar(const PageImage& image, CProject* project, const WebUser& user);
PicturePainting PaintMeter(const PageImage& image, CProject* project, const WebUser& user);
PicturePainting PaintPlaceholder(const PageImage& image);

PicturePainting PaintOnlineTrend(const PageImage& image, CProject& project, const WebUser& user);
PicturePainting PaintRecordedTrend(const PageImage& image, CProject& project, const WebUser& user);
PicturePainting PaintProfile(const PageImage& image, CProject& project, const WebUser& user);
PicturePainting PaintAnalysis(const PageImage& image, CProject& project, const WebUser& user);

/// Nothing when the field begins with no hexadecimal number.
std::optional<std::uint32_t> ReadHexField(const QString& field);
/// The numbers of a list such as "1,3,5-7" that the project has channels for, each once.
std::vector<int> ParseChannelList(const QString& list, const CProject& project);

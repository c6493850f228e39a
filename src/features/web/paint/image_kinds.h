#pragma once

// The painters behind `PaintPageImage`. Those that take a project are called only for one that the user may see.

#include "features/web/paint/page_images.h"

/// Without a project, and for a channel that is not there, these show that nothing is known.
QByteArray PaintLamp(const PageImage& image, CProject* project, const WebUser& user);
QByteArray PaintBar(const PageImage& image, CProject* project, const WebUser& user);
QByteArray PaintMeter(const PageImage& image, CProject* project, const WebUser& user);
QByteArray PaintPlaceholder(const PageImage& image);

std::optional<QByteArray> PaintOnlineTrend(const PageImage& image, CProject& project, const WebUser& user);
std::optional<QByteArray> PaintRecordedTrend(const PageImage& image, CProject& project, const WebUser& user);
std::optional<QByteArray> PaintProfile(const PageImage& image, CProject& project, const WebUser& user);
std::optional<QByteArray> PaintAnalysis(const PageImage& image, CProject& project, const WebUser& user);

/// Nothing when the field begins with no hexadecimal number.
std::optional<std::uint32_t> ReadHexField(const QString& field);
/// The numbers of a list such as "1,3,5-7" that the project has channels for, each once.
std::vector<int> ParseChannelList(const QString& list, const CProject& project);

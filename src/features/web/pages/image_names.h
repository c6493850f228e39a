#pragma once

// A generated image has no file: its name says what it shows. Any thread.

#include <QStringList>

#include <optional>

inline constexpr int LongestImageSide = 4096;
inline constexpr char ImageNameExtension[] = ".jpg";

enum class PageImageKind {
    Lamp,
    Trend,
    Profile,
    BatchGraphic,
    Graphic,
    Bar,
    Analog,
    BatchAnalysis,
    Analysis
};

struct PageImage {
    PageImageKind kind = PageImageKind::Lamp;
    QString subject;    ///< a project, a batch file or a digital output
    QStringList fields; ///< those behind it
    int width = 100;
    int height = 100;
};

/// By the keyword, with its semicolon, that the text begins with.
std::optional<PageImageKind> FindImageKind(QStringView text, Qt::CaseSensitivity sensitivity);

/// Without the extension.
QString MakeImageName(const QString& markup, int width, int height);
/// With the extension, and with a mark that differs from call to call, so that no cache answers for it.
QString MakeImageSource(const QString& name);

/// Nothing when the path names no generated image. The sides are brought within their limits.
std::optional<PageImage> ParseImageName(const QString& path);

#include "features/web/pages/image_names.h"

#include "common/files/paths.h"
#include "common/format.h"
#include "common/numbers/number_scanner.h"
#include "common/strings/string_lists.h"
#include "common/time/time_text.h"
#include "engine/acquisition/engine/zel.h"
#include "features/web/http/http_message.h"

namespace {

constexpr unsigned ImageCounterPeriod = 1000;
/// Those that would end the name in a path, an attribute or a script, or be changed on the way.
constexpr QStringView EscapedCharacters = u"_%;,# :.-/\\~?&'\"<>";

struct Keyword {
    QStringView text;
    PageImageKind kind;
};

constexpr Keyword Keywords[] = {{u"LED;", PageImageKind::Lamp},        {u"TREND;", PageImageKind::Trend},
                                {u"PROFILE;", PageImageKind::Profile}, {u"BATCHGRAPHIC;", PageImageKind::BatchGraphic},
                                {u"GRAPHIC;", PageImageKind::Graphic}, {u"BAR;", PageImageKind::Bar},
                                {u"ANALOG;", PageImageKind::Analog},   {u"BATCHRA;", PageImageKind::BatchAnalysis},
                                {u"RA;", PageImageKind::Analysis}};

std::atomic<unsigned> imageCounter = 0;

void ReadSize(const QByteArray& text, PageImage& image)
{
    NumberScanner scanner(text);
    if (scanner.Skip("_W") && scanner.Read(image.width) && scanner.Skip("_H"))
        scanner.Read(image.height);
    image.width = std::clamp(image.width, 1, LongestImageSide);
    image.height = std::clamp(image.height, 1, LongestImageSide);
}

} // namespace

std::optional<PageImageKind> FindImageKind(QStringView text, Qt::CaseSensitivity sensitivity)
{
    for (const Keyword& keyword : Keywords) {
        if (text.startsWith(keyword.text, sensitivity))
            return keyword.kind;
    }
    return std::nullopt;
}

QString MakeImageName(const QString& markup, int width, int height)
{
    QString name;
    // Only the first dollar sign is mark-up; the others separate the levels of a group's path.
    for (const QChar character : markup.mid(markup.startsWith(u'$') ? 1 : 0)) {
        const bool escaped = character < u' ' || character == u'$' || EscapedCharacters.contains(character);
        name += escaped ? Format("_%02X", character.unicode()) : QString(character);
    }
    return name + Format("_W%d_H%d", width, height);
}

QString MakeImageSource(const QString& name)
{
    return name + u'~' + ExpandTimePlaceholders(TheEngine().PublishedClock(), "$Y$M$D$H$I$S") +
           Format("%04X", imageCounter++ % ImageCounterPeriod) + ImageNameExtension;
}

std::optional<PageImage> ParseImageName(const QString& path)
{
    const QByteArray name = RemoveFileExtension(path.section(u'/', -1).section(u'~', 0, 0)).toUtf8();
    const qsizetype size = name.indexOf("_W");
    const QString markup = size < 0 ? QString() : FromBrowserText(DecodeHexEscapes(name.first(size), '_'));
    const std::optional<PageImageKind> kind = FindImageKind(markup, Qt::CaseSensitive);
    if (!kind)
        return std::nullopt;
    const QStringList fields = SplitString(markup, u';');
    PageImage image{*kind, fields.value(1), fields.mid(2)};
    ReadSize(name.sliced(size), image);
    return image;
}

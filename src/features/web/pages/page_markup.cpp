#include "features/web/pages/page_markup.h"

#include "common/format.h"
#include "common/numbers/number_scanner.h"
#include "common/numbers/number_text.h"
#include "engine/project/model/project.h"
#include "engine/settings/program/settings.h"
#include "features/web/http/http_message.h"
#include "features/web/pages/image_names.h"
#include "features/web/pages/update_scripts.h"

#include <QRegularExpression>

// The texts in this file hold one byte of the page in each character.

namespace {

/// From the dollar sign to the closing parenthesis.
constexpr qsizetype LongestElement = 280;
constexpr int PresetImageSide = 32;
constexpr int WidthWithoutDigits = 1000;
constexpr int HeightWithoutDigits = 800;
/// Lies between the other codes and those of the timers.
constexpr int NoTimerCode = FirstTimerCode + 1;
constexpr QStringView CommandMark = u"$CMD:";

/// Harmless in text, in an attribute and in a script's string.
QString ToPageText(const QString& text)
{
    QString escaped;
    for (const QChar character : text.toHtmlEscaped()) {
        const bool special = character < u' ' || QStringView(u"'`\\$").contains(character);
        escaped += special ? Format("&#%d;", character.unicode()) : QString(character);
    }
    return escaped;
}

/// Browsers take a whole page without a mark for one in code page 1252. Others are in UTF-8, or ASCII that a script may
/// put into such a page.
bool IsInOtherCharset(const QByteArray& page)
{
    static const QRegularExpression utf8Mark(R"(^\xEF\xBB\xBF|<meta[^>]*charset\s*=\s*["']?utf)",
                                             QRegularExpression::CaseInsensitiveOption);
    const QByteArray text = page.toLower();
    return !QString::fromLatin1(page).contains(utf8Mark) &&
           (!page.isValidUtf8() || text.contains("charset=") || text.contains("<body"));
}

/// An image tag without its closing bracket.
class ImageTag {
public:
    struct Attribute {
        qsizetype start = 0;
        qsizetype length = 0;
        QString value;
    };

    std::optional<Attribute> Find(QStringView name) const
    {
        static const QRegularExpression pattern(R"re(([^\s="']+)\s*=\s*(?:"([^"]*)"|'([^']*)'|([^\s"']*)))re");
        for (const QRegularExpressionMatch& match : pattern.globalMatch(text)) {
            if (match.capturedView(1).compare(name, Qt::CaseInsensitive) == 0)
                return Attribute{match.capturedStart(), match.capturedLength(),
                                 match.captured(match.lastCapturedIndex())};
        }
        return std::nullopt;
    }

    int Side(QStringView name, int withoutDigits) const
    {
        const std::optional<Attribute> attribute = Find(name);
        return attribute ? ParseFirstInt(attribute->value, withoutDigits) : PresetImageSide;
    }

    void Replace(const Attribute& attribute, const QString& replacement)
    {
        text.replace(attribute.start, attribute.length, replacement);
    }

    /// Adds an empty one if there is none.
    Attribute Source()
    {
        if (!Find(u"src"))
            text.insert(QStringView(u"<IMG").size(), " SRC=\"\"");
        return Find(u"src").value_or(Attribute());
    }

    void SetId(int id)
    {
        Replace(Find(u"id").value_or(Attribute{Source().start, 0, {}}), Format("id='zelkimg%d' ", id));
    }

    QString text;
};

class MarkupScanner {
public:
    MarkupScanner(const WebUser& user, bool isInOtherCharset) : m_user(user), m_isInOtherCharset(isInOtherCharset) {}

    /// Appends the text with its elements replaced. What replaces an element is not looked at again.
    void Scan(QStringView text, bool withTags = true)
    {
        for (qsizetype dollar = 0; (dollar = text.indexOf(u'$')) >= 0;) {
            page += text.first(dollar);
            text = text.sliced(dollar);
            qsizetype used = ReplaceText(text);
            if (used == 0 && withTags)
                used = ReplaceTag(text);
            if (used == 0) {
                page += u'$';
                used = text.startsWith(u"$$") ? 2 : 1;
            }
            text = text.sliced(used);
        }
        page += text;
    }

    QString page;
    std::vector<WSAjaxItem> items;
    std::vector<WSImageInfo> images;
    int imageIds = 0;
    bool hasButtons = false;

private:
    // These get the text from a dollar sign on, and return how much of it they have replaced.

    qsizetype ReplaceText(QStringView text)
    {
        const auto is = [text](QStringView name) { return text.sliced(1).startsWith(name, Qt::CaseInsensitive); };
        if (is(u"DATE") || is(u"TIME")) {
            const int code = is(u"DATE") ? DateCode : TimeCode;
            AddLiveText(code, {}, FormatLiveValue(nullptr, code, m_user));
            return QStringView(u"$DATE").size();
        }
        const QStringView near = text.left(LongestElement);
        const qsizetype open = near.indexOf(u'(');
        // A project's name may have pairs of its own, as a copy's has.
        int depth = 0;
        const auto end = std::ranges::find_if(near, [&depth](QChar character) {
            depth += (character == u'(') - (character == u')');
            return character == u')' && depth == 0;
        });
        const qsizetype close = end != near.end() ? end - near.begin() : near.indexOf(u')');
        if (open < 0 || close < open)
            return 0;
        const QString arguments = text.sliced(open + 1, close - open - 1).toString();
        bool replaced = true;
        if (is(u"CV(") || is(u"CU(") || is(u"CT(") || is(u"CC(") || is(u"CO("))
            AddChannelText(text[2], LeadingInt(arguments), arguments.section(u';', 1));
        else if (is(u"TC("))
            replaced = AddTimeCounter(arguments);
        else
            replaced = is(u"T(") && AddTimer(LeadingInt(arguments), arguments.section(u',', 1));
        return replaced ? close + 1 : 0;
    }

    qsizetype ReplaceTag(QStringView text)
    {
        const bool isButton = text.startsWith(CommandMark);
        if (!isButton && !FindImageKind(text.sliced(1), Qt::CaseInsensitive))
            return 0;
        const qsizetype start = page.lastIndexOf(u'<');
        const QStringView head = QStringView(page).mid(std::max<qsizetype>(start, 0));
        if (!head.startsWith(u"<IMG", Qt::CaseInsensitive) || head.contains(u'>'))
            return 0;
        // A command may hold a bracket.
        const qsizetype end = text.indexOf(u'>', isButton ? std::max<qsizetype>(text.indexOf(head.back()), 0) : 0);
        ImageTag tag{head.toString() + text.left(end).toString()};
        const std::optional<ImageTag::Attribute> markup = tag.Find(u"alt");
        if (end < 0 || !markup || !markup->value.startsWith(u'$') || markup->start + markup->length <= head.size())
            return 0;
        page.truncate(start);
        isButton ? AddButton(tag, *markup) : AddImage(tag, *markup);
        return end;
    }

    std::shared_ptr<CProject> ProjectNamed(const QString& key) const
    {
        return FindWebProject(FromBrowserText(key.toLatin1()), ProjectScope::Open, m_user);
    }

    void AddText(const QString& text)
    {
        constexpr uint FirstBeyondAscii = 0x80;
        if (!m_isInOtherCharset) {
            page += QString::fromLatin1(text.toUtf8());
            return;
        }
        for (const uint letter : text.toUcs4())
            page += Format(letter < FirstBeyondAscii ? "%c" : "&#%d;", letter);
    }

    void AddLiveText(int code, const QString& key, const std::optional<QString>& value)
    {
        page += Format("<nobr id=zelktext%d>", items.size());
        AddText(value ? ToPageText(*value) : m_notAvailable);
        page += "</nobr>";
        items.push_back({code, key.isEmpty() ? CurrentProjectKey : key});
    }

    void AddChannelText(QChar what, int number, const QString& key)
    {
        const std::shared_ptr<CProject> project = ProjectNamed(key);
        if (what == u'V') {
            const int code = number > 0 ? number : NoTimerCode;
            return AddLiveText(code, key, FormatLiveValue(project.get(), code, m_user));
        }
        const Channel* channel = project ? FindWebChannel(*project, number, m_user) : nullptr;
        if (what == u'O')
            page += ColorToHtml(channel ? channel->settings.color : 0);
        else if (channel && what == u'U')
            AddText(ToPageText(channel->settings.unit));
        else if (channel && what == u'T')
            AddText(ToPageText(channel->settings.tag));
        else if (channel && what == u'C')
            AddText(ToPageText(channel->settings.comment));
        else
            AddText(m_notAvailable);
    }

    bool AddTimeCounter(const QString& key)
    {
        const std::shared_ptr<CProject> project = ProjectNamed(key);
        if (project)
            AddLiveText(
                TimeCounterCode, key,
                FormatLiveValue(project.get(), TimeCounterCode, m_user).value_or(FormatTimeCounterOffset(*project)));
        return project != nullptr;
    }

    bool AddTimer(int number, const QString& key)
    {
        const std::shared_ptr<CProject> project = ProjectNamed(key);
        const int code = number > 0 && number < INT_MAX + FirstTimerCode ? FirstTimerCode - (number - 1) : NoTimerCode;
        if (project)
            AddLiveText(code, key, FormatLiveValue(project.get(), code, m_user));
        return project != nullptr;
    }

    void AddImage(ImageTag& tag, const ImageTag::Attribute& markup)
    {
        const QString content = QString(markup.value).replace("\r\n", " ").replace(u'\n', u' ');
        const QString name =
            MakeImageName(content, tag.Side(u"width", WidthWithoutDigits), tag.Side(u"height", HeightWithoutDigits));
        tag.Replace(markup, {});
        tag.SetId(imageIds);
        tag.Replace(tag.Source(), Format("SRC=\"%s\"", MakeImageSource(name)));
        page += tag.text;

        using enum PageImageKind;
        const std::optional<PageImageKind> kind = FindImageKind(QStringView(content).sliced(1), Qt::CaseInsensitive);
        if (kind == Lamp || kind == Analysis)
            images.push_back({imageIds, name, ImageRefresh::OnRequest});
        else if (kind != Graphic && kind != BatchGraphic && kind != BatchAnalysis)
            images.push_back({imageIds, name, ImageRefresh::EveryPoll});
        ++imageIds;
    }

    void AddButton(ImageTag& tag, const ImageTag::Attribute& markup)
    {
        const QString id = Format("zelkimg%d", imageIds);
        tag.Replace(markup, Format(" onmousedown=\"mousedown('%s','%s')\" onmouseup=\"mouseup('%s')\"",
                                   EscapeForScript(markup.value.mid(CommandMark.size())), id, id));
        tag.SetId(imageIds++);
        hasButtons = true;
        Scan(tag.text, false);
    }

    const WebUser& m_user;
    /// The administrator's own, which may be HTML.
    const QString m_notAvailable = Settings()->web.notAvailableText;
    const bool m_isInOtherCharset;
};

} // namespace

QByteArray ProcessPageMarkup(const QByteArray& page, const WebUser& user, Polling polling)
{
    MarkupScanner scanner(user, IsInOtherCharset(page));
    scanner.Scan(QString::fromLatin1(QByteArrayView(page)));
    if (scanner.hasButtons)
        InsertButtonScript(scanner.page);
    const WebSettings settings = Settings()->web;
    const bool isLive = !scanner.items.empty() || scanner.imageIds > 0;
    if (settings.refresh && (polling == Polling::Always || (polling == Polling::ForLiveItems && isLive)))
        InsertPollingScript(scanner.page, scanner.items, scanner.images, settings.refreshSeconds);
    return scanner.page.toLatin1();
}

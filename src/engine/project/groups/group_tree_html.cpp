#include "engine/project/groups/group_tree_html.h"

#include "common/format.h"
#include "engine/project/model/channels/channel_ops.h"
#include "engine/project/model/project.h"

namespace {

/// A web page would take "$Timers" for mark-up.
QString ToHtml(const QString& text)
{
    return text.toHtmlEscaped().replace(u'$', "&#36;");
}

QString Attribute(const QString& text)
{
    return ToHtml(text).replace(u'\'', "&#39;");
}

/// The browser decodes the attribute first, and then reads the script's string.
QString ClickHandler(const GroupTreeHtmlStyle& style, const QString& target)
{
    QString literal = style.argument + target;
    literal.replace(u'\\', "\\\\").replace(u'\'', "\\'").replace(u'\r', "\\r").replace(u'\n', "\\n");
    return Format("onclick=\"%s('%s');\"", ToHtml(style.function), ToHtml(literal));
}

QString Link(const QString& handler, const QString& caption)
{
    return Format("<a href=\"javascript:void(0)\" %s> %s</a>\r\n", handler, ToHtml(caption));
}

void AppendContent(QString& html, const CProject& project, const ChannelGroup& group, const GroupTreeHtmlStyle& style,
                   const QString& path)
{
    for (const ChannelGroup& child : group.children) {
        const QString childPath = (path.isEmpty() ? "0" : path + u'$') + child.name;
        html += Format("<li class='%s'>", Attribute(style.groupClass)) +
                Link(ClickHandler(style, u'#' + childPath), child.name) + "<ul>\r\n";
        AppendContent(html, project, child, style, childPath);
        html += "</ul>\r\n</li>\r\n";
    }
    for (const Channel& channel : project.channels) {
        if (!TestBit(group.members, channel.number - 1))
            continue;
        const QString handler = ClickHandler(style, Format("!%d", channel.number));
        html += Format("<li class='%s' %s>", Attribute(style.channelClass), handler) +
                Link(handler, Format("%d %s", channel.number, GetSourceName(channel))) + "</li>\r\n";
    }
}

} // namespace

QString BuildGroupTreeHtml(const CProject& project, const GroupTreeHtmlStyle& style)
{
    QString html;
    if (project.settings.groups)
        AppendContent(html, project, *project.settings.groups, style, {});
    return html;
}

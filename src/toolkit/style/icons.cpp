#include "toolkit/style/icons.h"

#include <QFile>
#include <QHash>
#include <QStandardPaths>

#include <algorithm>

namespace {

struct SharedIcon {
    Icon icon;
    const char* name;
};

constexpr SharedIcon SharedIcons[] = {
    {Icon::Warning, "warning"},
    {Icon::Question, "question"},
    {Icon::Information, "information"},
    {Icon::Error, "failure"},
    {Icon::New, "document-new"},
    {Icon::Open, "document-open"},
    {Icon::Save, "document-save"},
    {Icon::SaveAs, "document-save-as"},
    {Icon::Close, "document-close"},
    {Icon::Print, "document-print"},
    {Icon::PrintPreview, "document-print-preview"},
    {Icon::Import, "document-import"},
    {Icon::Export, "document-export"},
    {Icon::Folder, "folder"},
    {Icon::FolderOpen, "document-open-folder"},
    {Icon::File, "text-x-generic"},
    {Icon::Image, "insert-image"},
    {Icon::Cut, "edit-cut"},
    {Icon::Copy, "edit-copy"},
    {Icon::Paste, "edit-paste"},
    {Icon::Undo, "edit-undo"},
    {Icon::Redo, "edit-redo"},
    {Icon::Add, "list-add"},
    {Icon::Remove, "list-remove"},
    {Icon::Delete, "edit-delete"},
    {Icon::Edit, "document-edit"},
    {Icon::Clear, "edit-clear"},
    {Icon::Find, "edit-find"},
    {Icon::Filter, "view-filter"},
    {Icon::Refresh, "view-refresh"},
    {Icon::Ok, "dialog-ok"},
    {Icon::Cancel, "dialog-cancel"},
    {Icon::Up, "go-up"},
    {Icon::Down, "go-down"},
    {Icon::Left, "go-previous"},
    {Icon::Right, "go-next"},
    {Icon::First, "go-first"},
    {Icon::Last, "go-last"},
    {Icon::SortAscending, "view-sort-ascending"},
    {Icon::SortDescending, "view-sort-descending"},
    {Icon::ZoomIn, "zoom-in"},
    {Icon::ZoomOut, "zoom-out"},
    {Icon::ZoomAll, "zoom-fit-best"},
    {Icon::Start, "start"},
    {Icon::Stop, "stop"},
    {Icon::Pause, "media-playback-pause"},
    {Icon::Record, "media-record"},
    {Icon::Project, "project-development"},
    {Icon::Device, "speedometer"},
    {Icon::Interface, "network-wired"},
    {Icon::Channel, "labplot-xy-curve"},
    {Icon::Group, "object-group"},
    {Icon::Alarm, "notifications"},
    {Icon::Trend, "office-chart-line"},
    {Icon::Bars, "office-chart-bar"},
    {Icon::Table, "table"},
    {Icon::Formula, "formula"},
    {Icon::LampGreen, "lamp-green"},
    {Icon::LampYellow, "lamp-yellow"},
    {Icon::LampRed, "lamp-red"},
    {Icon::LampGrey, "lamp-grey"},
    {Icon::Locked, "lock"},
    {Icon::Unlocked, "unlock"},
    {Icon::Connected, "network-connect"},
    {Icon::Disconnected, "network-disconnect"},
    {Icon::Help, "help"},
    {Icon::Settings, "configure"},
    {Icon::User, "user"},
    {Icon::Users, "system-users"},
    {Icon::Clock, "clock"},
    {Icon::Calendar, "view-calendar"},
    {Icon::Computer, "computer"},
    {Icon::Server, "network-server"},
    {Icon::Database, "server-database"},
    {Icon::Mail, "mail-message"},
    {Icon::Script, "dialog-scripts"},
    {Icon::Download, "edit-download"},
    {Icon::Upload, "cloud-upload"},
    {Icon::Window, "window"},
    {Icon::Exit, "application-exit"},
};

QString OwnIconPath(const QString& name)
{
    return ":/icons/" + name + ".svg";
}

/// The program looks the same on every desktop, and without one no theme is set at all.
void SelectBreezeTheme()
{
    const QString theme = "breeze";
    if (QIcon::themeName() == theme)
        return;
    QStringList paths =
        QStandardPaths::locateAll(QStandardPaths::GenericDataLocation, "icons", QStandardPaths::LocateDirectory);
    paths << "/usr/share/icons";
    paths.removeDuplicates();
    QIcon::setThemeSearchPaths(paths);
    QIcon::setThemeName(theme);
}

} // namespace

QIcon LoadIcon(Icon icon)
{
    const auto* found = std::ranges::find(SharedIcons, icon, &SharedIcon::icon);
    return found == std::end(SharedIcons) ? QIcon() : NamedIcon(found->name);
}

QIcon NamedIcon(const QString& name)
{
    static QHash<QString, QIcon> cache;
    QIcon& icon = cache[name];
    if (!icon.isNull())
        return icon;
    if (QFile::exists(OwnIconPath(name)))
        icon = QIcon(OwnIconPath(name));
    else
        icon = HasNamedIcon(name) ? QIcon::fromTheme(name) : QIcon(OwnIconPath("placeholder"));
    return icon;
}

QIcon PaintedIcon(const QString& name, const std::function<QPixmap()>& draw)
{
    static QHash<QString, QIcon> cache;
    QIcon& icon = cache[name];
    if (icon.isNull())
        icon = draw();
    return icon;
}

bool HasNamedIcon(const QString& name)
{
    SelectBreezeTheme();
    return QFile::exists(OwnIconPath(name)) || QIcon::hasThemeIcon(name);
}

QStringList SharedIconNames()
{
    QStringList names;
    for (const SharedIcon& shared : SharedIcons)
        names << shared.name;
    return names;
}

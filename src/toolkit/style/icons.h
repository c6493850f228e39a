#pragma once

#include <QIcon>
#include <QList>
#include <QString>

#include <functional>

/// The pictures that many windows share. One that only a single window needs is fetched with NamedIcon.
enum class Icon {
    None,
    // Message boxes
    Warning,
    Question,
    Information,
    Error,
    // Files
    New,
    Open,
    Save,
    SaveAs,
    Close,
    Print,
    PrintPreview,
    Import,
    Export,
    Folder,
    FolderOpen,
    File,
    Image,
    // Editing
    Cut,
    Copy,
    Paste,
    Undo,
    Redo,
    Add,
    Remove,
    Delete,
    Edit,
    Clear,
    Find,
    Filter,
    Refresh,
    Ok,
    Cancel,
    // Moving about
    Up,
    Down,
    Left,
    Right,
    First,
    Last,
    SortAscending,
    SortDescending,
    ZoomIn,
    ZoomOut,
    ZoomAll,
    // Measuring
    Start,
    Stop,
    Pause,
    Record,
    Project,
    Device,
    Interface,
    Channel,
    Group,
    Alarm,
    Trend,
    Bars,
    Table,
    Formula,
    // States
    LampGreen,
    LampYellow,
    LampRed,
    LampGrey,
    Locked,
    Unlocked,
    Connected,
    Disconnected,
    // Others
    Help,
    Settings,
    User,
    Users,
    Clock,
    Calendar,
    Computer,
    Server,
    Database,
    Mail,
    Script,
    Download,
    Upload,
    Window,
    Exit,
};

/// User-interface thread only. Never blank, except for Icon::None.
QIcon LoadIcon(Icon icon);

/// `resources/icons/NAME.svg` if there is one, else the Breeze icon of that name, else a placeholder.
QIcon NamedIcon(const QString& name);

/// An icon that the program paints itself, once for each name, which tells all that `draw` depends on. Qt never frees
/// the names by which it remembers the pictures of an icon, so one that is made anew each time would cost memory for
/// good.
QIcon PaintedIcon(const QString& name, const std::function<QPixmap()>& draw);

/// Whether NamedIcon has a real picture for the name.
bool HasNamedIcon(const QString& name);

/// The name behind each shared icon, in the order of Icon (without None).
QStringList SharedIconNames();

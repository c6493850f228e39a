#include "features/vbscript/objects/native_object.h"
#include "features/vbscript/objects/objects.h"
#include "features/vbscript/objects/text_stream.h"
#include "features/vbscript/values/dates.h"

#include "common/files/file_content.h"
#include "common/files/files.h"
#include "common/files/folders.h"
#include "common/files/path_substitutions.h"
#include "common/files/paths.h"
#include "common/system/program_folders.h"
#include "common/time/clock.h"
#include "platform/file_system.h"
#include "platform/path_mapper.h"

#include <QDir>
#include <QRandomGenerator>

namespace vbs {

namespace {

enum class Entry {
    File,
    Folder
};

/// Absolute and without a closing separator. Everything below works on such paths.
QString Native(const QString& path)
{
    return path.isEmpty() ? path : QDir::cleanPath(ToNativePath(path));
}

bool Exists(const QString& native, Entry kind)
{
    const QFileInfo info(native);
    return info.exists() && info.isDir() == (kind == Entry::Folder);
}

[[noreturn]] void RaiseMissing(Entry kind)
{
    Raise(kind == Entry::File ? Fault::FileNotFound : Fault::PathNotFound);
}

QStringList Children(const QString& folder, Entry kind, const QString& pattern = "*")
{
    QStringList paths;
    for (const platform::FileStatus& child :
         platform::ListFolder(folder, pattern).value_or(std::vector<platform::FileStatus>())) {
        if (child.isFolder == (kind == Entry::Folder))
            paths += QDir(folder).filePath(child.name);
    }
    return paths;
}

bool HasWildcard(const QString& path)
{
    return path.contains('*') || path.contains('?');
}

/// At least one.
QStringList Matching(const QString& pattern, Entry kind)
{
    const QFileInfo native(Native(pattern));
    const QStringList paths = HasWildcard(pattern)              ? Children(native.path(), kind, native.fileName())
                              : Exists(native.filePath(), kind) ? QStringList{native.filePath()}
                                                                : QStringList();
    if (paths.isEmpty())
        RaiseMissing(kind);
    return paths;
}

/// Links to folders are not followed: they could lead in a circle, or to what was not meant.
QStringList RealSubfolders(const QString& folder)
{
    QStringList paths = Children(folder, Entry::Folder);
    paths.removeIf([](const QString& path) { return QFileInfo(path).isSymLink(); });
    return paths;
}

bool IsReadOnly(const QString& path)
{
    const std::optional<platform::FileStatus> status = platform::GetFileStatus(path);
    return status && status->isReadOnly;
}

void Delete(const QString& path, bool force)
{
    const QFileInfo info(path);
    if (info.isRoot() || (!force && IsReadOnly(path)))
        Raise(Fault::PermissionDenied);
    if (info.isSymLink()) {
        if (!QFile::remove(path))
            Raise(Fault::PermissionDenied);
    } else if (info.isDir()) {
        for (const QString& child : Children(path, Entry::File) + Children(path, Entry::Folder))
            Delete(child, force);
        CheckFileCall(platform::DeleteFolder(path));
    } else {
        CheckFileCall((!IsReadOnly(path) || platform::SetFileReadOnly(path, false)) && platform::DeleteFile(path));
    }
}

void Copy(const QString& source, const QString& target, bool overwrite)
{
    if (!Exists(QFileInfo(target).path(), Entry::Folder))
        Raise(Fault::PathNotFound);
    if (Exists(source, Entry::Folder)) {
        if ((target + '/').startsWith(source + '/'))
            Raise(Fault::InvalidArgument);
        CheckFileCall(platform::CreateFolders(target));
        for (const QString& child : Children(source, Entry::File) + RealSubfolders(source))
            Copy(child, Native(target + '/' + QFileInfo(child).fileName()), overwrite);
        return;
    }
    if (!overwrite && QFileInfo::exists(target))
        Raise(Fault::FileExists);
    if (source == target || Exists(target, Entry::Folder) || IsReadOnly(target))
        Raise(Fault::PermissionDenied);
    CheckFileCall(static_cast<bool>(CopyFileRange(source, target)));
    platform::SetFileModifiedTime(target, QFileInfo(source).lastModified().toMSecsSinceEpoch());
}

/// A destination with a closing separator is the folder to go into.
QString TargetFor(const QString& source, const QString& destination, bool intoFolder = false)
{
    if (destination.isEmpty())
        Raise(Fault::InvalidArgument);
    intoFolder |= IsPathSeparator(destination.back());
    return Native(intoFolder ? JoinPath(destination, QFileInfo(source).fileName()) : destination);
}

double SizeOf(const QString& path)
{
    if (!Exists(path, Entry::Folder))
        return static_cast<double>(QFileInfo(path).size());
    double size = 0;
    for (const QString& child : Children(path, Entry::File) + RealSubfolders(path))
        size += SizeOf(child);
    return size;
}

Value ByteCount(double size)
{
    return size <= INT32_MAX ? Value(static_cast<int>(size)) : Value(size);
}

Value OpenForMode(const QString& path, int mode, bool create, int format)
{
    enum {
        ForReading = 1,
        ForWriting = 2,
        ForAppending = 8
    };
    constexpr int Unicode = -1;
    if (mode != ForReading && mode != ForWriting && mode != ForAppending)
        Raise(Fault::InvalidArgument);
    if (!path.isEmpty() && !QFileInfo::exists(path)) {
        if (!create)
            RaiseMissing(Exists(QFileInfo(path).path(), Entry::Folder) ? Entry::File : Entry::Folder);
        CheckFileCall(OpenFileShared(path, OpenMode::Append).IsOpen());
    }
    return OpenTextStream(path,
                          mode == ForReading   ? OpenMode::Read
                          : mode == ForWriting ? OpenMode::Write
                                               : OpenMode::Append,
                          format == Unicode);
}

/// The arguments are the name, whether to overwrite, and whether to write UTF-16.
Value CreateText(const QString& path, Arguments a)
{
    return OpenTextStream(path, BooleanOr(a, 1, true) ? OpenMode::Write : OpenMode::CreateNew, BooleanOr(a, 2, false));
}

QString WithoutClosingSeparators(QString path)
{
    while (path.size() > 1 && IsPathSeparator(path.back()))
        path.chop(1);
    return path;
}

QString DriveNameOf(const QString& path)
{
    if (path.startsWith("\\\\"))
        return "\\\\" + path.mid(2).section('\\', 0, 1);
    return path.size() >= 2 && path[1] == ':' ? path.left(2) : path.startsWith('/') ? "/" : "";
}

QString FileNameOf(const QString& path)
{
    return GetFileNameOfPath(WithoutClosingSeparators(path));
}

QString ParentNameOf(const QString& path)
{
    const QString name = FileNameOf(path);
    const QString parent = name.isEmpty() ? QString() : WithoutClosingSeparators(path).chopped(name.size());
    return parent.chopped(!parent.isEmpty()) == DriveNameOf(path) && path[0] != '\\' ? parent
                                                                                     : WithoutClosingSeparators(parent);
}

Value MakeFolder(const QString& path);

/// The file system on which a folder lies.
class Drive final : public NativeObject<Drive> {
public:
    static constexpr const char* ClassName = "Drive";
    static constexpr const char* DefaultMember = "Path";

    Drive(QString name, QString folder) : m_name(std::move(name)), m_folder(std::move(folder)) {}

    static std::span<const Member> Members()
    {
        static constexpr Member members[] = {
            Property("Path", Gives<&Drive::m_name>),         Property("DriveLetter", Gives<&Drive::Letter>),
            Property("DriveType", Gives<&Drive::DriveType>), Property("IsReady", Gives<&Drive::IsReady>),
            Property("RootFolder", Gives<&Drive::Root>),     Property("FreeSpace", Gives<&Drive::Free>),
            Property("AvailableSpace", Gives<&Drive::Free>), Property("TotalSize", Gives<&Drive::Total>)};
        return members;
    }

private:
    platform::DiskSpace Space() const { return platform::GetDiskSpace(m_folder).value_or(platform::DiskSpace()); }
    QString Letter() const { return m_name.endsWith(':') ? m_name.left(1).toUpper() : QString(); }
    int DriveType() const
    {
        enum {
            Fixed = 2,
            Network = 3
        };
        return platform::IsOnNetworkDrive(m_folder) ? Network : Fixed;
    }
    bool IsReady() const { return Exists(m_folder, Entry::Folder); }
    Value Root() const { return MakeFolder(Native(WithTrailingSeparator(m_name))); }
    double Free() const { return static_cast<double>(Space().available); }
    double Total() const { return static_cast<double>(Space().total); }

    QString m_name;
    QString m_folder;
};

/// A File or a Folder.
class Item final : public NativeObject<Item> {
public:
    static constexpr const char* ClassName = "File";
    static constexpr const char* DefaultMember = "Path";

    Item(QString path, Entry kind) : m_path(std::move(path)), m_kind(kind) {}

    QString TypeName() const override { return m_kind == Entry::File ? ClassName : "Folder"; }

    static std::span<const Member> Members()
    {
        static constexpr Member members[] = {
            Property("Path", Gives<&Item::m_path>),
            Property("ShortPath", Gives<&Item::m_path>),
            Property("Name", Gives<&Item::Name>, [](Item& self, Arguments a) { self.Rename(ToText(a[0])); }),
            Property("ShortName", Gives<&Item::Name>),
            Property("Size", Gives<&Item::Size>),
            Property("Type", Gives<&Item::Description>),
            Property("Attributes", Gives<&Item::Attributes>,
                     [](Item& self, Arguments a) { self.SetAttributes(ToLong(a[0])); }),
            Property("DateCreated", Gives<&Item::Time<QFile::FileBirthTime>>),
            Property("DateLastModified", Gives<&Item::Time<QFile::FileModificationTime>>),
            Property("DateLastAccessed", Gives<&Item::Time<QFile::FileAccessTime>>),
            Property("ParentFolder", Gives<&Item::Parent>),
            Property("Drive", Gives<&Item::OwnDrive>),
            Property("IsRootFolder", Gives<&Item::IsRoot>),
            Property("Files", Gives<&Item::Content<Entry::File>>),
            Property("SubFolders", Gives<&Item::Content<Entry::Folder>>),
            Method("Copy", 1, 2, Calls<&Item::CopyTo>),
            Method("Move", 1, 1, Calls<&Item::MoveTo>),
            Method("Delete", 0, 1, Calls<&Item::Remove>),
            Method("OpenAsTextStream", 0, 2, Calls<&Item::Open>),
            Method("CreateTextFile", 1, 3, Calls<&Item::CreateTextFile>)};
        return members;
    }

private:
    enum Attribute {
        ReadOnly = 1,
        Hidden = 2,
        Directory = 16,
        Archive = 32
    };

    const QString& Existing() const
    {
        if (!Exists(m_path, m_kind))
            RaiseMissing(m_kind);
        return m_path;
    }

    QString Name() const { return QFileInfo(m_path).fileName(); }
    Value Size() const { return ByteCount(SizeOf(Existing())); }
    bool IsRoot() const { return QFileInfo(m_path).isRoot(); }
    Value Parent() const { return IsRoot() ? Value::Nothing() : MakeFolder(QFileInfo(m_path).path()); }
    Value OwnDrive() const { return new Drive("/", m_kind == Entry::Folder ? m_path : QFileInfo(m_path).path()); }

    QString Description() const
    {
        return m_kind == Entry::Folder ? "File folder" : (QFileInfo(m_path).suffix().toUpper() + " File").trimmed();
    }

    int Attributes() const
    {
        return (IsReadOnly(Existing()) ? ReadOnly : 0) | (Name().startsWith('.') ? Hidden : 0) |
               (m_kind == Entry::Folder ? Directory : Archive);
    }

    void SetAttributes(int attributes)
    {
        if (m_kind == Entry::File)
            CheckFileCall(platform::SetFileReadOnly(m_path, attributes & ReadOnly));
    }

    /// Not every file system knows when a file was made.
    template <QFile::FileTime Which>
    Value Time() const
    {
        const QFileInfo info(Existing());
        const QDateTime time = info.fileTime(Which).isValid() ? info.fileTime(Which) : info.lastModified();
        return Value::Date(TimeValueToOleDate(UtcMillisecondsToTimeValue(time.toMSecsSinceEpoch())));
    }

    template <Entry Kind>
    Value Content() const
    {
        if (m_kind != Entry::Folder)
            Raise(Fault::NoSuchMember);
        std::vector<Value> items;
        QStringList names;
        for (const QString& path : Children(Existing(), Kind)) {
            items.emplace_back(new Item(path, Kind));
            names += QFileInfo(path).fileName();
        }
        return MakeCollection(Kind == Entry::File ? "Files" : "Folders", std::move(items), names);
    }

    void Relocate(const QString& target)
    {
        CheckFileCall(platform::MoveFile(Existing(), target));
        m_path = target;
    }

    void Rename(const QString& name) { Relocate(QFileInfo(m_path).dir().filePath(name)); }
    void MoveTo(Arguments a) { Relocate(TargetFor(m_path, ToText(a[0]))); }
    void CopyTo(Arguments a) { Copy(Existing(), TargetFor(m_path, ToText(a[0])), BooleanOr(a, 1, true)); }
    void Remove(Arguments a) { Delete(Existing(), BooleanOr(a, 0, false)); }
    Value Open(Arguments a) { return OpenForMode(m_path, LongOr(a, 0, 1), false, LongOr(a, 1, 0)); }
    Value CreateTextFile(Arguments a) { return CreateText(Native(m_path + '/' + ToText(a[0])), a); }

    QString m_path;
    Entry m_kind;
};

Value MakeFolder(const QString& path)
{
    return new Item(path, Entry::Folder);
}

class FileSystemObject final : public NativeObject<FileSystemObject> {
public:
    static constexpr const char* ClassName = "FileSystemObject";

    static std::span<const Member> Members()
    {
        using F = FileSystemObject;
        static constexpr Member members[] = {
            Method("FileExists", 1, 1, Calls<&F::Has<Entry::File>>),
            Method("FolderExists", 1, 1, Calls<&F::Has<Entry::Folder>>),
            Method("GetFile", 1, 1, Calls<&F::Get<Entry::File>>),
            Method("GetFolder", 1, 1, Calls<&F::Get<Entry::Folder>>),
            Method("CopyFile", 2, 3, Calls<&F::CopyAll<Entry::File>>),
            Method("CopyFolder", 2, 3, Calls<&F::CopyAll<Entry::Folder>>),
            Method("MoveFile", 2, 2, Calls<&F::MoveAll<Entry::File>>),
            Method("MoveFolder", 2, 2, Calls<&F::MoveAll<Entry::Folder>>),
            Method("DeleteFile", 1, 2, Calls<&F::DeleteAll<Entry::File>>),
            Method("DeleteFolder", 1, 2, Calls<&F::DeleteAll<Entry::Folder>>),
            Method("CreateFolder", 1, 1, Calls<&F::CreateFolder>),
            Method("CreateTextFile", 1, 3, [](F&, Arguments a) { return CreateText(Native(ToText(a[0])), a); }),
            Method("OpenTextFile", 1, 4, Calls<&F::OpenTextFile>),
            Method("BuildPath", 2, 2, Calls<&F::BuildPath>),
            Method("GetAbsolutePathName", 1, 1, OnPath<AbsoluteNameOf>),
            Method("GetFileName", 1, 1, OnPath<FileNameOf>),
            Method("GetBaseName", 1, 1, OnPath<BaseNameOf>),
            Method("GetExtensionName", 1, 1, OnPath<ExtensionOf>),
            Method("GetParentFolderName", 1, 1, OnPath<ParentNameOf>),
            Method("GetDriveName", 1, 1, OnPath<DriveNameOf>),
            Method("GetTempName", 0, 0, Calls<&F::TempName>),
            Method("GetSpecialFolder", 1, 1, Calls<&F::SpecialFolder>),
            Method("DriveExists", 1, 1, OnPath<DriveExists>),
            Method("GetDrive", 1, 1, OnPath<GetDrive>),
            Property("Drives", Calls<&F::Drives>)};
        return members;
    }

private:
    template <auto Function>
    static Value OnPath(FileSystemObject&, Arguments a)
    {
        return Function(ToText(a[0]));
    }

    static QString AbsoluteNameOf(const QString& path) { return Native(path.isEmpty() ? "." : path); }
    static QString BaseNameOf(const QString& path) { return QFileInfo(FileNameOf(path)).completeBaseName(); }
    static QString ExtensionOf(const QString& path) { return QFileInfo(FileNameOf(path)).suffix(); }

    static QString DriveOf(const QString& spec)
    {
        return spec.size() == 1 && spec != "/" ? spec + ':' : DriveNameOf(spec);
    }
    static QString RootOf(const QString& spec) { return Native(WithTrailingSeparator(DriveOf(spec))); }
    static bool DriveExists(const QString& spec)
    {
        return !DriveOf(spec).isEmpty() && Exists(RootOf(spec), Entry::Folder);
    }

    static Value GetDrive(const QString& spec)
    {
        if (!DriveExists(spec))
            Raise(Fault::DeviceUnavailable);
        return new Drive(DriveOf(spec), RootOf(spec));
    }

    Value Drives(Arguments)
    {
        std::vector<Value> drives;
        QStringList names;
        for (const QChar letter : QString("/ABCDEFGHIJKLMNOPQRSTUVWXYZ")) {
            if (DriveExists(letter)) {
                drives.push_back(GetDrive(letter));
                names += letter;
            }
        }
        return MakeCollection("Drives", std::move(drives), names);
    }

    template <Entry Kind>
    bool Has(Arguments a)
    {
        return Exists(Native(ToText(a[0])), Kind);
    }

    template <Entry Kind>
    Value Get(Arguments a)
    {
        if (!Has<Kind>(a))
            RaiseMissing(Kind);
        return new Item(Native(ToText(a[0])), Kind);
    }

    template <Entry Kind>
    void CopyAll(Arguments a)
    {
        for (const QString& source : Matching(ToText(a[0]), Kind))
            Copy(source, TargetFor(source, ToText(a[1]), HasWildcard(ToText(a[0]))), BooleanOr(a, 2, true));
    }

    template <Entry Kind>
    void MoveAll(Arguments a)
    {
        for (const QString& source : Matching(ToText(a[0]), Kind))
            CheckFileCall(platform::MoveFile(source, TargetFor(source, ToText(a[1]), HasWildcard(ToText(a[0])))));
    }

    template <Entry Kind>
    void DeleteAll(Arguments a)
    {
        for (const QString& path : Matching(ToText(a[0]), Kind))
            Delete(path, BooleanOr(a, 1, false));
    }

    Value CreateFolder(Arguments a)
    {
        const QString path = Native(ToText(a[0]));
        if (QFileInfo::exists(path))
            Raise(Fault::FileExists);
        if (path.isEmpty() || !Exists(QFileInfo(path).path(), Entry::Folder))
            Raise(Fault::PathNotFound);
        CheckFileCall(platform::CreateFolders(path));
        return MakeFolder(path);
    }

    Value OpenTextFile(Arguments a)
    {
        return OpenForMode(Native(ToText(a[0])), LongOr(a, 1, 1), BooleanOr(a, 2, false), LongOr(a, 3, 0));
    }

    QString BuildPath(Arguments a)
    {
        const QString folder = ToText(a[0]);
        const QString name = ToText(a[1]);
        if (folder.isEmpty() || name.isEmpty())
            return folder + name;
        return JoinPath(folder, name.mid(IsPathSeparator(name.front())));
    }

    QString TempName(Arguments)
    {
        return QString::asprintf("rad%05X.tmp", QRandomGenerator::global()->bounded(0x100000));
    }

    /// The system's two folders do not exist here; the program's own stands for them.
    Value SpecialFolder(Arguments a)
    {
        constexpr int TemporaryFolder = 2;
        const int which = ToLong(a[0]);
        if (which < 0 || which > TemporaryFolder)
            Raise(Fault::InvalidArgument);
        return MakeFolder(Native(which == TemporaryFolder ? GetTempDirectory() : GetProgramFolders().program));
    }
};

} // namespace

Value MakeFileSystemObject()
{
    return new FileSystemObject;
}

} // namespace vbs

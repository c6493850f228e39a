#include "platform/drive_calls.h"

#include "platform/native_names.h"
#include "platform/process.h"

#include <QFile>
#include <QStringList>

#include <algorithm>
#include <array>
#include <cerrno>
#include <climits>
#include <condition_variable>
#include <deque>
#include <map>
#include <system_error>
#include <thread>
#include <vector>

#include <fcntl.h>
#include <poll.h>
#include <sys/statvfs.h>
#include <unistd.h>

namespace platform {

using Clock = std::chrono::steady_clock;
using namespace std::chrono_literals;

class Drive {
public:
    explicit Drive(QByteArray root, std::function<void()> beforeCall = {},
                   std::chrono::milliseconds longestCall = LongestDriveCall)
        : m_root(std::move(root)), m_beforeCall(std::move(beforeCall)), m_longestCall(longestCall)
    {
    }

    const QByteArray& Root() const { return m_root; }
    std::mutex& ShareLock() { return m_shareLock; }
    bool Make(const std::function<void()>& work, const DriveCall& how);
    bool IsSilent();
    std::chrono::milliseconds Shorten(std::chrono::milliseconds time) const
    {
        return time * m_longestCall.count() / LongestDriveCall.count();
    }

private:
    struct Call {
        bool isDone = false;
        bool isLeftBehind = false;
        std::condition_variable answered;
    };

    void Run(Call& call, const std::function<void()>& work);

    QByteArray m_root;
    std::function<void()> m_beforeCall;
    std::chrono::milliseconds m_longestCall;
    std::mutex m_shareLock;

    std::mutex m_lock;
    int m_leftBehind = 0;
    Clock::time_point m_silentSince;
    std::vector<std::function<void()>> m_cleanUps;
};

namespace {

thread_local Drive* calledDrive = nullptr;

/// Threads that wait for the next call, and end when none comes. Never destroyed, since some may hang at the end.
class CallThreads {
public:
    void Run(std::function<void()> call)
    {
        const std::scoped_lock lock(m_lock);
        if (m_idle <= static_cast<int>(m_calls.size()))
            std::thread([this] { Loop(); }).detach();
        m_calls.push_back(std::move(call));
        m_called.notify_one();
    }

private:
    void Loop()
    {
        constexpr auto LongestRest = 30s;
        SetThreadName("DriveCalls");
        std::unique_lock lock(m_lock);
        while (true) {
            ++m_idle;
            const bool called = m_called.wait_for(lock, LongestRest, [this] { return !m_calls.empty(); });
            --m_idle;
            if (!called)
                return;
            {
                const std::function<void()> call = std::move(m_calls.front());
                m_calls.pop_front();
                lock.unlock();
                call();
            }
            lock.lock();
        }
    }

    std::mutex m_lock;
    std::condition_variable m_called;
    std::deque<std::function<void()>> m_calls;
    int m_idle = 0;
};

CallThreads& TheCallThreads()
{
    static CallThreads& threads = *new CallThreads;
    return threads;
}

/// What a thread has begun without an answer, it must not end with one: it may have taken a file for missing.
class Distrust {
public:
    void Begin(const Drive& drive)
    {
        const auto known = std::ranges::find(m_entries, &drive, &Entry::drive);
        Entry& entry = known != m_entries.end() ? *known : *std::ranges::min_element(m_entries, {}, &Entry::end);
        entry = {&drive, Clock::now() + drive.Shorten(Duration)};
    }
    bool Holds(const Drive& drive) const
    {
        const auto entry = std::ranges::find(m_entries, &drive, &Entry::drive);
        return entry != m_entries.end() && Clock::now() < entry->end;
    }

private:
    static constexpr std::chrono::milliseconds Duration = 3s;
    static constexpr std::size_t MostDrives = 8;

    struct Entry {
        const Drive* drive = nullptr;
        Clock::time_point end;
    };

    // Also files that are closed at the very end come here, when the thread's other objects have gone.
    std::array<Entry, MostDrives> m_entries;
};

static_assert(std::is_trivially_destructible_v<Distrust>);

thread_local Distrust distrust;

bool MayHang(const QByteArray& fileSystem)
{
    constexpr std::array Types = {"afs",   "autofs", "ceph", "cifs", "coda",  "lustre",
                                  "ncpfs", "nfs",    "nfs4", "smb3", "smbfs", "9p"};
    return fileSystem.startsWith("fuse") ||
           std::ranges::any_of(Types, [&](const char* type) { return fileSystem == type; });
}

/// As the list of mounts has it, with a blank as "\040".
QByteArray Unescape(const QByteArray& field)
{
    constexpr int Digits = 3;
    QByteArray text;
    for (qsizetype at = 0; at < field.size(); ++at) {
        bool isCode = false;
        const int code = field[at] == '\\' ? field.mid(at + 1, Digits).toInt(&isCode, 8) : 0;
        text += isCode ? static_cast<char>(code) : field[at];
        at += isCode ? Digits : 0;
    }
    return text;
}

/// Those that may hang, by the folder where they are. Never destroyed, as above.
class Drives {
public:
    using List = std::map<QString, Drive*>;

    std::shared_ptr<const List> Mounted()
    {
        const std::scoped_lock lock(m_lock);
        // Each call for a file comes here, while drives come and go once in a while.
        const Clock::time_point now = Clock::now();
        if (m_list && now < m_nextLook)
            return m_list;
        m_nextLook = now + LookPause;
        // The system tells of a change without being asked for the list.
        pollfd change{.fd = m_mounts, .events = POLLPRI, .revents = 0};
        if (!m_list || poll(&change, 1, 0) > 0)
            Read();
        return m_list;
    }
    void Add(const QString& folder, Drive* drive)
    {
        const std::scoped_lock lock(m_lock);
        m_standIns[folder.toCaseFolded()] = drive;
        m_list.reset();
    }

private:
    static constexpr std::chrono::milliseconds LookPause = 100ms;

    void Read()
    {
        constexpr int MountId = 0, MountPoint = 4, FirstOption = 6;
        QByteArray text;
        std::array<char, 4096> part;
        ssize_t count = 0;
        lseek(m_mounts, 0, SEEK_SET);
        while ((count = read(m_mounts, part.data(), part.size())) > 0)
            text.append(part.data(), count);
        auto list = std::make_shared<List>(m_standIns);
        for (const QByteArray& line : text.split('\n')) {
            const QList<QByteArray> fields = line.split(' ');
            const qsizetype dash = fields.indexOf("-", FirstOption);
            // Nothing goes on without the root.
            if (dash < 0 || dash + 1 >= fields.size() || fields[MountPoint] == "/" || !MayHang(fields[dash + 1]))
                continue;
            const QByteArray root = Unescape(fields[MountPoint]);
            // What is mounted there later does not wait for this one's calls.
            Drive*& drive = m_known[fields[MountId] + ' ' + root];
            if (!drive)
                drive = new Drive(root);
            (*list)[QFile::decodeName(root).toCaseFolded()] = drive;
        }
        m_list = std::move(list);
    }

    std::mutex m_lock;
    const int m_mounts = open("/proc/self/mountinfo", O_RDONLY | O_CLOEXEC);
    std::map<QByteArray, Drive*> m_known;
    List m_standIns;
    std::shared_ptr<const List> m_list;
    Clock::time_point m_nextLook;
};

Drives& TheDrives()
{
    static Drives& drives = *new Drives;
    return drives;
}

/// Never destroyed, as above.
struct FilesOnDrives {
    std::mutex lock;
    std::map<int, std::shared_ptr<FileOnDrive>> files;
    std::atomic<std::size_t> count = 0;
};

FilesOnDrives& TheFilesOnDrives()
{
    static FilesOnDrives& files = *new FilesOnDrives;
    return files;
}

std::optional<QString> ReadLink(const QString& path)
{
    std::array<char, PATH_MAX> target;
    const ssize_t length = readlink(QFile::encodeName(path).constData(), target.data(), target.size());
    return length > 0 ? std::optional(QFile::decodeName(QByteArray(target.data(), length))) : std::nullopt;
}

bool NoAnswer()
{
    return FailWith(ETIMEDOUT);
}

} // namespace

bool Drive::Make(const std::function<void()>& work, const DriveCall& how)
{
    std::unique_lock lock(m_lock);
    const bool isSilent = m_leftBehind > 0;
    if (isSilent)
        distrust.Begin(*this);
    if (isSilent && how.isCleanUp)
        m_cleanUps.push_back(work);
    const bool isRefused = isSilent || distrust.Holds(*this);
    if (isSilent || (isRefused && !how.isCleanUp))
        return NoAnswer();
    lock.unlock();

    const Clock::time_point start = Clock::now();
    const auto call = std::make_shared<Call>();
    try {
        TheCallThreads().Run([this, call, work] { Run(*call, work); });
    } catch (const std::system_error&) {
        work(); // The computer has no more threads.
        return true;
    }
    lock.lock();
    if (call->answered.wait_for(lock, Shorten(how.patience), [&] { return call->isDone; }))
        return !isRefused || NoAnswer();
    call->isLeftBehind = true;
    if (m_leftBehind++ == 0)
        m_silentSince = start;
    distrust.Begin(*this);
    return NoAnswer();
}

void Drive::Run(Call& call, const std::function<void()>& work)
{
    calledDrive = this;
    if (m_beforeCall)
        m_beforeCall();
    work();
    std::unique_lock lock(m_lock);
    while (call.isLeftBehind && m_leftBehind == 1 && !m_cleanUps.empty()) {
        const std::vector<std::function<void()>> cleanUps = std::exchange(m_cleanUps, {});
        lock.unlock();
        for (const auto& cleanUp : cleanUps)
            cleanUp();
        lock.lock();
    }
    m_leftBehind -= call.isLeftBehind;
    call.isDone = true;
    call.answered.notify_one();
    calledDrive = nullptr;
}

bool Drive::IsSilent()
{
    const std::scoped_lock lock(m_lock);
    return m_leftBehind > 0 && Clock::now() - m_silentSince >= m_longestCall;
}

Drive* FindDrive(const QString& path)
{
    constexpr int MostLinks = 40;
    if (calledDrive || path.isEmpty())
        return nullptr;
    const auto drives = TheDrives().Mounted();
    if (drives->empty())
        return nullptr;
    QStringList names = PathAsWritten(path).split('/', Qt::SkipEmptyParts);
    QString folder;
    for (int links = 0; !names.isEmpty() && links < MostLinks;) {
        const QString name = names.takeFirst();
        if (name == u".")
            continue;
        if (name == u"..") {
            folder.truncate(std::max<qsizetype>(folder.lastIndexOf('/'), 0));
            continue;
        }
        QString next = folder + '/' + name;
        if (const auto drive = drives->find(next.toCaseFolded()); drive != drives->end())
            return drive->second;
        std::optional<QString> target = ReadLink(next);
        if (!target && errno == ENOENT && !names.isEmpty()) {
            const std::optional<QString> spelling = FindSpelling(folder, name);
            if (!spelling)
                return nullptr;
            next = folder + '/' + *spelling;
            target = ReadLink(next);
        }
        if (!target) {
            folder = next;
            continue;
        }
        ++links;
        names = target->split('/', Qt::SkipEmptyParts) + names;
        if (target->startsWith('/'))
            folder.clear();
    }
    return nullptr;
}

bool MakeDriveCall(Drive& drive, std::function<void()> work, const DriveCall& how)
{
    return drive.Make(work, how);
}

bool IsMakingDriveCall()
{
    return calledDrive != nullptr;
}

DriveAnswer AskDrive(const QString& path)
{
    Drive* const drive = FindDrive(path);
    if (!drive)
        return DriveAnswer::Prompt;
    const auto ask = [root = drive->Root()] {
        struct statvfs status;
        statvfs(root.constData(), &status);
        return true; // An error is an answer, too.
    };
    if (CallDrive(drive, ask, false, {.patience = 1s}))
        return DriveAnswer::Prompt;
    return drive->IsSilent() ? DriveAnswer::None : DriveAnswer::Late;
}

OwnedDescriptor::~OwnedDescriptor()
{
    if (m_descriptor >= 0)
        close(m_descriptor);
}

void NoteFileOnDrive(int descriptor, Drive* drive)
{
    if (!drive || descriptor < 0)
        return;
    auto& [lock, files, count] = TheFilesOnDrives();
    const std::scoped_lock locked(lock);
    files[descriptor] = std::make_shared<FileOnDrive>(*drive);
    count = files.size();
}

std::shared_ptr<FileOnDrive> FindFileOnDrive(int descriptor)
{
    auto& [lock, files, count] = TheFilesOnDrives();
    if (count == 0 || calledDrive)
        return nullptr;
    const std::scoped_lock locked(lock);
    const auto file = files.find(descriptor);
    return file != files.end() ? file->second : nullptr;
}

std::shared_ptr<FileOnDrive> TakeFileOnDrive(int descriptor)
{
    auto& [lock, files, count] = TheFilesOnDrives();
    if (count == 0)
        return nullptr;
    const std::scoped_lock locked(lock);
    const auto taken = files.extract(descriptor);
    count = files.size();
    return taken ? taken.mapped() : nullptr;
}

std::mutex* ShareLockOfDrive()
{
    return calledDrive ? &calledDrive->ShareLock() : nullptr;
}

void StandInForDrive(const QString& folder, std::function<void()> beforeCall, std::chrono::milliseconds longestCall)
{
    TheDrives().Add(folder, new Drive(QFile::encodeName(folder), std::move(beforeCall), longestCall));
}

} // namespace platform

#include "platform/drive_calls.h"

#include "platform/native_names.h"
#include "platform/process.h"
#include "platform/stop_signal.h"
#include "platform/wait_turns.h"

#include <QFile>
#include <QHash>
#include <QStringList>

#include <algorithm>
#include <array>
#include <cerrno>
#include <climits>
#include <condition_variable>
#include <cstdlib>
#include <deque>
#include <map>
#include <string_view>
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
    explicit Drive(QByteArray root, bool isServedByProgram, std::chrono::milliseconds longestSilence,
                   std::function<void()> beforeCall = {})
        : m_root(std::move(root)), m_isServedByProgram(isServedByProgram), m_beforeCall(std::move(beforeCall)),
          m_longestSilence(longestSilence)
    {
    }

    const QByteArray& Root() const { return m_root; }
    std::mutex& ShareLock() { return m_shareLock; }
    bool Make(const std::function<void()>& work, DriveCall kind);
    bool IsSilent() const { return m_leftBehind > 0; }
    bool IsLost()
    {
        const std::scoped_lock lock(m_lock);
        for (const std::shared_ptr<Call>& call : m_callsLeftBehind)
            LookForSign(*call);
        return !m_callsLeftBehind.empty() &&
               Clock::now() - std::max(m_lastSign, m_callsLeftBehind.front()->start) >= m_longestSilence * 3 / 2;
    }
    bool IsLate();

private:
    struct Call {
        const Clock::time_point start = Clock::now();
        bool isDone = false;
        Clock::time_point end = {}; ///< once it is done
        bool isLeftBehind = false;
        pid_t thread = 0;
        std::optional<long> sleeps; ///< of that thread, up to the last look
    };

    // Under the lock.
    std::shared_ptr<Call> Begin(const std::function<void()>& work);
    bool IsGivenUp(const std::shared_ptr<Call>& call);
    void Ask();
    void LookForSign(Call& call);
    void NoteSign(const Call& call);
    Clock::duration SilenceOf(const Call& call) const { return Clock::now() - std::max(m_lastSign, call.start); }
    /// One that takes seconds for each answer may first have to give others that nobody waits for.
    Clock::duration LongestSilence() const
    {
        return std::clamp<Clock::duration>(m_usualSilence * 4, m_longestSilence, m_longestSilence * 2);
    }

    void Run(Call& call, const std::function<void()>& work);

    const QByteArray m_root;
    const bool m_isServedByProgram;
    const std::function<void()> m_beforeCall;
    const std::chrono::milliseconds m_longestSilence;
    std::mutex m_shareLock;

    std::mutex m_lock;
    std::condition_variable m_answered;
    Clock::time_point m_lastSign;      ///< of life
    Clock::duration m_usualSilence{0}; ///< between two of them lately
    std::atomic<int> m_leftBehind = 0;
    std::vector<std::shared_ptr<Call>> m_callsLeftBehind;
    std::shared_ptr<Call> m_question;
    bool m_isLate = false; ///< with the answer to it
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

thread_local DriveWork* currentWork = nullptr;

/// How often the thread has begun to wait for something.
long CountSleeps(pid_t thread)
{
    constexpr std::string_view Name = "\nvoluntary_ctxt_switches:";
    std::array<char, 4096> status;
    const QByteArray path = "/proc/self/task/" + QByteArray::number(thread) + "/status";
    const int file = open(path.constData(), O_RDONLY | O_CLOEXEC);
    const ssize_t size = file >= 0 ? read(file, status.data(), status.size()) : 0;
    close(file);
    const std::string_view text(status.data(), std::max<ssize_t>(size, 0));
    const std::size_t at = text.find(Name);
    return at != text.npos ? std::atol(text.data() + at + Name.size()) : 0;
}

bool MayHang(const QByteArray& fileSystem)
{
    constexpr std::array Types = {"afs",    "autofs", "ceph", "cifs", "coda", "fuse",  "fuseblk",
                                  "lustre", "ncpfs",  "nfs",  "nfs4", "smb3", "smbfs", "9p"};
    return fileSystem.startsWith("fuse.") ||
           std::ranges::any_of(Types, [&](const char* type) { return fileSystem == type; });
}

std::chrono::milliseconds LongestSilenceOf(const QByteArray& fileSystem)
{
    // A disk of this computer, such as one with NTFS, only has its file system in a program. That answers nobody while
    // it brings a large file to the disk.
    return fileSystem == "fuseblk" ? 10min : 10s;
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

/// Where a path leads, as far as it was followed.
struct Place {
    Drive* drive = nullptr;
    QString folder; ///< without links, on a local disk
    bool exists = true;
};

/// The drives that may hang, by the folder where they are, as long as none comes or goes.
class MountedDrives {
public:
    std::map<QString, Drive*> drives;

    /// To find the folder of a file takes a call for each part of its path, and many files lie in one.
    Place FollowFolder(const QString& folder) const;
    Place Follow(QString folder, QStringList names) const;

private:
    static constexpr qsizetype MostFolders = 1000;

    mutable std::mutex m_lock;
    mutable QHash<QString, Place> m_known;
};

/// Never destroyed, as above.
class Drives {
public:
    std::shared_ptr<const MountedDrives> Mounted()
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
        auto list = std::make_shared<MountedDrives>();
        list->drives = m_standIns;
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
                drive = new Drive(root, fields[dash + 1].startsWith("fuse"), LongestSilenceOf(fields[dash + 1]));
            list->drives[QFile::decodeName(root).toCaseFolded()] = drive;
        }
        m_list = std::move(list);
    }

    std::mutex m_lock;
    const int m_mounts = open("/proc/self/mountinfo", O_RDONLY | O_CLOEXEC);
    std::map<QByteArray, Drive*> m_known;
    std::map<QString, Drive*> m_standIns;
    std::shared_ptr<const MountedDrives> m_list;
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

Place MountedDrives::FollowFolder(const QString& folder) const
{
    std::unique_lock lock(m_lock);
    if (const auto known = m_known.constFind(folder); known != m_known.cend())
        return *known;
    lock.unlock();
    // With more to come, the last name may be spelled differently too.
    Place place = Follow({}, folder.split('/', Qt::SkipEmptyParts) + QStringList("."));
    lock.lock();
    if (m_known.size() >= MostFolders)
        m_known.clear();
    if (place.exists)
        m_known.insert(folder, place);
    return place;
}

Place MountedDrives::Follow(QString folder, QStringList names) const
{
    constexpr int MostLinks = 40;
    for (int links = 0; !names.isEmpty() && links < MostLinks;) {
        const QString name = names.takeFirst();
        if (name == u".")
            continue;
        if (name == u"..") {
            folder.truncate(std::max<qsizetype>(folder.lastIndexOf('/'), 0));
            continue;
        }
        QString next = folder + '/' + name;
        if (const auto drive = drives.find(next.toCaseFolded()); drive != drives.end())
            return {.drive = drive->second};
        std::optional<QString> target = ReadLink(next);
        if (!target && errno == ENOENT && !names.isEmpty()) {
            const std::optional<QString> spelling = FindSpelling(folder, name);
            if (!spelling)
                return {.exists = false};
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
    return {.folder = folder};
}

bool NoAnswer()
{
    return FailWith(ETIMEDOUT);
}

} // namespace

/// Null when the computer has no more threads.
std::shared_ptr<Drive::Call> Drive::Begin(const std::function<void()>& work)
{
    const auto call = std::make_shared<Call>();
    try {
        TheCallThreads().Run([this, call, work] { Run(*call, work); });
    } catch (const std::system_error&) {
        return nullptr;
    }
    return call;
}

void Drive::Run(Call& call, const std::function<void()>& work)
{
    std::unique_lock lock(m_lock);
    call.thread = gettid();
    lock.unlock();
    calledDrive = this;
    if (m_beforeCall)
        m_beforeCall();
    work();
    lock.lock();
    while (call.isLeftBehind && m_leftBehind == 1 && !m_cleanUps.empty()) {
        const std::vector<std::function<void()>> cleanUps = std::exchange(m_cleanUps, {});
        lock.unlock();
        for (const auto& cleanUp : cleanUps)
            cleanUp();
        lock.lock();
    }
    NoteSign(call);
    m_leftBehind -= call.isLeftBehind;
    std::erase_if(m_callsLeftBehind, [&](const auto& other) { return other.get() == &call; });
    call.isDone = true;
    call.end = Clock::now();
    m_answered.notify_all();
    calledDrive = nullptr;
}

bool Drive::IsGivenUp(const std::shared_ptr<Call>& call)
{
    if (call->isDone || SilenceOf(*call) < LongestSilence())
        return false;
    if (!std::exchange(call->isLeftBehind, true)) {
        ++m_leftBehind;
        m_callsLeftBehind.push_back(call);
    }
    return true;
}

/// A small question, whereas a call may need many answers, or a long one.
void Drive::Ask()
{
    if (m_question && !m_question->isDone)
        return;
    m_question = Begin([root = m_root] {
        struct statvfs status;
        statvfs(root.constData(), &status); // An error is an answer, too.
    });
}

void Drive::NoteSign(const Call& call)
{
    if (m_leftBehind == 0) // else it was silent
        m_usualSilence = std::max<Clock::duration>(SilenceOf(call), m_usualSilence * 9 / 10);
    m_lastSign = Clock::now();
}

void Drive::LookForSign(Call& call)
{
    const auto silence = SilenceOf(call);
    if (silence < m_longestSilence / 10)
        return;
    // A program may answer one after the other, so that a question delays the call, and is late itself. But a thread
    // that waits for it goes to sleep once for each answer.
    const long sleeps = m_isServedByProgram && call.thread != 0 ? CountSleeps(call.thread) : 0;
    if (std::exchange(call.sleeps, sleeps).value_or(sleeps) != sleeps)
        NoteSign(call);
    else if (!m_isServedByProgram || silence > LongestSilence() * 7 / 10)
        Ask();
}

bool Drive::Make(const std::function<void()>& work, DriveCall kind)
{
    std::unique_lock lock(m_lock);
    const auto wasSilent = [this] { return currentWork && std::ranges::count(currentWork->m_silent, this) > 0; };
    const auto fail = [this] {
        if (currentWork)
            currentWork->m_silent.push_back(this);
        return NoAnswer();
    };
    if (m_leftBehind > 0 && kind == DriveCall::CleanUp)
        m_cleanUps.push_back(work);
    if (m_leftBehind > 0 || (wasSilent() && kind != DriveCall::CleanUp))
        return fail();
    const std::shared_ptr<Call> call = Begin(work);
    if (!call) {
        lock.unlock();
        work();
        return true;
    }
    while (!call->isDone) {
        if (IsGivenUp(call))
            return fail();
        LookForSign(*call);
        m_answered.wait_for(lock, HasWaitTurn() ? WaitTurnInterval
                                                : std::min<std::chrono::milliseconds>(m_longestSilence / 10, 1s));
        if (Clock::now() - call->start > 100ms && IsStopRequested())
            AskForStopTime();
        if (!call->isDone && HasWaitTurn()) {
            lock.unlock();
            TakeWaitTurn();
            lock.lock();
        }
    }
    return !wasSilent() || NoAnswer();
}

bool Drive::IsLate()
{
    constexpr std::chrono::milliseconds Moment = 300ms;
    std::unique_lock lock(m_lock);
    // Who comes back after a while finds the answer of meanwhile, also for the next file on that drive.
    if (std::exchange(m_isLate, false) && m_question && m_question->isDone)
        m_question->end = Clock::now();
    // The system may answer other calls by itself for a while. The shorter the drive takes, the sooner it is asked
    // again: it may have fallen silent since.
    constexpr int AnswersToRest = 10;
    const auto isFresh = [&](const Call& question) {
        const Clock::duration rest = (question.end - question.start) * AnswersToRest;
        return question.isDone && Clock::now() - question.end <= std::min<Clock::duration>(rest, Moment);
    };
    if (m_leftBehind > 0 || (m_question && isFresh(*m_question)))
        return false;
    Ask();
    const std::shared_ptr<Call> question = m_question;
    const auto hasAnswered = [&] { return m_leftBehind > 0 || question->isDone; };
    m_isLate = question && !m_answered.wait_for(lock, Moment, hasAnswered) && !IsGivenUp(question);
    return m_isLate;
}

DriveWork::DriveWork() : m_outer(std::exchange(currentWork, this)) {}

DriveWork::~DriveWork()
{
    currentWork = m_outer;
}

Drive* FindDrive(const QString& path)
{
    if (calledDrive || path.isEmpty())
        return nullptr;
    const auto mounted = TheDrives().Mounted();
    if (mounted->drives.empty())
        return nullptr;
    const QString written = PathAsWritten(path);
    const qsizetype name = written.lastIndexOf('/') + 1;
    const Place folder = mounted->FollowFolder(written.first(name));
    if (folder.drive || !folder.exists)
        return folder.drive;
    return mounted->Follow(folder.folder, {written.sliced(name)}).drive;
}

bool IsMountedAt(const Drive& drive, const QByteArray& nativeName)
{
    return drive.Root() == nativeName;
}

bool MakeDriveCall(Drive& drive, std::function<void()> work, DriveCall kind)
{
    return drive.Make(work, kind);
}

bool IsMakingDriveCall()
{
    return calledDrive != nullptr;
}

bool AwaitDrive(const QString& path)
{
    Drive* const drive = FindDrive(path);
    const auto ask = [drive] {
        struct statvfs status;
        statvfs(drive->Root().constData(), &status); // An error is an answer, too.
        return true;
    };
    return !drive || CallDrive(drive, ask);
}

bool IsDriveSilent(const QString& path)
{
    const Drive* const drive = FindDrive(path);
    return drive && drive->IsSilent();
}

bool IsDriveLost(Drive& drive)
{
    return drive.IsLost();
}

bool IsDriveSilent(const Drive& drive)
{
    return drive.IsSilent();
}

bool IsDriveLate(const QString& path)
{
    Drive* const drive = FindDrive(path);
    return drive && drive->IsLate();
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

void StandInForDrive(const QString& folder, std::function<void()> beforeCall, std::chrono::milliseconds longestSilence)
{
    TheDrives().Add(folder, new Drive(QFile::encodeName(folder), false, longestSilence, std::move(beforeCall)));
}

} // namespace platform

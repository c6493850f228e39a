#pragma once

#include "support/test_folder.h"

#include <QDir>

#include <sched.h>
#include <sys/mount.h>

/// A drive of the test's own, which nobody outside its process sees. It keeps its files while it is unmounted. To be
/// created before any thread that is to see it.
class MountedDrive {
public:
    explicit MountedDrive(const QString& folder) : m_folder(folder.toLocal8Bit())
    {
        QDir().mkpath(folder);
        QDir().mkpath(TestPath("disk"));
        m_isAllowed = unshare(CLONE_NEWNS) == 0 && mount(nullptr, "/", nullptr, MS_REC | MS_PRIVATE, nullptr) == 0 &&
                      mount("disk", Disk(), "tmpfs", 0, nullptr) == 0;
        Mount();
    }
    ~MountedDrive()
    {
        Unmount();
        umount2(Disk(), MNT_DETACH);
    }

    /// False without the right to mount.
    bool IsAllowed() const { return m_isAllowed; }
    bool Mount() const { return mount(Disk(), m_folder, nullptr, MS_BIND, nullptr) == 0; }
    bool Unmount() const { return umount2(m_folder, MNT_DETACH) == 0; }
    /// In the system's list of drives.
    bool List() const
    {
        WriteTestFile(TestPath("fstab"), "server:/disk " + m_folder + " nfs nofail 0 0\n");
        return mount(TestPath("fstab").toLocal8Bit(), "/etc/fstab", nullptr, MS_BIND, nullptr) == 0;
    }

private:
    static QByteArray Disk() { return TestPath("disk").toLocal8Bit(); }

    const QByteArray m_folder;
    bool m_isAllowed = false;
};

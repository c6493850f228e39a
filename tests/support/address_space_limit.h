#pragma once

#include <QFile>

#include <sys/resource.h>
#include <unistd.h>

/// The test program gets no more than so many bytes of further address space.
class AddressSpaceLimit {
public:
    explicit AddressSpaceLimit(rlim_t left)
    {
        QFile memory("/proc/self/statm");
        const bool opened = memory.open(QFile::ReadOnly);
        const rlim_t used = opened ? memory.readAll().split(' ').first().toULongLong() * sysconf(_SC_PAGESIZE) : 0;
        getrlimit(RLIMIT_AS, &m_previous);
        const rlimit limit{used + left, m_previous.rlim_max};
        setrlimit(RLIMIT_AS, &limit);
    }
    ~AddressSpaceLimit() { setrlimit(RLIMIT_AS, &m_previous); }
    AddressSpaceLimit(const AddressSpaceLimit&) = delete;
    AddressSpaceLimit& operator=(const AddressSpaceLimit&) = delete;

private:
    rlimit m_previous{};
};

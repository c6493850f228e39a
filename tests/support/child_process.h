#pragma once

#include <QByteArray>
#include <QProcess>
#include <QStringList>

/// A server or program that a test starts. It ends with this object, and also when the test crashes.
class ChildProcess {
public:
    /// Debian's Python, which finds Debian's modules.
    static inline const QString Python = "/usr/bin/python3";

    /// Its error output joins the test's.
    ChildProcess(const QString& program, const QStringList& arguments);
    ~ChildProcess();

    /// The next line of its output, without the line end; empty when the program has ended.
    QByteArray ReadLine();
    /// SIGTERM; returns the exit code, or -1 when it did not end by itself.
    int Terminate();
    /// SIGKILL.
    void Kill();

    QProcess& Process() { return m_process; }

private:
    QProcess m_process;
};

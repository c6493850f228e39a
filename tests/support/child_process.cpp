#include "support/child_process.h"

#include <csignal>
#include <gtest/gtest.h>
#include <sys/prctl.h>

// On a busy computer or under a sanitizer a program can take minutes to start or to end. What hangs, CTest ends.

ChildProcess::ChildProcess(const QString& program, const QStringList& arguments)
{
    m_process.setProcessChannelMode(QProcess::ForwardedErrorChannel);
    m_process.setChildProcessModifier([] { prctl(PR_SET_PDEATHSIG, SIGKILL); });
    m_process.start(program, arguments);
    EXPECT_TRUE(m_process.waitForStarted(-1)) << qPrintable(program + ": " + m_process.errorString());
}

ChildProcess::~ChildProcess()
{
    Kill();
}

QByteArray ChildProcess::ReadLine()
{
    while (!m_process.canReadLine()) {
        if (!m_process.waitForReadyRead(-1))
            return {};
    }
    return m_process.readLine().chopped(1);
}

int ChildProcess::Terminate()
{
    m_process.terminate();
    m_process.waitForFinished(-1);
    const bool ended = m_process.state() == QProcess::NotRunning && m_process.exitStatus() == QProcess::NormalExit;
    return ended ? m_process.exitCode() : -1;
}

void ChildProcess::Kill()
{
    m_process.kill();
    m_process.waitForFinished(-1);
}

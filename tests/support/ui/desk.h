#pragma once

#include "support/child_process.h"
#include "support/test_folder.h"
#include "toolkit/controls/control_id.h"
#include "toolkit/menus/command_ids.h"

#include <gtest/gtest.h>

/// A user at the windows of the built program, which runs as a process of its own. Each step waits until the program
/// lets the user do it, and names its window by a part of the title or of a text. standins/desk.cpp plays it.
class Desk {
public:
    explicit Desk(const QString& keyFile)
        : m_program("env",
                    {"QT_PLUGIN_PATH=" + StandInFolder(), "QT_QPA_GENERIC_PLUGINS=desk",
                     "CUPS_SERVER=" + TestPath("no-printers"), ProgramFolderOfBuild() + "/zelk", "--ini", keyFile})
    {
    }

    /// A command of the main menu.
    void Choose(CommandId id) { Do({"choose", QString::number(id)}); }
    /// Until the main menu offers it.
    void Await(CommandId id) { Do({"await", QString::number(id)}); }
    /// Until the user sees that he may not.
    void ExpectRefused(CommandId id) { Do({"refused", QString::number(id)}); }
    void ExpectRefused(const QString& window, const QString& caption) { Do({"refused", window, caption}); }
    /// A button, or a cell with that text.
    void Click(const QString& window, int id) { Click(window, QString::number(id)); }
    void Click(const QString& window, const QString& caption) { Do({"click", window, caption}); }
    void DoubleClick(const QString& window, const QString& cell) { Do({"open", window, cell}); }
    void Type(const QString& window, int id, const QString& text) { Type(window, QString::number(id), text); }
    void Type(const QString& window, const QString& field, const QString& text) { Do({"type", window, field, text}); }

    /// The exit code, once the program has ended by itself.
    int WaitForEnd()
    {
        QProcess& process = m_program.Process();
        return process.waitForFinished(-1) && process.exitStatus() == QProcess::NormalExit ? process.exitCode() : -1;
    }

    /// When the desktop's session ends.
    int Terminate() { return m_program.Terminate(); }

private:
    void Do(const QStringList& request)
    {
        m_program.Process().write(request.join('\t').toUtf8() + '\n');
        QByteArray answer = m_program.ReadLine();
        while (!answer.isEmpty() && !answer.startsWith("desk: "))
            answer = m_program.ReadLine();
        if (answer != "desk: done")
            throw std::runtime_error(answer.isEmpty() ? "the program has ended" : answer.toStdString());
    }

    ChildProcess m_program;
};

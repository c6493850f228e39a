#pragma once

#include "app/core/application.h"
#include "engine/project/lifecycle/project_lookup.h"
#include "engine/project/model/project.h"
#include "support/example_folder.h"
#include "support/ui/dialog_driver.h"
#include "toolkit/menus/command_ids.h"
#include "toolkit/menus/command_registry.h"
#include "toolkit/style/toolkit_context.h"

#include <QApplication>
#include <QMainWindow>
#include <QTest>
#include <QTimer>

/// The whole program inside the test's process, with its main window shown and the example project measuring. For
/// the tests of app/ and journeys/. A question while it starts or ends fails the test. Make a ScriptedPrompts or a
/// DialogDriver after it.
class RunningProgram {
public:
    explicit RunningProgram(const QString& interval = "0.05", const QStringList& exampleOptions = {})
        : RunningProgram(ExampleFolder(interval, exampleOptions))
    {
    }

    explicit RunningProgram(const ExampleFolder& folder) : example(folder)
    {
        const DialogDriver nobody;
        if (!m_app.InitInstance({"zelk", "--ini", example.keyFile}) || !GetActiveProject())
            throw std::runtime_error("the example did not start");
        project = GetActiveProject();
    }

    ~RunningProgram()
    {
        const DialogDriver nobody;
        m_app.ExitInstance();
    }

    QMainWindow& Frame() const { return *qobject_cast<QMainWindow*>(TheToolkitContext().mainFrame); }

    const ExampleFolder example;

private:
    CZelkApp m_app;

public:
    std::shared_ptr<CProject> project;
};

inline bool IsEnabled(CommandId id)
{
    return TheCommandRegistry().State(id).enabled;
}

/// As the menu does; false when the command's rule refuses.
inline bool RunCommand(CommandId id)
{
    return TheCommandRegistry().Execute(id);
}

#include "toolkit/menus/running_command.h"

#include <QObject>
#include <QPointer>

#include <utility>
#include <vector>

namespace {

int runningCommands = 0;
std::vector<QPointer<QObject>> waiting;

} // namespace

RunningCommand::RunningCommand()
{
    ++runningCommands;
}

RunningCommand::~RunningCommand()
{
    if (--runningCommands > 0)
        return;
    for (const QPointer<QObject>& object : std::exchange(waiting, {})) {
        if (object)
            object->deleteLater();
    }
}

void DeleteAfterCommands(QObject& object)
{
    if (runningCommands > 0)
        waiting.emplace_back(&object);
    else
        object.deleteLater();
}

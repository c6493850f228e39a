// Measures floods of alarms in the engine, the online window and the history window. The cost of one alarm must not
// grow with their number, and none may be lost.

#include "common/connector.h"
#include "common/prompts.h"
#include "engine/settings/program/settings.h"
#include "measurements.h"
#include "toolkit/style/toolkit_context.h"

#include <QApplication>

namespace {

class ConsentingUser : public Prompts {
public:
    RequestResult Request(const RequestPrompt&) override { return REQ_YES; }
    std::optional<QString> Input(const InputPrompt&) override { return "Seen"; }

private:
    Connection<Prompts> m_connection{*this};
};

} // namespace

int main(int argc, char** argv)
{
    const QApplication application(argc, argv);
    InstallToolkitStyle();
    const ConsentingUser user;
    ChangeSettings([](BaseConfigInfo& settings) {
        settings.alarms.logging = AlarmLogging::ProjectFile;
        settings.alarms.commentOnAcknowledge = true;
        settings.alarms.backupConditions = false;
    });
    const bool complete = MeasureFlood(1000) && MeasureFlood(5000) && MeasureOnlineWindow(5000) &&
                          MeasureHistoryWindow(5000) && MeasureHistoryWindow(50000);
    return complete ? 0 : 1;
}

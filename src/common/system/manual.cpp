#include "common/system/manual.h"

#include "common/busy.h"
#include "common/files/file_content.h"
#include "common/files/files.h"
#include "common/files/paths.h"
#include "common/prompts.h"
#include "common/system/program_folders.h"
#include "common/system/program_state.h"
#include "common/system/system_info.h"
#include "common/time/clock.h"

#include <QProcess>
#include <QScopeGuard>
#include <QStandardPaths>
#include <QUrl>

#include <algorithm>
#include <cerrno>
#include <optional>

namespace {

/// Longer than a key that is held down takes to repeat itself.
constexpr double RepeatSeconds = 1;

int currentHelpTopic = 0;

/// The program that the desktop has for PDF files; empty when it names none.
QString FindPdfReader()
{
    constexpr int TimeoutMilliseconds = 3000;
    constexpr QByteArrayView CommandKey = "Exec=";
    QProcess query;
    query.start("xdg-mime", {"query", "default", "application/pdf"});
    if (!query.waitForFinished(TimeoutMilliseconds))
        return {};
    const QString entryName = QString::fromLocal8Bit(query.readAllStandardOutput()).trimmed();
    const QString entry = QStandardPaths::locate(QStandardPaths::ApplicationsLocation, entryName);
    for (const QByteArray& line : ReadFileToBuffer(entry).split('\n')) {
        if (line.startsWith(CommandKey))
            return QProcess::splitCommand(QString::fromUtf8(line.mid(CommandKey.size()))).value(0);
    }
    return {};
}

} // namespace

QString ManualPath()
{
    const char* fileName = GetProgramLanguage() == ProgramLanguage::German ? "zelk9.pdf" : "zelk9e.pdf";
    return JoinPath(GetProgramFolders().program, fileName);
}

void OpenManualAtTopic(int topic)
{
    const int shownTopic = currentHelpTopic != 0 ? currentHelpTopic : topic;
    static std::optional<int> lastTopic;
    static double lastTime = 0;
    const QScopeGuard note([&] {
        lastTopic = shownTopic;
        lastTime = GetPerformanceSeconds();
    });
    if (lastTopic == shownTopic && GetPerformanceSeconds() - lastTime < RepeatSeconds)
        return;

    const QString destination = shownTopic != 0 ? LoadResourceText(shownTopic) : QString();
    if (shownTopic != 0 && destination.isEmpty())
        return;
    const QString manual = ManualPath();
    if (!FileExists(manual)) {
        ShowSystemErrorMessage(ENOENT, manual);
        return;
    }

    // Only a reader that takes further arguments is started directly; the desktop knows best how to start the others.
    QString reader;
    DoLongWork("Help", BusyFlag::NoCancel, [&](const WorkReport&) { reader = FindPdfReader(); });
    const QString nativeManual = ToNativePath(manual);
    const QStringList arguments = ManualReaderArguments(reader, nativeManual, destination);
    if (arguments == QStringList{nativeManual} || !StartHiddenProcess(reader, arguments))
        OpenWithShell(manual);
}

int CurrentHelpTopic()
{
    return currentHelpTopic;
}

void SetCurrentHelpTopic(int topic)
{
    currentHelpTopic = topic;
}

QStringList ManualReaderArguments(const QString& reader, const QString& manual, const QString& destination)
{
    const auto is = [&reader](QStringView name) { return reader.contains(name, Qt::CaseInsensitive); };
    if (is(u"FOXIT")) {
        QStringList arguments = {manual, "/A"};
        if (!destination.isEmpty())
            arguments.append("nameddest=" + destination);
        return arguments << "zoom=100"
                         << "pagemode=bookmarks";
    }
    if (is(u"ACROBAT"))
        return {"/A", "nameddest=" + destination + "&zoom=100&pagemode=bookmarks", manual};
    const auto isAny = [&is](std::initializer_list<QStringView> names) { return std::ranges::any_of(names, is); };
    if (destination.isEmpty())
        return {manual};
    if (isAny({u"evince", u"papers", u"atril", u"xreader"}))
        return {"--named-dest=" + destination, manual};
    if (is(u"okular"))
        return {manual + '#' + destination};
    if (isAny({u"firefox", u"chromium", u"chrome"}))
        return {QUrl::fromLocalFile(manual).toString(QUrl::FullyEncoded) + "#nameddest=" + destination};
    return {manual};
}

// Shows the toolkit's controls, dialogs, charts and gauges.
//   gallery [FILTER]              a list from which to open them
//   gallery --save DIR [FILTER]   writes DIR/NAME.png for each, without a display
// FILTER is a regular expression for the names.

#include "common/connector.h"
#include "gallery/exhibit_list.h"
#include "toolkit/dialogs/window_prompts.h"
#include "toolkit/paint/shared_fonts.h"
#include "toolkit/style/toolkit_context.h"

#include <QApplication>
#include <QDir>
#include <QListWidget>
#include <QRegularExpression>

#include <cstdio>
#include <cstring>

namespace {

constexpr int UsageError = 2;

bool Save(const Exhibit& exhibit, const QDir& folder)
{
    const std::unique_ptr<QWidget> window = exhibit.make();
    window->show();
    // The first round lays out and activates, the second delivers what that has posted.
    QApplication::processEvents();
    QApplication::processEvents();
    const QString path = folder.filePath(exhibit.name + ".png");
    const bool saved = window->grab().save(path);
    std::fprintf(saved ? stdout : stderr, "%s%s\n", saved ? "" : "cannot write ", qPrintable(path));
    return saved;
}

int SaveAll(const Exhibits& exhibits, const QString& folder)
{
    QDir().mkpath(folder);
    bool allSaved = true;
    for (const Exhibit& exhibit : exhibits)
        allSaved &= Save(exhibit, QDir(folder));
    return allSaved ? EXIT_SUCCESS : EXIT_FAILURE;
}

int Browse(const Exhibits& exhibits)
{
    QListWidget list;
    list.setWindowTitle("Gallery");
    for (const Exhibit& exhibit : exhibits)
        list.addItem(exhibit.name);

    std::unique_ptr<QWidget> shown;
    QObject::connect(&list, &QListWidget::itemActivated, [&](QListWidgetItem* item) {
        shown = exhibits[list.row(item)].make();
        shown->show();
    });
    list.show();
    return QApplication::exec();
}

} // namespace

int main(int argc, char** argv)
{
    const bool save = argc > 1 && std::strcmp(argv[1], "--save") == 0;
    if (save && !qEnvironmentVariableIsSet("QT_QPA_PLATFORM"))
        qputenv("QT_QPA_PLATFORM", "offscreen");
    const QApplication application(argc, argv);
    ApplyStartUpLook(true);
    InstallToolkitStyle();
    WindowPrompts prompts;
    const Connection<Prompts> connection(prompts);

    const QStringList arguments = QApplication::arguments();
    const QRegularExpression filter(arguments.value(save ? 3 : 1));
    Exhibits exhibits = AllExhibits();
    std::erase_if(exhibits, [&](const Exhibit& exhibit) { return !exhibit.name.contains(filter); });
    if (exhibits.empty() || (save && arguments.size() < 3)) {
        std::fputs("usage: gallery [--save DIR] [FILTER]\nFILTER must match the name of an exhibit.\n", stderr);
        return UsageError;
    }
    return save ? SaveAll(exhibits, arguments[2]) : Browse(exhibits);
}

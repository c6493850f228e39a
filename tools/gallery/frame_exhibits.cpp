#include "gallery/exhibit_list.h"
#include "toolkit/bars/custom_tool_bar.h"
#include "toolkit/bars/customize_tool_bar_dialog.h"
#include "toolkit/bars/drag_tab_ctrl.h"
#include "toolkit/bars/info_bar.h"
#include "toolkit/bars/top_bar.h"
#include "toolkit/bars/x_status_bar.h"
#include "toolkit/controls/bmp_static.h"
#include "toolkit/controls/frame_button.h"
#include "toolkit/frames/line_tracker.h"
#include "toolkit/frames/mdi_client.h"
#include "toolkit/frames/mdi_frame.h"
#include "toolkit/frames/splash_window.h"
#include "toolkit/frames/split_tracker.h"
#include "toolkit/frames/tip_box.h"
#include "toolkit/frames/view_bar.h"
#include "toolkit/lists/x_list_view.h"
#include "toolkit/menus/main_menu.h"
#include "toolkit/menus/menu_look.h"
#include "toolkit/menus/popup_menu.h"

#include <QBoxLayout>
#include <QMainWindow>
#include <QMouseEvent>
#include <QPainter>
#include <QTimer>

namespace {

enum : CommandId {
    New = 1,
    Open,
    Save,
    Print,
    Pause,
    Lock,
    Start,
    Help
};

void DefineCommands()
{
    SetMenuStyle(MenuStyle::Zelk);
    CommandRegistry& commands = TheCommandRegistry();
    if (commands.Find(New))
        return;
    const CommandHandler nothing = [] {};
    const CommandRule checked = [] { return CommandState(true, true); };
    const MenuPath project{TopMenu::Project};
    commands.Define({New, "&New", project, LoadIcon(Icon::New), {QKeySequence::New}}, nothing);
    commands.Define({Open, "&Open locally...", project, LoadIcon(Icon::Open), {QKeySequence::Open}}, nothing);
    commands.Define({Save, "&Save", project, LoadIcon(Icon::Save)});
    commands.AddSeparator(project);
    commands.Define({Pause, "&Pause", project, LoadIcon(Icon::Pause)}, nothing, checked);
    commands.Define({Lock, "&Lock mainframe", project}, nothing, checked);
    commands.Define({Print, "Printer setup", MenuPath{TopMenu::Project, {"E&xtras"}}, LoadIcon(Icon::Print)}, nothing);
    commands.Define({Start, "&Start...", MenuPath{TopMenu::DataAcquisition}, LoadIcon(Icon::Start)}, nothing);
    commands.Define({Help, "&Help topics", MenuPath{TopMenu::Help}, LoadIcon(Icon::Help)}, nothing);
}

CDkToolBar* NewUserToolBar(QWidget* parent)
{
    auto* bar =
        new CDkToolBar({{New, "New"}, {Open, "Open"}, {Print, "Printer setup"}, {Start, "Start"}}, {}, "user", parent);
    bar->LoadToolBar({New, CDkToolBar::Separator, Open, Start}, false);
    return bar;
}

XStatusBar* NewStatusBar()
{
    auto* bar = new XStatusBar;
    bar->SetIndicators({{}, {1, "_____________________"}, {2, "#### ALARM ####"}, {3, "RUN"}, {4, "Mem: 999.9 MB"}});
    bar->SetPaneType(1, XPANE_PROGRESS);
    bar->SetPaneProgressPos(1, 60);
    for (const int pane : {0, 2, 3, 4})
        bar->SetPaneType(pane, {XPANE_TEXT, XPANE_VCENTER});
    bar->SetPaneBkColor(2, Qt::red);
    bar->SetPaneBkColor(3, Qt::green);
    bar->showMessage("Ready");
    return bar;
}

/// A line to drag, with a tip.
class EditorView : public XView {
public:
    EditorView()
    {
        m_tracker.line = {20, 20, 160, 60};
        m_tracker.bounds = {0, 0, 1000, 1000};
        m_tracker.showHandles = true;
        m_tip.Show(*this, 40, 60, "Channel 1\n23.5 °C at 10:42:07");
    }

protected:
    void OnDraw(QPainter& painter) override
    {
        painter.drawLine(m_tracker.line);
        m_tracker.Draw(painter, false);
    }

    void mousePressEvent(QMouseEvent* event) override
    {
        if (m_tracker.TrackAt(*this, event->position().toPoint()))
            update();
    }

private:
    CLineTracker m_tracker;
    TipBox m_tip;
};

std::unique_ptr<XListView> LogView()
{
    auto view = std::make_unique<XListView>();
    view->List().AddColumn("Time", 90);
    view->List().AddColumn("Message", 200);
    view->List().AddRow({"10:41:55", "Measurement started"});
    view->List().AddRow({"10:42:07", "Channel 1: high alarm"});
    view->List().SelectRow(1);
    view->Commands().Handle(Print, [view = view.get()] { view->OnFilePrint(); });
    view->Commands().optionsMenu = {{Print, "&Print..."}};
    return view;
}

void AddFrame(CMDIClient& client, const QString& title, std::unique_ptr<XView> view, const QRect& place)
{
    auto frame = std::make_unique<MDIFrame>();
    frame->setWindowTitle(title);
    frame->SetView(std::move(view));
    client.AddFrame(std::move(frame), place);
}

std::unique_ptr<QWidget> MainWindow()
{
    DefineCommands();
    auto window = std::make_unique<QMainWindow>();
    auto* menu = new MainMenu;
    window->setMenuBar(menu);
    menu->Rebuild();
    TheCommandRegistry().AttachTo(*window);

    auto* tools = new XToolBar;
    for (const CommandId id : {New, Open, Save, Pause, Start})
        tools->addAction(TheCommandRegistry().Action(id));
    TheCommandRegistry().UpdateStates(tools->actions());
    window->addToolBar(tools);
    window->addToolBar(Qt::LeftToolBarArea, NewUserToolBar(window.get()));
    window->setStatusBar(NewStatusBar());
    window->addDockWidget(Qt::BottomDockWidgetArea, new CViewBar(LogView(), "Messages", 1));

    auto* client = new CMDIClient;
    client->SetSaveSettings(false);
    client->SetBackgroundColors(0xFEFEFE, 0xDEDEDE);
    window->setCentralWidget(client);
    window->resize(820, 560);
    AddFrame(*client, "Editor", std::make_unique<EditorView>(), {20, 20, 300, 200});
    AddFrame(*client, "Event log", LogView(), {340, 40, 380, 180});
    return window;
}

std::unique_ptr<QWidget> PressedMenuBar()
{
    DefineCommands();
    auto menu = std::make_unique<MainMenu>();
    menu->Rebuild();
    QTimer::singleShot(0, menu.get(), [bar = menu.get()] { bar->setActiveAction(bar->actions().front()); });
    return menu;
}

std::unique_ptr<QWidget> Popup()
{
    DefineCommands();
    auto menu = std::make_unique<QMenu>();
    FillPopupMenu(*menu, {{New},
                          {Open, "&Open locally...\tCtrl+O"},
                          {Save},
                          MenuItem::Separator(),
                          {Pause},
                          {Lock},
                          MenuItem::Popup("E&xtras", {{Print}})});
    menu->setActiveAction(menu->actions().front());
    return menu;
}

std::unique_ptr<QWidget> TitledPopup()
{
    DefineCommands();
    return LoadTitledPopupMenu({{Open}, {Save}, {Lock}}, "Project");
}

std::unique_ptr<QWidget> CustomizeDialog()
{
    DefineCommands();
    auto* dock = new QWidget;
    CDkToolBar* bar = NewUserToolBar(dock);
    bar->SetArrangement({New, CDkToolBar::Separator, Start});
    auto dialog = std::make_unique<CustomizeToolBarDialog>(*bar);
    QObject::connect(dialog.get(), &QObject::destroyed, dock, &QObject::deleteLater);
    return dialog;
}

std::unique_ptr<QWidget> SmallBars()
{
    auto window = std::make_unique<QWidget>();
    auto* layout = new QVBoxLayout(window.get());
    auto* top = new CTopBarWnd;
    top->setFixedHeight(24);
    layout->addWidget(top);
    auto* info = new CInfoBar;
    info->SetText("Furnace 2 is heating");
    info->SetBitmap(LoadIcon(Icon::Information).pixmap(22));
    layout->addWidget(info);
    layout->addWidget(new CBmpStatic(LoadIcon(Icon::User).pixmap(32), "Please log in"));

    auto* buttons = new QHBoxLayout;
    using enum CFrameButton::Kind;
    for (const bool flat : {false, true}) {
        for (const CFrameButton::Kind kind : {UpArrow, DownArrow, SpinPair, Ellipsis, CloseCross}) {
            auto* button = new CFrameButton(kind);
            button->flat = button->againstBorder = flat;
            button->setFixedSize(19, 20);
            buttons->addWidget(button);
        }
    }
    layout->addLayout(buttons);

    auto* tabs = new DragTabCtrl;
    tabs->dragEnabled = true;
    for (const char* caption : {"Page 1", "Page 2", "Page 3"})
        tabs->addTab(caption);
    layout->addWidget(tabs);
    auto* splitter = new SplitTracker(true, new EditorView, LogView().release());
    splitter->SetBar(200);
    layout->addWidget(splitter, 1);
    window->resize(560, 340);
    return window;
}

std::unique_ptr<QWidget> Splash()
{
    auto splash = std::make_unique<CSplashWnd>();
    splash->overlayText = "Version 9.0";
    splash->textPosition = {24, 135};
    splash->Show();
    return splash;
}

} // namespace

void AddFrameExhibits(Exhibits& exhibits)
{
    exhibits.push_back({"frame-main-window", MainWindow});
    exhibits.push_back({"frame-menu-bar", PressedMenuBar});
    exhibits.push_back({"frame-popup", Popup});
    exhibits.push_back({"frame-titled-popup", TitledPopup});
    exhibits.push_back({"frame-customize-toolbar", CustomizeDialog});
    exhibits.push_back({"frame-small-bars", SmallBars});
    exhibits.push_back({"frame-splash", Splash});
}

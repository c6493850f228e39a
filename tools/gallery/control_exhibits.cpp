#include "gallery/exhibit_list.h"
#include "toolkit/controls/x_tab_ctrl.h"
#include "toolkit/controls/x_tool_bar.h"
#include "toolkit/dialogs/x_property_sheet.h"
#include "toolkit/trees/drag_drop_tree_ctrl.h"

#include <QMenu>
#include <QTabWidget>

namespace {

class SampleForm : public XDialog {
public:
    SampleForm() : XDialog("Form", nullptr, DialogButtons::OkCancelHelp)
    {
        Form columns = Body().Row();
        AddTexts(columns.Group("Texts"));
        AddChoices(columns.Group("Choices"));
        AddNumbers(Body().Group("Numbers"));
        Body().MultiLine(NoId, "&Comment:", m_comment, 3);
        Body().Label("A long explanation wraps at the edge of the form, so that it does not make the dialog any wider "
                     "than its fields need it to be.");
        AddButton(NoId, "Test...", [this] { SaveFields(); });
    }

private:
    void AddTexts(Form form)
    {
        form.Edit(NoId, "&Name:", m_name).MaxLength(20).Required();
        form.Password(NoId, "&Password:", m_name);
        const auto path = form.Edit(NoId, "&Folder:", m_folder);
        form.Beside(path).BrowseButton(NoId, [path] { path->setText(ChooseFile({.kind = FilePrompt::Kind::Folder})); });
        form.IpAddress(NoId, "&Address:", m_address);
        form.Combo(NoId, "&Unit:", m_unit, {"bar", "°C", "mV"});
        form.Edit(NoId, "Disabled:", m_name).SetEnabled(false);
        form.Display(NoId, "State:", "Connected");
    }

    void AddChoices(Form form)
    {
        const auto use = form.Check(NoId, "Use &parity", m_off);
        form.Choice(NoId, "Parity:", m_index, {"None", "Odd", "Even"}).EnabledIf(use);
        form.Check(NoId, "Ticked", m_on);
        form.Check(NoId, "Ticked and disabled", m_on).SetEnabled(false);
        form.Choice(NoId, "Speed:", m_index, {"9600", "19200"});
        form.Radios("Mode:", m_index, {{NoId, "Manual"}, {NoId, "Automatic"}, {NoId, "Remote"}});
    }

    void AddNumbers(Form form)
    {
        form.Number(NoId, "&Time-out:", m_count).Range(1, 999).Unit("s");
        Form range = form.Row("&Range:");
        range.Number(NoId, {}, m_limit);
        range.Number(NoId, "to", m_limit).Decimals(3).Unit("bar");
        Form others = form.Row("Retries:");
        others.Spin(NoId, {}, m_count, 0, 99);
        others.Date(NoId, "Date:", m_date);
        others.Colour(NoId, "Colour:", m_colour);
        form.Slider(NoId, "Level:", m_count, 0, 100);
    }

    QString m_name = "Furnace 1", m_folder = "/data/furnace", m_address = "192.168.0.17", m_unit = "°C";
    QString m_comment = "First line\nSecond line";
    bool m_on = true, m_off = false;
    int m_index = 1, m_count = 30;
    float m_limit = 0.1f;
    QDate m_date{2024, 3, 15};
    Color m_colour = Rgb(200, 40, 40);
};

std::unique_ptr<QWidget> Buttons()
{
    auto dialog = std::make_unique<XDialog>("Buttons", nullptr, DialogButtons::Ok);
    Form plain = dialog->Body().Row();
    plain.Button(NoId, "&Plain", {});
    plain.Button(NoId, "Save", {}, Icon::Save);
    plain.Button(NoId, "Disabled", {}, Icon::Print).SetEnabled(false);
    plain.Button(NoId, {}, {}, Icon::Up);
    plain.BrowseButton(NoId, {});
    plain.Button(NoId, "Pressed", {})->setDown(true);

    Form special = dialog->Body().Row();
    special.Button(NoId, "Rounded", {})->rounded = true;
    special.Button(NoId, "Marked", {})->SetCornerMark(Qt::red);
    special.Button(NoId, "No frame", {})->styleFlags = ButtonStyle::NoFrame;
    XButton* solid = special.Button(NoId, "Solid", {});
    solid->styleFlags = ButtonStyle::SolidBackground;
    solid->backgroundColour = Qt::yellow;
    special.Button(NoId, "A caption that wraps", {})->setFixedSize(90, 40);
    return dialog;
}

std::unique_ptr<QWidget> Tabs()
{
    auto dialog = std::make_unique<XDialog>("Tabs and toolbar", nullptr, DialogButtons::None);
    XToolBar* bar = dialog->Body().Add(NoId, new XToolBar);
    bar->setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Fixed);
    bar->addAction(LoadIcon(Icon::Start), "Start");
    bar->addAction(LoadIcon(Icon::Stop), "Stop")->setEnabled(false);
    auto* recent = new QMenu(bar);
    recent->addAction("Furnace");
    bar->AddDropDownButton(*bar->addAction(LoadIcon(Icon::Open), "Open"), *recent);

    XTabCtrl* row = dialog->Body().Add(NoId, new XTabCtrl);
    for (const char* name : {"Page 1", "Page 2", "Page 3"})
        row->addTab(name);
    row->setCurrentIndex(1);

    QTabWidget* tabs = dialog->Body().Add(NoId, new QTabWidget);
    dialog->Body().Tab(*tabs, "Channels").List(NoId, "Inputs:", {}, {"Temperature", "Pressure", "Flow"});
    dialog->Body().Tab(*tabs, "Options").Check(NoId, "Record");
    return dialog;
}

std::unique_ptr<QWidget> Tree()
{
    auto tree = std::make_unique<CDragDropTreeCtrl>();
    tree->SetImageList({LoadIcon(Icon::Folder), LoadIcon(Icon::Channel)});
    tree->ShowCheckBoxes(true);
    tree->multiSelectionKeys = {MultiSelectKey::Shift, MultiSelectKey::Control};
    QTreeWidgetItem* plant = tree->InsertItemImage("Plant", 0, 0);
    for (const char* name : {"Line 1", "Line 2"}) {
        QTreeWidgetItem* line = tree->InsertItemImage(name, 0, 0, plant);
        XTreeCtrl::SetItemBold(line, true);
        for (const char* channel : {"Temperature", "Pressure", "Flow"})
            tree->InsertItemImage(channel, 1, 1, line);
    }
    tree->SetCheckState(plant->child(1)->child(2), TreeCheck::Locked);
    tree->ApplyCheckClick(plant->child(0), TreeCheck::Checked);
    tree->expandAll();
    return tree;
}

std::unique_ptr<QWidget> Icons()
{
    auto list = std::make_unique<QListWidget>();
    list->setWrapping(true);
    list->setIconSize({16, 16});
    list->setGridSize({185, 22});
    for (const QString& name : SharedIconNames())
        new QListWidgetItem(NamedIcon(name), name, list.get());
    list->resize(760, 460);
    return list;
}

std::unique_ptr<QWidget> Sheet(bool wizard)
{
    auto sheet = std::make_unique<XPropertySheet>("Settings", nullptr, 1);
    sheet->MakePage("Passwords").Body().Password(NoId, "Password:");
    Form general = sheet->MakePage("General").Body();
    Form start = general.Group("Start-up");
    start.Check(NoId, "Reopen the last projects");
    start.Choice(NoId, "Language:", {}, {"English", "German"});
    general.Group("Files").Edit(NoId, "Data folder:");
    sheet->MakePage("Web server").Body().List(NoId, "Users:");
    if (wizard)
        sheet->SetWizardMode();
    else
        sheet->AddButton(NoId, "Print", {});
    return sheet;
}

} // namespace

void AddControlExhibits(Exhibits& exhibits)
{
    exhibits.push_back({"controls-form", [] { return std::make_unique<SampleForm>(); }});
    exhibits.push_back({"controls-buttons", Buttons});
    exhibits.push_back({"controls-tabs", Tabs});
    exhibits.push_back({"controls-tree", Tree});
    exhibits.push_back({"controls-icons", Icons});
    exhibits.push_back({"controls-sheet", [] { return Sheet(false); }});
    exhibits.push_back({"controls-wizard", [] { return Sheet(true); }});
}

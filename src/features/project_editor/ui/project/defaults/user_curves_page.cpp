#include "features/project_editor/ui/project/defaults/user_curves_page.h"

#include "common/files/crc_trailer.h"
#include "common/files/file_content.h"
#include "common/files/texts.h"
#include "common/format.h"
#include "common/log/log.h"
#include "common/log/service_message.h"
#include "common/system/program_folders.h"
#include "common/texts.h"
#include "engine/project/file/texts.h"
#include "engine/project/model/channels/project_channels.h"
#include "features/project_editor/ui/project/defaults/user_curve_list.h"
#include "toolkit/controls/x_tab_ctrl.h"
#include "workbench/dialogs/settings_controls.h"

namespace {

QString ChooseCurveFile(FilePrompt::Kind kind, const char* title)
{
    return ChooseFile({.kind = kind,
                       .title = title,
                       .startFolder = GetProgramFolders().math,
                       .description = "User curves (*.udc)",
                       .pattern = "*.udc",
                       .defaultExtension = ".udc"});
}

void ResetTables(UserCurveInfo& curve)
{
    curve.tables = {};
    UserCurvePointInfo& point = curve.tables.front().emplace_back();
    if (curve.timeReference != CurveTimeReference::Relative)
        point.time = 0;
}

} // namespace

DialogImportUserCurve::DialogImportUserCurve(UserCurveImportLayout& layout) : XDialog("User curve import")
{
    constexpr int MaxSkipped = 10000;
    constexpr int MaxCode = 255;
    constexpr int MaxInterval = 9999;
    Form form = Body();
    form.Number(IdLinesToSkip, "Number of lines to skip (header):", layout.linesToSkip).Range(0, MaxSkipped);
    form.Number(IdCharactersToSkip, "Number of characters to skip at start of line:", layout.charactersToSkip)
        .Range(0, MaxSkipped);
    form.Number(IdEndOfLine, "End of line character:", layout.endOfLine).Range(1, MaxCode);
    form.Choice(IdDecimal, "Decimal character:", layout.decimalComma, {".", ","}).Width(5);
    Form times = form.Group({});
    const auto source = times.Radios(
        {}, layout.fixedInterval,
        {{IdTimesInFile, "File contains time interval information"}, {IdFixedInterval, "Set time intervals to:"}});
    times.Number(IdInterval, {}, layout.intervalSeconds).Range(1, MaxInterval).Unit("s").EnabledIf(source->Button(1));
}

template <class Value, class Member>
Bound<Value> DialogUserCurves::OfCurrent(Member UserCurveInfo::*member)
{
    return {[this, member] { return static_cast<Value>(Current().*member); },
            [this, member](const Value& value) { Current().*member = value; }};
}

template <class Control>
Field<Control> DialogUserCurves::StoreAtOnce(Field<Control> field)
{
    return field.OnChange(field.State().store);
}

DialogUserCurves::DialogUserCurves(const CProject& project, ProjectSettings& settings, bool editable)
    : XPropertyPage("User curves"), m_curves(settings.userCurves), m_customColours(ToCustomColours(settings.userColors))
{
    const auto hasCurve = [this] { return !m_curves.empty(); };
    const auto mayChange = [this, editable] { return editable && !m_curves.empty(); };
    Form top = Body().Row();
    m_curveList = top.Choice(IdCurve, "Current user curve:", {}, {}).EnabledIf(hasCurve).OnChange([this] {
        m_points->CommitEdit();
        SelectCurve(m_curveList->currentIndex());
    });
    top.Button(
           IdAddCurve, "Add curve", [this] { OnAddCurve(); }, Icon::Add)
        .SetEnabled(editable);
    top.Button(
           IdDeleteCurve, "Delete curve", [this] { OnDeleteCurve(); }, Icon::Delete)
        .EnabledIf(mayChange);

    Form form = Body().Column().EnabledIf(mayChange);
    AddCurveSettings(form.Group("Curve settings:"));
    AddOptions(form.Row(), project);
    AddFileButtons(form.Row());
    AddExchange({}, [this, &settings] {
        m_points->CommitEdit();
        settings.userColors = ToUserColors(m_customColours);
    });
    SelectCurve(0);
}

UserCurveInfo& DialogUserCurves::Current()
{
    return m_curves.empty() ? m_noCurve : m_curves.at(m_index);
}

bool DialogUserCurves::IsRelative()
{
    return Current().timeReference == CurveTimeReference::Relative;
}

void DialogUserCurves::AddCurveSettings(Form form)
{
    StoreAtOnce(form.Edit(IdComment, "Comment:", OfCurrent<QString>(&UserCurveInfo::name))).OnChange([this] {
        m_curveList->setItemText(m_index, LineOf(m_index));
    });
    const Bound<int> shown{[this] { return static_cast<int>(Current().timeReference); }, [](int) {}};
    const auto reference = form.Radios(
        "Time reference:", shown,
        {{IdRelative, "Relative to start of measurement"}, {IdDaily, "Daily table"}, {IdWeekly, "Weekly table"}},
        Qt::Horizontal);
    reference.OnChange(
        [this, reference] { OnTimeReferenceChosen(static_cast<CurveTimeReference>(reference->Index())); });

    Form row = form.Row();
    Form table = row.Column();
    m_weekdays = table.Add(IdWeekdays, new XTabCtrl).VisibleIf([this] {
        return Current().timeReference == CurveTimeReference::Weekly;
    });
    for (const QString& day : WeekdayChoices())
        m_weekdays->addTab(day.left(2));
    connect(m_weekdays, &QTabBar::currentChanged, SignalContext(), [this] {
        m_points->CommitEdit();
        FillPointList();
    });
    m_points = table.Add(IdPoints, new UCListCtrl);
    Form buttons = row.Column();
    buttons.Widget().setSizePolicy(QSizePolicy::Fixed, QSizePolicy::Preferred);
    buttons.Button(
        IdInsert, "Insert value...", [this] { m_points->InsertPoint(); }, Icon::Add);
    buttons.Button(
        IdRemove, "Remove values", [this] { m_points->RemoveMarkedPoints(); }, Icon::Remove);
}

void DialogUserCurves::AddOptions(Form form, const CProject& project)
{
    Form options = form.Group("Options:");
    StoreAtOnce(options.Check(IdRepeat, "Repeat cycle", OfCurrent<bool>(&UserCurveInfo::repeat))).EnabledIf([this] {
        return IsRelative();
    });
    StoreAtOnce(options.Check(IdInterpolation, "Interpolation", OfCurrent<bool>(&UserCurveInfo::interpolation)));

    Form trend = form.Group("Trend window:");
    const auto shown = StoreAtOnce(
        trend.Check(IdShowInTrend, "Show curve in trend windows", OfCurrent<bool>(&UserCurveInfo::showInTrend)));
    const Bound<int> channel{[this] { return Current().scalingChannel - 1; },
                             [this](int index) { Current().scalingChannel = index + 1; }};
    StoreAtOnce(trend.Choice(IdScalingChannel, "Channel for y-scaling:", channel, ChannelChoiceLines(project)))
        .EnabledIf(shown);
    StoreAtOnce(trend.Colour(IdColour, "Color of curve:", OfCurrent<Color>(&UserCurveInfo::color)))
        .EnabledIf(shown)
        ->customColours = &m_customColours;
    StoreAtOnce(
        trend.Check(IdHide, "Hide, when channel is deactivated", OfCurrent<bool>(&UserCurveInfo::hideWithChannel)))
        .EnabledIf(shown);
}

void DialogUserCurves::AddFileButtons(Form row)
{
    row.Button(IdSave, "Save to file", [this] { OnSave(); });
    row.Button(IdLoad, "Load from file", [this] { OnLoad(); });
    row.Button(IdImport, "Import curve...", [this] { OnImport(); }).EnabledIf([this] { return IsRelative(); });
}

QString DialogUserCurves::LineOf(int index) const
{
    return Format("%d: %s", index + 1, m_curves.at(index).name);
}

void DialogUserCurves::SelectCurve(int index)
{
    const QSignalBlocker quiet[] = {QSignalBlocker(m_curveList), QSignalBlocker(m_weekdays)};
    m_index = index;
    m_curveList->clear();
    for (int curve = 0; curve < std::ssize(m_curves); ++curve)
        m_curveList->addItem(LineOf(curve));
    m_curveList->setCurrentIndex(index);
    m_weekdays->setCurrentIndex(0);
    LoadFields();
    FillPointList();
}

void DialogUserCurves::FillPointList()
{
    m_points->ShowTable(m_curves.empty() ? nullptr : &Current().tables.at(m_weekdays->currentIndex()), !IsRelative());
}

void DialogUserCurves::OnAddCurve()
{
    m_points->CommitEdit();
    ResetTables(m_curves.emplace_back());
    SelectCurve(static_cast<int>(m_curves.size()) - 1);
}

void DialogUserCurves::OnDeleteCurve()
{
    m_points->CommitEdit();
    m_curves.erase(m_curves.begin() + m_index);
    deletedCurves.push_back(m_index + 1);
    SelectCurve(0);
}

void DialogUserCurves::OnTimeReferenceChosen(CurveTimeReference reference)
{
    UserCurveInfo& curve = Current();
    if (reference == curve.timeReference)
        return;
    m_points->CommitEdit();
    curve.timeReference = reference;
    curve.repeat = curve.repeat && IsRelative();
    ResetTables(curve);
    SelectCurve(m_index);
}

void DialogUserCurves::OnSave()
{
    m_points->CommitEdit();
    const QString path = ChooseCurveFile(FilePrompt::Kind::Save, "Save user curves");
    if (!path.isEmpty() && !WriteFileWithCrc(path, WriteUserCurvesText(m_curves), true))
        ServiceMessage(text::CannotWriteFile);
}

void DialogUserCurves::OnLoad()
{
    m_points->CommitEdit();
    const QString path = ChooseCurveFile(FilePrompt::Kind::Open, "Load user curves");
    if (path.isEmpty())
        return;
    const std::optional<QByteArray> content = ReadWholeFile(path);
    if (!content)
        return ServiceMessage(text::CannotOpenFile);
    const int firstNew = static_cast<int>(m_curves.size());
    ReadUserCurvesText(*content, m_curves);
    SelectCurve(std::ssize(m_curves) > firstNew ? firstNew : m_index);
}

void DialogUserCurves::OnImport()
{
    m_points->CommitEdit();
    const QString path = SelectImportTextFile();
    UserCurveImportLayout layout;
    if (path.isEmpty() || DialogImportUserCurve(layout).DoModal() != IdOk)
        return;
    const std::optional<QByteArray> content = ReadWholeFile(path);
    if (!content) {
        WriteLogLine("DialogUserCurves::OnImport");
        return ServiceMessage(text::OperationFailed);
    }
    const std::optional<std::vector<UserCurvePointInfo>> points = ImportUserCurvePoints(*content, layout);
    if (!points || points->empty())
        return ServiceMessageText("Import error!");
    Current().tables.front() = *points;
    FillPointList();
}

#include "features/trend/ui/dialogs/graph_property_sheet.h"

#include "engine/project/model/channels/project_channels.h"
#include "features/trend/paint/state/data_sources.h"
#include "features/trend/paint/state/graph_state.h"
#include "features/trend/texts.h"

#include <QButtonGroup>
#include <QGridLayout>
#include <QRadioButton>

#include <algorithm>

namespace {

constexpr int IdAboveTrend = 3606;
constexpr int IdFromTop = 3802;
constexpr int IdFromBottom = 3805;
constexpr int IdAddDate = 3691;
constexpr int IdAddTime = 3496;
constexpr int IdTransparent = 4212;
constexpr int MostAxisLines = 30;

QRadioButton* AddRadio(QGridLayout& grid, int row, int column, int id, const QString& caption)
{
    auto* button = new QRadioButton(caption);
    SetControlId(*button, id);
    QSizePolicy policy = button->sizePolicy();
    policy.setRetainSizeWhenHidden(true);
    button->setSizePolicy(policy);
    grid.addWidget(button, row, column);
    return button;
}

} // namespace

GraphPropertySheet::GraphPropertySheet(const GraphState& state)
    : XPropertySheet(text::GraphSettingsTitle), m_screenChoice(state.screenCount - 1), m_flags(state.displayFlags),
      m_textPosition(state.eventTextPosition), m_lineCount(state.axisLines),
      m_labelStep(std::min(state.axisLabelStep, state.axisLines))
{
    SetHelpContext(text::TrendTopic(state.online).id);
    std::ranges::transform(state.screens, m_screenKinds.begin(), &GraphScreen::screenKind);
    Form common = MakePage("Common").Body();
    Form columns = common.Row();
    AddScreens(columns.Group("Screens:"), CountDigitalChannels(state.project) > 0);
    AddEventTexts(columns.Group("Events:"));
    AddAxisLines(common.Group("Y-axis"));
    common.Check(IdAlarmRanges, "Show alarm ranges", FlagBit(m_flags, GraphDisplayFlag::AlarmRanges));
    if (state.online)
        AddOnlinePage();
}

/// One row for each screen, stacked as in the window. The buttons write into the copy at once.
void GraphPropertySheet::AddScreens(Form form, bool hasDigitalChannels)
{
    QWidget* table = form.Add(NoId, new QWidget);
    auto* grid = new QGridLayout(table);
    grid->setContentsMargins({});
    grid->addWidget(new XStatic("#:"), 0, 0);
    grid->addWidget(new XStatic("Type:"), 0, 1);
    auto* counts = new QButtonGroup(table);
    for (int screen = 0; screen < MaxGraphScreens; ++screen) {
        const int row = MaxGraphScreens - screen;
        counts->addButton(AddRadio(*grid, row, 0, IdOneScreen + screen, QString::number(screen + 1)), screen);
        QRadioButton* analog = AddRadio(*grid, row, 1, IdAnalog[screen], "Analog");
        QRadioButton* digital = AddRadio(*grid, row, 2, IdDigital[screen], "Digital");
        auto* kinds = new QButtonGroup(table);
        kinds->addButton(analog, static_cast<int>(ScreenKind::Analog));
        kinds->addButton(digital, static_cast<int>(ScreenKind::Digital));
        (m_screenKinds[screen] == ScreenKind::Digital ? digital : analog)->setChecked(true);
        digital->setEnabled(screen == 0 || hasDigitalChannels);
        connect(kinds, &QButtonGroup::idClicked, table,
                [this, screen](int kind) { m_screenKinds[screen] = static_cast<ScreenKind>(kind); });
        connect(counts, &QButtonGroup::idToggled, table, [=, this] {
            m_screenChoice = counts->checkedId();
            analog->setVisible(screen <= m_screenChoice);
            digital->setVisible(screen <= m_screenChoice);
        });
    }
    counts->button(m_screenChoice)->setChecked(true);
}

void GraphPropertySheet::AddEventTexts(Form form)
{
    form.Check(IdEventTexts, "Show full event texts", FlagBit(m_flags, GraphDisplayFlag::EventTexts));
    form.Radios({}, m_textPosition,
                {{IdAboveTrend, "Above trend"}, {IdFromTop, "From top"}, {IdFromBottom, "From bottom"}});
    form.Check(IdAddDate, "Add date", FlagBit(m_flags, GraphDisplayFlag::EventDate));
    form.Check(IdAddTime, "Add time", FlagBit(m_flags, GraphDisplayFlag::EventTime));
    form.Check(IdTransparent, "Transparent text", FlagBit(m_flags, GraphDisplayFlag::EventTransparent));
}

void GraphPropertySheet::AddAxisLines(Form form)
{
    std::vector<ChoiceItem> numbers;
    for (int number = 1; number <= MostAxisLines; ++number)
        numbers.emplace_back(QString::number(number), number);
    form.ChoiceOfValues(IdLineCount, "Number of lines:", m_lineCount, numbers);
    form.ChoiceOfValues(IdLabelStep, "Steps of labelling:", m_labelStep, numbers);
}

void GraphPropertySheet::AddOnlinePage()
{
    Form extras = MakePage("Online").Body().Group("Extras:");
    extras.Check(IdKeepOnNewFile, "Do not clear window in case of relative time and new AutoFile",
                 FlagBit(m_flags, GraphDisplayFlag::KeepOnNewFile));
    extras.Check(IdNoShift, "Do not shift window", FlagBit(m_flags, GraphDisplayFlag::NoShift));
}

void GraphPropertySheet::ApplyTo(GraphState& state) const
{
    const Flags<GraphUpdate> newCurves{GraphUpdate::Channels, GraphUpdate::ResetScrollBars, GraphUpdate::KeepGroups};
    for (int screen = 0; screen < MaxGraphScreens; ++screen) {
        if (std::exchange(state.screens[screen].screenKind, m_screenKinds[screen]) != m_screenKinds[screen])
            state.updateFlags.Set(newCurves);
    }
    if (std::exchange(state.screenCount, m_screenChoice + 1) != m_screenChoice + 1)
        state.updateFlags.Set(newCurves);
    const bool hadAlarmRanges = state.Has(GraphDisplayFlag::AlarmRanges);
    state.displayFlags = m_flags;
    state.eventTextPosition = m_textPosition;
    state.axisLines = m_lineCount;
    state.axisLabelStep = std::min(m_labelStep, m_lineCount);
    if (!hadAlarmRanges && state.Has(GraphDisplayFlag::AlarmRanges))
        LoadAlarmRanges(state);
}

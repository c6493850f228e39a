#pragma once

#include "engine/project/windows/graph_kinds.h"
#include "toolkit/dialogs/x_property_sheet.h"

#include <array>

struct GraphState;

/// The settings of a trend window that have no menu command of their own. It edits a copy.
class GraphPropertySheet : public XPropertySheet {
public:
    static constexpr int IdOneScreen = 3669; ///< the other counts follow
    static constexpr std::array<int, MaxGraphScreens> IdAnalog = {3680, 3674, 3675, 3676, 3677};
    static constexpr std::array<int, MaxGraphScreens> IdDigital = {3683, 3678, 3679, 3681, 3682};
    static constexpr int IdEventTexts = 3202;
    static constexpr int IdLineCount = 3689;
    static constexpr int IdLabelStep = 4294;
    static constexpr int IdAlarmRanges = 3281;
    static constexpr int IdKeepOnNewFile = 4209;
    static constexpr int IdNoShift = 4263;

    explicit GraphPropertySheet(const GraphState& state);

    /// After IdOk. The window redraws afterwards.
    void ApplyTo(GraphState& state) const;

private:
    void AddScreens(Form form, bool hasDigitalChannels);
    void AddEventTexts(Form form);
    void AddAxisLines(Form form);
    void AddOnlinePage();

    int m_screenChoice;
    std::array<ScreenKind, MaxGraphScreens> m_screenKinds{};
    Flags<GraphDisplayFlag> m_flags;
    EventTextPosition m_textPosition;
    int m_lineCount;
    int m_labelStep;
};

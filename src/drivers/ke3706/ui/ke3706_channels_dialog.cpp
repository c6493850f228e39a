#include "drivers/ke3706/ui/ke3706_channels_dialog.h"

#include "common/numbers/number_text.h"

namespace {

constexpr int RowHeight = 18;
constexpr QSize LeastSize(400, 230);
constexpr Color Black{0x000000};
constexpr Color NumberColor{0xE0E0E0};

struct Coefficient {
    const char* heading;
    double KE3700UserRtdInfo::*value;
    int decimals;
};

/// In the order of the columns behind the first.
constexpr std::array<Coefficient, 4> Coefficients = {{{"Alpha", &KE3700UserRtdInfo::alpha, 10},
                                                      {"Beta", &KE3700UserRtdInfo::beta, 5},
                                                      {"Delta", &KE3700UserRtdInfo::delta, 5},
                                                      {"Zero", &KE3700UserRtdInfo::zero, 3}}};

} // namespace

DialogKE3700Setup::DialogKE3700Setup(const Card& edited, KE3700UserRtds& userRtds)
    : CardChannelsDialog(KE3706Family(), edited, false)
{
    AddButton(IdUserRtds, "RTD User settings...", [&userRtds] { DialogKE3700UserSettings(userRtds).DoModal(); });
}

DialogKE3700UserSettings::DialogKE3700UserSettings(KE3700UserRtds& userRtds)
    : XDialog("RTD user settings"), m_userRtds(userRtds), m_list(new XListCtrl)
{
    m_list->headerChecks = false;
    m_list->gridLines = true;
    m_list->keyboardNavigation = true;
    m_list->SetRowHeight(RowHeight);
    m_list->setMinimumSize(LeastSize);
    m_list->AddColumn("#", 60, Qt::AlignHCenter);
    for (const Coefficient& coefficient : Coefficients)
        m_list->numberColumns.push_back(m_list->AddColumn(coefficient.heading, 79));
    for (int row = 0; row < std::ssize(userRtds); ++row) {
        m_list->AddRow({Format("User %d", row + 1)});
        m_list->SetCellTextColors(row, 0, {}, Black, NumberColor);
        for (int column = 1; column <= std::ssize(Coefficients); ++column) {
            const auto& [heading, value, decimals] = Coefficients[column - 1];
            m_list->SetCellText(row, column, FormatTrimmedDouble(userRtds[row].*value, decimals));
            m_list->SetCellEditable(row, column);
        }
    }
    Body().Add(IdList, m_list);
}

void DialogKE3700UserSettings::OnOK()
{
    m_list->CommitEdit();
    for (int row = 0; row < std::ssize(m_userRtds); ++row) {
        for (int column = 1; column <= std::ssize(Coefficients); ++column)
            m_userRtds[row].*Coefficients[column - 1].value = ParseFloatValue(m_list->GetCellText(row, column));
    }
    XDialog::OnOK();
}

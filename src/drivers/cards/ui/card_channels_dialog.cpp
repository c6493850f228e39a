#include "drivers/cards/ui/card_channels_dialog.h"

#include "common/prompts.h"
#include "drivers/cards/texts.h"

#include <QHeaderView>
#include <QScrollBar>

namespace {

constexpr int LeastHeight = 420;

/// Of all columns, with a scroll bar.
int WidthOf(const XListCtrl& list)
{
    return list.horizontalHeader()->length() + list.verticalScrollBar()->sizeHint().width() + 2 * list.frameWidth();
}

} // namespace

CardChannelsDialog::CardChannelsDialog(const CardFamily& family, const Card& edited, bool viewOnly)
    : XDialog("Channel setup"), card(edited), readOnly(viewOnly), m_family(family),
      m_list(new CardChannelList(family, card, viewOnly))
{
    m_list->setMinimumSize(WidthOf(*m_list), LeastHeight);
    Body().Add(IdList, m_list);
    OkButton()->setVisible(!readOnly);
}

void CardChannelsDialog::OnOK()
{
    m_list->CommitEdit();
    SkipSenseChannels(m_family, card);
    XDialog::OnOK();
}

std::optional<int> SelectCardSlot(const CardFamily& family, std::span<const Card> cards)
{
    std::vector<int> offered;
    QStringList texts;
    for (int slot = 0; slot < std::ssize(cards); ++slot) {
        if (family.ModelOf(cards[slot]).channels == 0)
            continue;
        offered.push_back(slot);
        texts += QString::number(slot + 1);
    }
    const int choice = texts.isEmpty() ? -1 : RunSelectionWindow(texts, text::SelectSlot);
    return choice < 0 ? std::nullopt : std::optional(offered[choice]);
}

#include "toolkit/dialogs/selection_dialogs.h"

#include <QPainter>
#include <QStyledItemDelegate>

namespace {

constexpr int SmallDialogWidth = 310;
constexpr QSize MultiSelectionSize{510, 320};
constexpr QSize SingleSelectionSize{450, 310};
constexpr int IdMultiDescription = 2779;
constexpr int IdSingleDescription = 103;

/// Draws the tab-separated parts of an entry in columns.
class TabStopDelegate : public QStyledItemDelegate {
public:
    TabStopDelegate(std::vector<int> stops, QObject* parent) : QStyledItemDelegate(parent), m_stops(std::move(stops)) {}

    void paint(QPainter* painter, const QStyleOptionViewItem& option, const QModelIndex& index) const override
    {
        QStyleOptionViewItem background = option;
        initStyleOption(&background, index);
        const QStringList parts = std::exchange(background.text, {}).split('\t');
        option.widget->style()->drawControl(QStyle::CE_ItemViewItem, &background, painter, option.widget);

        painter->save();
        painter->setPen(option.palette.color(option.state.testFlag(QStyle::State_Selected) ? QPalette::HighlightedText
                                                                                           : QPalette::Text));
        int x = 0;
        for (const QString& part : parts) {
            painter->drawText(option.rect.adjusted(TextMargin + x, 0, 0, 0), Qt::AlignVCenter, part);
            x = NextStop(x + option.fontMetrics.horizontalAdvance(part), option.fontMetrics);
        }
        painter->restore();
    }

private:
    static constexpr int TextMargin = 3;
    static constexpr int UnitsPerCharacter = 4;
    static constexpr int DefaultStop = 32;

    int NextStop(int x, const QFontMetrics& metrics) const
    {
        const auto pixels = [&](int units) {
            return std::max(1, units * metrics.averageCharWidth() / UnitsPerCharacter);
        };
        for (const int stop : m_stops) {
            if (pixels(stop) > x)
                return pixels(stop);
        }
        const int period = pixels(m_stops.size() == 1 ? m_stops.front() : DefaultStop);
        return (x / period + 1) * period;
    }

    std::vector<int> m_stops;
};

} // namespace

XCheckDialog::XCheckDialog() : XDialog("Check input window")
{
    SetInitialSize(SmallDialogWidth);
    Form row = Body().Row();
    row.Stretch();
    QCheckBox* box = row.Check(IdCheck, "Select modus: ", checked);
    row.Stretch();
    // The box follows its caption; the mark keeps the colon at the caption's end.
    box->setLayoutDirection(Qt::RightToLeft);
    box->setText(QChar(u'\u200E') + box->text() + QChar(u'\u200E'));
}

std::optional<bool> RunCheckDialog()
{
    XCheckDialog dialog;
    return dialog.DoModal() == IdOk ? std::optional(dialog.checked) : std::nullopt;
}

XSWDialog::XSWDialog(const ChoicePrompt& prompt)
    : XDialog(prompt.caption.isEmpty() ? "Selection window" : prompt.caption), index(std::max(prompt.preselected, 0))
{
    constexpr int VisibleEntries = 20;
    SetInitialSize(SmallDialogWidth + prompt.extraWidth);
    const Field<XComboBox> list = Body().Choice(IdList, {}, index, prompt.entries);
    list->setMaxVisibleItems(VisibleEntries);
}

QListWidget* ListSelectionDialog::AddList(int listId, int descriptionId, Bound<int> index)
{
    QListWidget* list = Body().List(listId, {}, std::move(index), entries);
    list->setItemDelegate(new TabStopDelegate(tabStops, list));
    list->setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    if (!description.isEmpty())
        Body().Label(description, descriptionId);
    return list;
}

XMSDialog::XMSDialog(const UiText& caption, QWidget* parent) : ListSelectionDialog(caption, parent)
{
    SetInitialSize(MultiSelectionSize.width(), MultiSelectionSize.height());
}

void XMSDialog::OnInitDialog()
{
    QListWidget* list = AddList(IdList, IdMultiDescription, {});
    list->setSelectionMode(QAbstractItemView::ExtendedSelection);
    const auto store = [this, list] {
        selection.assign(list->count(), 0);
        const QModelIndexList rows = list->selectionModel()->selectedIndexes();
        for (const QModelIndex& row : rows)
            selection[row.row()] = 1;
        selectedCount = static_cast<int>(rows.size());
    };
    AddExchange([this] { selection.clear(); }, store);
}

XSelectionDialog::XSelectionDialog(const UiText& caption, QWidget* parent) : ListSelectionDialog(caption, parent)
{
    SetInitialSize(SingleSelectionSize.width(), SingleSelectionSize.height());
}

void XSelectionDialog::OnInitDialog()
{
    connect(AddList(IdList, IdSingleDescription, index), &QListWidget::itemDoubleClicked, this, &XDialog::accept);
    if (showEdit)
        Body().Edit(IdEdit, {}, editText);
    if (singleAnswer) {
        CancelButton().SetVisible(false);
        CentreButtons();
    }
}

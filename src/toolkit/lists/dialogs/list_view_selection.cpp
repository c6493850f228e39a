#include "toolkit/lists/dialogs/list_view_selection.h"

#include "common/strings/string_lists.h"
#include "engine/settings/texts.h"
#include "toolkit/lists/dialogs/dialog_list.h"
#include "toolkit/lists/texts.h"

#include <QRegularExpression>
#include <QShortcut>

#include <algorithm>
#include <numeric>

namespace {

constexpr QSize IconWindowSize(480, 340);
constexpr int IconCellWidth = 104;
constexpr int LabelLines = 3;
constexpr int PixelsPerHeadingCharacter = 9;
constexpr int CheckBoxRoom = 32;
constexpr int CellPadding = 10;
constexpr int WidestColumn = 400;

UiText WindowCaption(const UiText& caption)
{
    return caption.isEmpty() ? "Selection window" : caption;
}

UiText SelectCaption(const UiText& title)
{
    return title.isEmpty() ? text::SelectCaption : title;
}

void FillIconDialog(XLVSelectionDialog& dialog, const QStringList& labels, const QIcon& icon, int preselect)
{
    dialog.images = {icon.isNull() ? LoadIcon(Icon::File) : icon};
    dialog.chosenEntry = preselect;
    for (const QString& label : labels)
        dialog.entries.push_back({{label}});
}

/// Callers pad a heading with blanks to widen its column; a column also grows to show its texts.
int ColumnWidth(const XListCtrl& list, const std::vector<XLVSInfo>& entries, int column)
{
    int widest = 0;
    for (const XLVSInfo& entry : entries)
        widest = std::max(widest, list.fontMetrics().horizontalAdvance(entry.texts.value(column)));
    const int needed = std::min(widest + (column == 0 ? CheckBoxRoom : 0) + CellPadding, WidestColumn);
    return std::max(needed, static_cast<int>(entries.front().texts[column].size()) * PixelsPerHeadingCharacter);
}

} // namespace

XLVSelectionDialog::XLVSelectionDialog(const UiText& caption, Flags<XLVSFlag> flags, QWidget* parent)
    : XDialog(WindowCaption(caption), parent,
              flags.Has(XLVS_CLICKSELECT) ? DialogButtons::None : DialogButtons::OkCancel),
      m_flags(flags)
{
    SetInitialSize(IconWindowSize.width(), IconWindowSize.height());
}

void XLVSelectionDialog::OnInitDialog()
{
    QListWidget* list = Body().Add(IdList, new QListWidget);
    list->setViewMode(QListView::IconMode);
    list->setMovement(QListView::Static);
    list->setResizeMode(QListView::Adjust);
    list->setWordWrap(true);
    list->setIconSize(iconSize);
    const QSize cell(std::max(IconCellWidth, iconSize.width()),
                     iconSize.height() + LabelLines * fontMetrics().height());
    list->setGridSize(iconSpacing.width() > 0 ? iconSpacing : cell);
    if (m_flags.Has(XLVS_MULTISELECT))
        list->setSelectionMode(QAbstractItemView::ExtendedSelection);
    Fill(*list);
    list->setFocus();
    AddExchange({}, [this, list] { Store(*list); });

    const auto choose = [this, list] {
        if (isVisible() && !list->selectedItems().isEmpty())
            accept();
    };
    connect(list, &QListWidget::itemDoubleClicked, this, choose);
    if (m_flags.Has(XLVS_CLICKSELECT)) {
        connect(list, &QListWidget::itemClicked, this, choose);
        auto* enter = new QShortcut(this); // There is no OK button to take it.
        enter->setKeys({Qt::Key_Return, Qt::Key_Enter});
        connect(enter, &QShortcut::activated, this, choose);
    }
}

void XLVSelectionDialog::Fill(QListWidget& list)
{
    std::vector<std::size_t> order(entries.size());
    std::iota(order.begin(), order.end(), 0);
    if (m_flags.Has(XLVS_SORTED))
        std::ranges::stable_sort(order, {}, [this](std::size_t position) { return entries[position].texts.value(0); });

    for (const std::size_t position : order) {
        const XLVSInfo& entry = entries[position];
        auto* item = new QListWidgetItem(images.value(entry.image), entry.texts.value(0), &list);
        item->setData(Qt::UserRole, static_cast<int>(position));
        item->setToolTip(entry.texts.value(0).toHtmlEscaped().prepend("<p>"));
        if (static_cast<int>(position) == chosenEntry)
            list.setCurrentItem(item);
    }
    if (chosenEntry < 0 && !m_flags.Has(XLVS_CLICKSELECT))
        list.setCurrentRow(0);
}

void XLVSelectionDialog::Store(const QListWidget& list)
{
    const QList<QListWidgetItem*> selected = list.selectedItems();
    if (!m_flags.Has(XLVS_MULTISELECT)) {
        chosenEntry = selected.isEmpty() ? -1 : selected.front()->data(Qt::UserRole).toInt();
        return;
    }
    for (const QListWidgetItem* item : selected)
        entries.at(item->data(Qt::UserRole).toUInt()).marked = true;
}

XLVSelectionDialog2::XLVSelectionDialog2(const UiText& caption, std::vector<XLVSInfo>& entries, XLVSOptions* options,
                                         QWidget* parent)
    : XDialog(WindowCaption(caption), parent)
{
    DialogListCtrl* list = Body().Add(IdList, new DialogListCtrl);
    list->gridLines = true;
    list->setSelectionMode(QAbstractItemView::SingleSelection);
    list->onColumnClick = [list](int column) {
        if (column == 0)
            ChooseCheckedRows(*list);
    };
    for (int column = 0; !entries.empty() && column < entries.front().texts.size(); ++column)
        list->AddColumn(entries.front().texts[column], ColumnWidth(*list, entries, column));
    for (std::size_t i = 1; i < entries.size(); ++i)
        list->SetCellCheck(list->AddRow(entries[i].texts), 0, entries[i].marked);

    if (options && !options->firstText.isEmpty())
        Body().Check(IdFirstOption, options->firstText, options->firstState);
    if (options && !options->secondText.isEmpty())
        Body().Check(IdSecondOption, options->secondText, options->secondState);

    AddExchange({}, [list, &entries] {
        for (std::size_t i = 1; i < entries.size(); ++i)
            entries[i].marked = list->IsCellChecked(static_cast<int>(i) - 1, 0);
    });
}

int SelectIconItem(const QStringList& texts, const QIcon& icon, int preselect, const UiText& title)
{
    static const QRegularExpression LabelEnd("[\t\r\n]");
    QStringList labels;
    for (const QString& entry : texts)
        labels.append(entry.left(entry.indexOf(LabelEnd)));
    XLVSelectionDialog dialog(SelectCaption(title), XLVS_CLICKSELECT);
    FillIconDialog(dialog, labels, icon, preselect);
    return dialog.DoModal() == IdOk ? dialog.chosenEntry : -1;
}

int SelectIconItems(const QStringList& texts, QStringList& result, const QIcon& icon, int preselect)
{
    XLVSelectionDialog dialog(text::SelectCaption, XLVS_MULTISELECT);
    FillIconDialog(dialog, texts, icon, preselect);
    dialog.DoModal();
    for (const XLVSInfo& entry : dialog.entries) {
        if (entry.marked)
            result.append(entry.texts.front());
    }
    return static_cast<int>(result.size());
}

int SelectCheckedLines(const QStringList& lines, QList<int>& checkedRows, XLVSOptions* options, const UiText& title)
{
    std::vector<XLVSInfo> entries;
    for (const QString& line : lines)
        entries.push_back({SplitString(line, '\n')});
    for (const int row : std::as_const(checkedRows)) {
        if (row >= 0 && row < std::ssize(entries) - 1)
            entries[static_cast<std::size_t>(row) + 1].marked = true;
    }
    if (XLVSelectionDialog2(SelectCaption(title), entries, options).DoModal() != IdOk)
        return 0;

    checkedRows.clear();
    for (std::size_t i = 1; i < entries.size(); ++i) {
        if (entries[i].marked)
            checkedRows.append(static_cast<int>(i) - 1);
    }
    return static_cast<int>(checkedRows.size());
}

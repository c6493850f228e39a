#include "features/printing/ui/designer/item_dialogs.h"

#include "common/log/service_message.h"
#include "common/numbers/number_scanner.h"
#include "common/numbers/numeric.h"
#include "engine/settings/files/file_selection.h"
#include "features/printing/texts.h"
#include "features/printing/ui/designer/frame_dialogs.h"
#include "features/printing/ui/designer/item_dialog_base.h"
#include "toolkit/paint/di_bitmap.h"

#include <QCheckBox>

namespace {

enum ControlId {
    IdCommentColumn = 2720,
    IdRounded = 2757,
    IdShadow = 2758,
    IdNameColumn = 2759,
    IdPictureWidth = 2776,
    IdPictureHeight = 2785,
    IdUnitColumn = 3021,
    IdLineWidth = 3053,
    IdText = 3193,
    IdColor = 3205,
    IdFillColor = 3206,
    IdDeviceColumn = 3214,
    IdBrowse = 3237,
    IdAspect = 3500,
    IdNumberColumn = 3635,
    IdTagColumn = 3638,
    IdFileName = 3895,
    IdFill = 4304
};

constexpr int TextDialogWidth = 420;
constexpr double ThinnestLine = 0.1;
constexpr double ThickestLine = 100;

class DialogLayoutText : public LayoutItemDialog {
public:
    explicit DialogLayoutText(const LayoutItem& item) : LayoutItemDialog("Text", item), m_text(item.text)
    {
        Body().Edit(IdText, "Text:", m_text).MaxLength(LayoutItem::MaxTextLength);
        AddPosition(std::nullopt);
        SetInitialSize(TextDialogWidth);
    }

private:
    bool Apply() override
    {
        if (!m_text.isEmpty())
            m_item.text = m_text;
        return true;
    }

    QString m_text;
};

class DialogLayoutLine : public LayoutItemDialog {
public:
    explicit DialogLayoutLine(const LayoutItem& item) : LayoutItemDialog("Line", item)
    {
        AddPosition(-FarthestPosition);
        Body().Colour(IdColor, "Line color:", m_item.color);
        Body().Number(IdLineWidth, "Line width:", m_item.lineWidth).Range(ThinnestLine, ThickestLine).Unit("mm");
        Body().Check(IdShadow, "Draw shadow", FlagBit(m_item.flags, LayoutItemFlag::Shadow));
    }
};

class DialogLayoutCircle : public LayoutItemDialog {
public:
    explicit DialogLayoutCircle(const LayoutItem& item, const UiText& title = "Circle") : LayoutItemDialog(title, item)
    {
        AddPosition(0);
        Body().Colour(IdColor, "Frame color:", m_item.color);
        Body().Number(IdLineWidth, "Frame width:", m_item.lineWidth).Range(ThinnestLine, ThickestLine).Unit("mm");
        const auto fill = Body().Check(IdFill, "Fill color:", FlagBit(m_item.flags, LayoutItemFlag::Fill));
        Body().Beside(fill).Colour(IdFillColor, {}, m_item.fillColor);
        Body().Check(IdShadow, "Draw shadow", FlagBit(m_item.flags, LayoutItemFlag::Shadow));
    }
};

class DialogLayoutRectangle : public DialogLayoutCircle {
public:
    explicit DialogLayoutRectangle(const LayoutItem& item) : DialogLayoutCircle(item, "Rectangle")
    {
        Body().Check(IdRounded, "Rounded edges", FlagBit(m_item.flags, LayoutItemFlag::Rounded));
    }
};

class LegendDialog : public LayoutItemDialog {
public:
    explicit LegendDialog(const LayoutItem& item) : LayoutItemDialog("Legend settings", item)
    {
        AddPosition(-FarthestPosition);
        Form output = Body().Group("Output");
        const auto add = [&](int id, const char* caption, LegendColumn column) {
            output.Check(id, caption, FlagBit(m_item.legendColumns, column));
        };
        add(IdNumberColumn, "Consecutive number", LegendColumn::Number);
        add(IdNameColumn, "Channel name", LegendColumn::Name);
        add(IdUnitColumn, "Unit", LegendColumn::Unit);
        add(IdTagColumn, "Tag", LegendColumn::Tag);
        add(IdCommentColumn, "Comment", LegendColumn::Comment);
        add(IdDeviceColumn, "Device", LegendColumn::Device);
    }
};

class LayoutBitmapDialog : public LayoutItemDialog {
public:
    LayoutBitmapDialog(const LayoutItem& item, QSize paper, QSize pagePixels)
        : LayoutItemDialog("Bitmap properties", item), m_paper(paper), m_pagePixels(pagePixels), m_file(item.fileName),
          m_widthText(QString::number(TruncateToInt(m_width))), m_heightText(QString::number(TruncateToInt(m_height)))
    {
        const auto file = Body().Edit(IdFileName, "Filename:", m_file).MaxLength(LongestFileName);
        Body().Beside(file).BrowseButton(IdBrowse, [file] {
            if (const QString chosen = SelectImageFile(); !chosen.isEmpty())
                file->setText(chosen);
        });
        Form size = AddPosition(std::nullopt).Column();
        const auto width = size.Edit(IdPictureWidth, "Width:", m_widthText).MaxLength(Digits).Width(Digits).Unit("mm");
        const auto height =
            size.Edit(IdPictureHeight, "Height:", m_heightText).MaxLength(Digits).Width(Digits).Unit("mm");
        const auto hold = Body().Check(IdAspect, "Hold aspect ratio", m_item.aspectOn);

        const float aspect = item.image ? item.image->Aspect() : 1;
        const auto follow = [hold](const XEdit* from, int most, XEdit* to, float factor) {
            if (hold->isChecked())
                to->setText(QString::number(TruncateToInt(std::clamp(LeadingInt(from->text()), 1, most) * factor)));
        };
        const auto deriveHeight = [=] { follow(width, paper.width(), height, 1 / aspect); };
        connect(width, &QLineEdit::textEdited, this, deriveHeight);
        connect(hold, &QCheckBox::clicked, this, deriveHeight);
        connect(height, &QLineEdit::textEdited, this, [=] { follow(height, paper.height(), width, aspect); });
    }

private:
    static constexpr int Digits = 9;
    static constexpr int LongestFileName = 256;

    bool Apply() override
    {
        QSizeF size(std::max(LeadingInt(m_widthText), 1), std::max(LeadingInt(m_heightText), 1));
        if (m_file != m_item.fileName) {
            if (!LoadBitmapForItem(m_item, m_file))
                return false;
            size = {1.0 * m_item.image->GetWidth() / m_pagePixels.width() * m_paper.width(),
                    1.0 * m_item.image->GetHeight() / m_pagePixels.height() * m_paper.height()};
        }
        m_item.right = std::min<double>(m_item.left + size.width(), m_paper.width());
        m_item.bottom = std::min<double>(m_item.top + size.height(), m_paper.height());
        return true;
    }

    QSize m_paper;
    QSize m_pagePixels;
    QString m_file;
    QString m_widthText;
    QString m_heightText;
};

} // namespace

bool RunItemDialog(LayoutItem& item, QSize paper, QSize pagePixels)
{
    switch (item.type) {
    case LayoutItemType::OutputFrame:
        return RunFrameDialog(item);
    case LayoutItemType::TextField:
    case LayoutItemType::InputField:
        return DialogLayoutText(item).Edit(item);
    case LayoutItemType::Bitmap:
        return LayoutBitmapDialog(item, paper, pagePixels).Edit(item);
    case LayoutItemType::Legend:
        return LegendDialog(item).Edit(item);
    case LayoutItemType::Line:
        return DialogLayoutLine(item).Edit(item);
    case LayoutItemType::Rectangle:
        return DialogLayoutRectangle(item).Edit(item);
    case LayoutItemType::Circle:
        return DialogLayoutCircle(item).Edit(item);
    }
    return false;
}

bool LoadBitmapForItem(LayoutItem& item, const QString& file)
{
    const bool loaded = item.EmbedPicture(file);
    if (!loaded)
        ServiceMessage(text::LayoutPictureNotLoaded);
    return loaded;
}

#include "workbench/dialogs/channel_sheet.h"

#include "engine/project/model/channels/project_channels.h"
#include "engine/project/model/project.h"
#include "toolkit/dialogs/x_property_sheet.h"
#include "toolkit/paint/qt_geometry.h"
#include "toolkit/style/icons.h"
#include "workbench/dialogs/settings_controls.h"

#include <QPainter>

#include <set>

namespace {

constexpr std::array LineStyles{Qt::SolidLine, Qt::DashLine, Qt::DotLine, Qt::DashDotLine, Qt::DashDotDotLine};
constexpr QSize LineSampleSize{150, 9};
constexpr int TrueColourDepth = 24;

QPixmap LineSample(Qt::PenStyle style)
{
    QPixmap picture(LineSampleSize);
    picture.fill(Qt::transparent);
    QPainter painter(&picture);
    painter.setPen(QPen(Qt::black, 0, style));
    painter.drawLine(0, picture.height() / 2, picture.width(), picture.height() / 2);
    painter.end();
    return picture;
}

/// Edits a copy of the records.
class ChannelSheet : public XPropertySheet {
public:
    ChannelSheet(QWidget* trendWindow, const CProject& project, std::vector<TrendChannelDisplayInfo> shownRecords,
                 std::span<const int> shownChannels, int channelNumber)
        : XPropertySheet("Channel parameters", trendWindow), records(std::move(shownRecords)),
          customColours(ToCustomColours(project.settings.userColors)), m_project(project), m_number(channelNumber)
    {
        AddAxisPage(MakePage("Y-Axis"), shownChannels);
        AddLinePage(MakePage("Line settings"));
    }

    std::vector<TrendChannelDisplayInfo> records;
    XColorButton::CustomColours customColours;

private:
    TrendChannelDisplayInfo& Current() { return records.at(m_number - 1); }

    template <class Value>
    Bound<Value> OfCurrent(Value TrendChannelDisplayInfo::*member)
    {
        return {[this, member] { return Current().*member; },
                [this, member](Value value) { Current().*member = value; }};
    }

    void AddAxisPage(XPropertyPage& page, std::span<const int> shownChannels)
    {
        std::vector<ChoiceItem> channels;
        for (const int number : shownChannels) {
            if (number <= std::ssize(records) && GetChannel(m_project, number))
                channels.emplace_back(ChannelChoiceLines(m_project, {&number, 1}).value(0), number);
        }
        const Bound<int> shown{[this] { return m_number; }, [](int) {}};
        const auto list = page.Body().ChoiceOfValues(ChannelSheetId::Channel, "Channel:", shown, channels);
        list.OnChange([this, list, &page] {
            if (page.SaveFields()) {
                m_number = list->currentData().toInt();
                page.LoadFields();
            } else {
                page.Load(list.State());
            }
        });

        Form axis = page.Body().Group("Y-Axis");
        const auto rule = NumberRule::For<double>();
        axis.Number(ChannelSheetId::YMaximum, "YMax:", OfCurrent(&TrendChannelDisplayInfo::yMaximum), rule).Width(14);
        axis.Number(ChannelSheetId::YMinimum, "YMin:", OfCurrent(&TrendChannelDisplayInfo::yMinimum), rule).Width(14);
        page.Body().Group("Output").Check(ChannelSheetId::Visible, "Visible",
                                          OfCurrent(&TrendChannelDisplayInfo::visible));
    }

    void AddLinePage(XPropertyPage& page)
    {
        std::vector<RadioItem> buttons;
        for (int type = 0; type < std::ssize(LineStyles); ++type)
            buttons.push_back({ChannelSheetId::FirstLineType + type, {}});
        const auto types =
            page.Body().Group("Line type").Radios({}, OfCurrent(&TrendChannelDisplayInfo::lineType), buttons);
        for (int type = 0; type < std::ssize(LineStyles); ++type) {
            types->Button(type)->setIcon(
                PaintedIcon(QString("line style %1").arg(type), [type] { return LineSample(LineStyles[type]); }));
            types->Button(type)->setIconSize(LineSampleSize);
        }

        const auto colour =
            page.Body().Colour(ChannelSheetId::Colour, "Color:", OfCurrent(&TrendChannelDisplayInfo::color));
        colour->customColours = &customColours;
        colour.OnChange([this, colour] {
            TakeUnusedShade(ToColor(colour->Colour()));
            colour->SetColour(ToQColor(Current().color));
        });
    }

    std::set<Color> ColoursInUse() const
    {
        std::set<Color> used;
        for (const TrendChannelDisplayInfo& record : records)
            used.insert(record.color);
        for (const Channel& channel : m_project.channels) {
            for (int level = 0; level < AlarmLevelCount; ++level) {
                if (channel.settings.levels[level].enabled)
                    used.insert(channel.prepared.levels[level].displayColor);
            }
        }
        return used;
    }

    void TakeUnusedShade(Color chosen)
    {
        if (depth() < TrueColourDepth) {
            Current().color = Current().secondColor = chosen;
            return;
        }
        const std::set<Color> used = ColoursInUse();
        int shade = 0;
        while (shade < ColorVariantCount - 2 && used.contains(ColorVariant(chosen, shade)))
            ++shade;
        Current().color = ColorVariant(chosen, shade);
        Current().secondColor = ColorVariant(chosen, shade + 1);
    }

    const CProject& m_project;
    int m_number;
};

} // namespace

bool OpenChannelSheet(QWidget* trendWindow, CProject& project, std::vector<TrendChannelDisplayInfo>& records,
                      std::span<const int> shownChannels, int channelNumber)
{
    if (channelNumber < 1 || channelNumber > std::ssize(records))
        return false;
    ChannelSheet sheet(trendWindow, project, records, shownChannels, channelNumber);
    if (sheet.DoModal() != IdOk)
        return false;
    records = sheet.records;
    project.settings.userColors = ToUserColors(sheet.customColours);
    return true;
}

#include "features/printing/ui/designer/frame_dialogs.h"

#include "features/printing/ui/designer/item_dialog_base.h"
#include "workbench/dialogs/channel_selection_dialog.h"
#include "workbench/dialogs/dialog_helpers.h"

#include <QRadioButton>

namespace {

enum ControlId {
    IdCommentColumn = 2720,
    IdRounded = 2757,
    IdUseWindowLayout = 2757,
    IdShadow = 2758,
    IdDrawingOptions = 2938,
    IdChannelColumn = 3018,
    IdUnitColumn = 3021,
    IdFillColor = 3205,
    IdFill = 3206,
    IdTagColumn = 3638,
    IdDecimals = 3646,
    IdScans = 3665,
    IdPages = 3666,
    IdEveryNthScan = 3690,
    IdPageCount = 3691,
    IdProjectEntries = 3812,
    IdMean = 3915,
    IdRelativeTime = 4033,
    IdAllChannels = 4122,
    IdSelectedChannels = 4123,
    IdMinimum = 4124,
    IdMaximum = 4125,
    IdDeviation = 4126,
    IdMasterChannels = 4127,
    IdChannelList = 4130,
    IdMkt = 4131,
    IdWindowLayout = 4135,
    IdLayoutChannels = 4189,
    IdAllData = 4261,
    IdBorder = 4326
};

constexpr int LongestLayoutName = 200;

class DialogLayoutFrameDrawingOptions : public XDialog {
public:
    explicit DialogLayoutFrameDrawingOptions(LayoutItem& frame) : XDialog("Frame drawing options")
    {
        Body().Check(IdBorder, "Draw border", FlagBit(frame.flags, LayoutItemFlag::Border));
        Body().Check(IdRounded, "Draw rounded edges", FlagBit(frame.flags, LayoutItemFlag::Rounded));
        Body().Check(IdShadow, "Draw shadow", FlagBit(frame.flags, LayoutItemFlag::Shadow));
        const auto fill = Body().Check(IdFill, "Fill frame:", FlagBit(frame.flags, LayoutItemFlag::Fill));
        Body().Beside(fill).Colour(IdFillColor, {}, frame.fillColor);
    }
};

class DialogLayoutFrameOptions : public LayoutItemDialog {
public:
    explicit DialogLayoutFrameOptions(const LayoutItem& frame, const UiText& title = "Configuration of output frame",
                                      int leastSize = 0)
        : LayoutItemDialog(title, frame)
    {
        AddPosition(leastSize);
        AddButton(IdDrawingOptions, "Drawing options...",
                  [this] { DialogLayoutFrameDrawingOptions(m_item).DoModal(); });
    }
};

/// The frames with options of their own.
class FramePrintOptions : public DialogLayoutFrameOptions {
protected:
    explicit FramePrintOptions(const LayoutItem& frame)
        : DialogLayoutFrameOptions(frame, "Print options", -FarthestPosition)
    {
    }

    void AddChannels()
    {
        const bool graphic = m_item.frameType == FrameType::Graphic;
        std::vector<RadioItem> choices{{IdAllChannels, "All channels"},
                                       {IdMasterChannels, "Active channels of master frame"},
                                       {IdSelectedChannels, "Selected channels"}};
        if (graphic)
            choices.push_back({IdLayoutChannels, "Channels of window layout"});
        Form group = Body().Group("Channels");
        const auto mode = group.Radios({}, m_item.channelMode, choices);
        const auto define = group.Button(IdChannelList, "Define channel list", [this] { DefineChannels(); });
        if (!graphic)
            define.EnabledIf(mode->Button(static_cast<int>(FrameChannels::Selected)));
    }

private:
    void DefineChannels()
    {
        DialogChannelSelection dialog(nullptr);
        dialog.numberOffset = 1;
        dialog.chosenNumbers.assign(m_item.channels.begin(), m_item.channels.end());
        if (dialog.DoModal() == IdOk)
            m_item.channels.assign(dialog.chosenNumbers.begin(), dialog.chosenNumbers.end());
    }
};

class DialogAlarmMFPOptions : public FramePrintOptions {
public:
    explicit DialogAlarmMFPOptions(const LayoutItem& frame) : FramePrintOptions(frame) { AddChannels(); }
};

class DialogStatisticMFPOptions : public FramePrintOptions {
public:
    explicit DialogStatisticMFPOptions(const LayoutItem& frame) : FramePrintOptions(frame)
    {
        AddChannels();
        auto& options = m_item.frameOptions;
        Form output = Body().Group("Output");
        output.Check(IdMinimum, "Minimum", options[FrameMinimum]);
        output.Check(IdMean, "Mean value", options[FrameMean]);
        output.Check(IdMaximum, "Maximum", options[FrameMaximum]);
        output.Check(IdDeviation, "Standard deviation", options[FrameDeviation]);
        output.Check(IdMkt, "MKT", options[FrameMkt]);
        output.Choice(IdDecimals, "Decimal places:", options[FrameDecimals],
                      QStringList("Channel format") + NumberTexts(0, MostFrameDecimals));
    }
};

class DialogNumericMFPOptions : public FramePrintOptions {
public:
    explicit DialogNumericMFPOptions(const LayoutItem& frame) : FramePrintOptions(frame)
    {
        AddChannels();
        Form reduction = Body().Row();
        const auto mode = reduction.Radios({}, m_item.reductionMode,
                                           {{IdEveryNthScan, "Print every"}, {IdPageCount, "Number of pages:"}});
        Form numbers = reduction.Column();
        numbers.Number(IdScans, {}, m_item.reductionScans).EnabledIf(mode->Button(0));
        numbers.Number(IdPages, {}, m_item.reductionPages).EnabledIf(mode->Button(1));
        Body().Check(IdRelativeTime, "Relative time", Inverted(m_item.frameOptions[FrameAbsoluteTime]));
        Form columns = Body().Group("Output").Row();
        columns.Check(IdChannelColumn, "Channel", FlagBit(m_item.textColumns, FrameTextColumn::Channel));
        columns.Check(IdUnitColumn, "Unit", FlagBit(m_item.textColumns, FrameTextColumn::Unit));
        columns.Check(IdTagColumn, "Tag", FlagBit(m_item.textColumns, FrameTextColumn::Tag));
        columns.Check(IdCommentColumn, "Comment", FlagBit(m_item.textColumns, FrameTextColumn::Comment));
    }
};

class DialogGraphicMFPOptions : public FramePrintOptions {
public:
    explicit DialogGraphicMFPOptions(const LayoutItem& frame) : FramePrintOptions(frame)
    {
        AddChannels();
        const auto use = Body().Check(IdUseWindowLayout, "Use window layout", m_item.useWindowLayout);
        Body().Beside(use).Edit(IdWindowLayout, {}, m_item.windowLayoutName).MaxLength(LongestLayoutName);
    }
};

class DialogATMFPOptions : public FramePrintOptions {
public:
    explicit DialogATMFPOptions(const LayoutItem& frame) : FramePrintOptions(frame)
    {
        Body().Radios({}, m_item.channelMode,
                      {{IdAllData, "All data"}, {IdProjectEntries, "Only entries of related project"}});
    }
};

} // namespace

bool RunFrameDialog(LayoutItem& frame)
{
    switch (frame.frameType) {
    case FrameType::Alarms:
        return DialogAlarmMFPOptions(frame).Edit(frame);
    case FrameType::Statistic:
        return DialogStatisticMFPOptions(frame).Edit(frame);
    case FrameType::Text:
        return DialogNumericMFPOptions(frame).Edit(frame);
    case FrameType::Graphic:
        return DialogGraphicMFPOptions(frame).Edit(frame);
    case FrameType::AuditTrail:
        return DialogATMFPOptions(frame).Edit(frame);
    default:
        return DialogLayoutFrameOptions(frame).Edit(frame);
    }
}

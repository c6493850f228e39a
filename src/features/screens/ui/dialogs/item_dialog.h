#pragma once

#include "engine/project/model/settings/screen_design.h"
#include "toolkit/dialogs/x_dialog.h"

#include <memory>

class CProject;

/// What an item's dialog offers besides the item.
struct ItemContext {
    CProject& project;
    std::vector<SWPageInfo> pages = {};
    std::optional<float> pictureAspect = {}; ///< of a bitmap whose picture is loaded
};

/// The base of the dialogs of the screen items. Each works on a copy, which is complete after OK. GUI thread only.
class ItemDialog : public XDialog {
public:
    /// Those that several of the dialogs have.
    enum Id {
        IdNotEmbedded = 2757,
        IdWidth = 3026,
        IdLineWidth = 3053,
        IdRemoveAction = 3186,
        IdText = 3193,
        IdColor = 3205,
        IdFillColor = 3206,
        IdByAlarm = 3258,
        IdByValue = 3259,
        IdDeleteValue = 3279,
        IdAlarmLimits = 3281,
        IdKeepAspect = 3500,
        IdAdd = 3512,
        IdChannelColor = 3664,
        IdHeight = 3725,
        IdChannel = 3797,
        IdTop = 3802,
        IdLeft = 3803,
        IdFile = 3895,
        IdBrowse = 3932,
        IdFrame = 3984,
        IdType = 4028,
        IdList = 4049,
        IdTransparent = 4212,
        IdUserColor = 4213,
        IdLevel = 4221,
        IdFill = 4304,
        IdAccessRights = 4402,
    };

    const SWItemInfo& Item() const { return m_item; }

protected:
    ItemDialog(const UiText& title, const SWItemInfo& item, const ItemContext& context);

    /// Completes the item, once the fields are stored.
    virtual void Finish() {}
    bool OnValidate() final;

    /// Refuses what is no number with "Invalid input!".
    Field<XEdit> AddNumber(Form form, int id, const UiText& label, Bound<double> value, int length);
    static Bound<double> Coordinate(int& variable);
    /// A group "Position" with left and top.
    Form AddPosition(int length = CoordinateLength);
    /// Width and height, in that group.
    void AddSize(Form position);
    /// While it is ticked the height follows the width; without a ratio it stays as it is.
    Field<QCheckBox> AddKeepAspect(Form position, const UiText& caption, std::optional<float> ratio);
    /// Types into the height what the width gives.
    void FollowWidth(float ratio);
    Field<XComboBox> AddChannel(Form form, int id, const UiText& label, int& number);
    Field<XComboBox> AddLevel(Form form, int levelCount);
    /// With `projectColors` the colour dialog offers the project's own.
    Field<XColorButton> AddColor(Form form, int id, const UiText& label, Color& color, bool projectColors = false);
    void AddLineWidth(Form form, const UiText& label);
    /// An edit with a "..." button for a picture.
    Field<XEdit> AddPictureFile(Form form, int id, int browseId, const UiText& label, QString& file);
    void AddAccessRightsButton();
    Bound<bool> Flag(SWFlag flag) { return FlagBit(m_item.flags, flag); }
    /// The radio buttons for alarm and value.
    Bound<int> ByValue();
    /// The number in these bits of the flags.
    Bound<int> FlagField(SWFlag mask);

    static constexpr int ValueLength = 10;
    static constexpr int CoordinateLength = 4;
    static constexpr int WideCoordinateLength = 5;

    SWItemInfo m_item;
    const ItemContext m_context;
    XColorButton::CustomColours m_customColours;
    Field<XEdit> m_width;
    Field<XEdit> m_height;
};

/// Null for a type without a dialog.
std::unique_ptr<ItemDialog> MakeItemDialog(const SWItemInfo& item, const ItemContext& context);

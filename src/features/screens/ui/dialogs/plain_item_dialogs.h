#pragma once

#include "common/geometry/rect.h"
#include "features/screens/ui/dialogs/item_dialog.h"

// The dialogs of the items without a list.

class DialogSWEditorLine : public ItemDialog {
public:
    DialogSWEditorLine(const SWItemInfo& item, const ItemContext& context);

private:
    void Finish() override;

    Point m_start;
    Point m_end;
};

class DialogSWEditorRectangle : public ItemDialog {
public:
    DialogSWEditorRectangle(const SWItemInfo& item, const ItemContext& context, const UiText& title = "Rectangle");
};

class DialogSWEditorCircle : public DialogSWEditorRectangle {
public:
    DialogSWEditorCircle(const SWItemInfo& item, const ItemContext& context)
        : DialogSWEditorRectangle(item, context, "Circle")
    {
    }
};

class DialogSWEditorBitmap : public ItemDialog {
public:
    DialogSWEditorBitmap(const SWItemInfo& item, const ItemContext& context);

private:
    void Finish() override;

    QString m_file;
};

class DialogSWEditorVideo : public ItemDialog {
public:
    enum {
        IdFileName = 3799,
        IdHide = 4175,
        IdStartValue = 4224
    };

    DialogSWEditorVideo(const SWItemInfo& item, const ItemContext& context);
};

class DialogSWEditorAnalogMeter : public ItemDialog {
public:
    DialogSWEditorAnalogMeter(const SWItemInfo& item, const ItemContext& context);

private:
    void Finish() override;
};

class DialogSWEditorBarGraph : public ItemDialog {
public:
    enum {
        IdFromZero = 4073,
        IdDigitalValue = 4211,
        IdHeader = 4214
    };

    DialogSWEditorBarGraph(const SWItemInfo& item, const ItemContext& context);

private:
    void Finish() override;
};

class DialogSWEditorRA : public ItemDialog {
public:
    enum {
        IdAnalysis = 2786
    };

    DialogSWEditorRA(const SWItemInfo& item, const ItemContext& context);
};

class DialogSWEditorTrend : public ItemDialog {
public:
    enum {
        IdTimeUnit = 3032,
        IdEventTexts = 3202,
        IdFirstChannels = 3374,
        IdTimeRange = 3496,
        IdAddTime = 3497,
        IdAboveTrend = 3606,
        IdGroupManager = 3612,
        IdChannelLimits = 3621,
        IdScreens = 3669,
        IdAddDate = 3691,
        IdFromTop = 3804,
        IdFromBottom = 3805,
        IdAutoScale = 4196,
        IdAxes = 4283,
        IdGrid = 4384,
    };

    DialogSWEditorTrend(const SWItemInfo& item, const ItemContext& context);

private:
    void AddDisplay(Form display);
    void AddScreens(Form screens);
    void AddEvents(Form events);
};

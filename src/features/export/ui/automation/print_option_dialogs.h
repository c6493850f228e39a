#pragma once

#include "engine/project/model/settings/automation_settings.h"
#include "toolkit/dialogs/x_dialog.h"

class CProject;

/// Sorts the numbers and drops those that the project lacks; all of them unless the list is `inUse`.
void TidyChannelList(const CProject& project, std::vector<int>& numbers, bool inUse);

/// What the options of the automatic printouts share: the channels first, the print layout and the printer last.
class PrintOptionsDialog : public XDialog {
public:
    enum Id {
        IdBrowseLayout = 3965,
        IdAllChannels = 4122,
        IdSelectedChannels = 4123,
        IdChannelList = 4130,
        IdLayout = 4133,
        IdPrinter = 4256,
    };

protected:
    PrintOptionsDialog(const UiText& title, CProject& project) : XDialog(title), m_project(project) {}

    void AddChannels(Bound<int> selected, std::vector<int>& numbers);
    Field<XEdit> AddLayoutField(Form form, QString& file);
    void AddPrinter(QString& printer);

    CProject& m_project;
};

/// For trends that are printed without a window, by a project or a batch.
class DialogGraphicPrintOptions : public PrintOptionsDialog {
public:
    enum GraphicId {
        IdTimeUnit = 3021,
        IdTimePerPage = 3496,
        IdPages = 3886,
        IdUsePrintLayout = 4042,
        IdUseWindowLayout = 4043,
        IdWindowLayout = 4135,
        IdAutoscale = 4287,
        IdByCount = 4298,
        IdByTime = 4299,
    };

    /// The channels are those of `project`, the window layouts those of `document`.
    DialogGraphicPrintOptions(CProject& project, const CProject& document, GraphicPrintOptions preset);

    GraphicPrintOptions options;

protected:
    bool OnValidate() override;

private:
    void AddPages();
    void AddWindowLayouts(const CProject& document);

    std::vector<int> m_channels;
};

class DialogAlarmPrintOptions : public PrintOptionsDialog {
public:
    enum AlarmId {
        IdComment = 2720,
        IdList = 2959,
        IdTag = 3638,
        IdLastPeriod = 4003,
        IdSinceTrigger = 4127,
        IdPeriodUnit = 4128,
        IdPeriodCount = 4129,
        IdStatistics = 4137,
    };

    DialogAlarmPrintOptions(CProject& project, AlarmPrintOptions preset, bool forAutoFile);

    AlarmPrintOptions options;

protected:
    bool OnValidate() override;
};

/// A list of the printers, of which the first stands for the empty name.
Field<XComboBox> AddPrinterChoice(FormHost& host, Form form, int id, QString& printer, const CProject* project);

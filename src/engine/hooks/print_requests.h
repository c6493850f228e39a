#pragma once

// What scripts, batches and the automation ask of the print queue. Plain values. An empty printer is the default
// printer, and an empty layout file the project's default layout for that printout.

#include "common/files/graphic_print_options.h"
#include "common/time/calendar.h"

#include <optional>

struct TrendPrintJob {
    QString windowLayout = {}; ///< its name, perhaps followed by a tab and the number of its list
    bool commonLayout = false; ///< look among the common layouts, whatever that number says
    QString layoutFile = {};
    QString dataFile = {}; ///< the name or the path of an automatic file; empty for the project's data file
    int printMode = 0;
    bool deleteAfterPrint = false;
    TimeRange range = {}; ///< 0 for that end of the data
    QString printer = {};
    QString jobName = {};
    std::vector<unsigned> channels = {}; ///< numbers from 1; empty leaves them to the trend
    GraphicPrintOptions::PageMode pageMode = GraphicPrintOptions::PageMode::PageCount;
    int pageCount = 1;
    float pageSpan = 60;
    GraphicPrintOptions::TimeUnit pageSpanUnit = GraphicPrintOptions::TimeUnit::Minutes;
    std::optional<bool> autoScaleX = {}; ///< else as in the window layout
    bool ignoreChannels = false;
    bool fastPrintout = false;
    QString dafName = {}; ///< the dynamic alarm file whose bands are drawn; empty for the one in use
};

struct NumericPrintRequest {
    QString dataFile = {}; ///< as for a trend
    TimeRange range = {};
    QString layoutFile = {};
    std::vector<int> channels = {}; ///< numbers from 1; empty for all
    int step = 1;
    QString printer = {};
    QString documentName = {};
    bool closeProject = false; ///< afterwards
};

/// What goes with the commands that print a batch file. Each reads its own half.
struct BatchPrintRequest {
    TrendPrintJob graphic = {};
    NumericPrintRequest numeric = {};
};

struct RAPrintJobInfo {
    QString name = {};  ///< of the resource analysis
    TimeValue time = 0; ///< within the period that is printed
    QString layoutFile = {};
    QString printer = {};
    int value = 0; ///< for the analysis
};

struct ReportPrintJobInfo {
    bool print = false;
    bool writeFile = false;
    QString name = {}; ///< of the report
    int report = 0;    ///< its place when the job was made, which tells reports of one name apart
    QString layoutFile = {};
    QString printer = {};
    QString fileName = {}; ///< may hold time placeholders, which stand for the end of the range
    TimeRange range = {};
};

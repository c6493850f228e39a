#pragma once

#include "engine/project/recording/autofiles/auto_file_scan.h"
#include "engine/project/recording/reading/data_file_state.h"
#include "features/trend/paint/trend_fixture.h"
#include "features/trend/ui/commands/graph_commands.h"
#include "features/trend/ui/trend_feature.h"
#include "features/trend/ui/window/graph_frame.h"
#include "features/trend/ui/window/graph_view.h"
#include "support/ui/dialog_driver.h"
#include "toolkit/frames/mdi_client.h"
#include "toolkit/menus/command_registry.h"

#include <QApplication>
#include <QScrollBar>
#include <QTest>

/// A trend window in an MDI area, worked with the mouse and the keyboard.
class TrendWindowFixture : public TrendFixture {
protected:
    static constexpr QRect Place{0, 0, 1000, 640};

    TrendWindowFixture()
    {
        area.resize(Place.size() + QSize(20, 20));
        area.show();
        RegisterTrendWindows();
    }

    /// What the first channel recorded at a scan; each further channel lies a quarter higher.
    static float Recorded(int scan, int position = 0) { return static_cast<float>(scan % 97) + position / 4.0f; }

    /// With `scansPerFile`, into automatic files.
    void RecordRun(int scans, int scansPerFile = 0, const Values& values = Recorded)
    {
        if (scansPerFile > 0) {
            project->settings.autoFile.mode = AutoFileMode::Extended;
            project->settings.autoFile.triggers = AutoFileTrigger::ScanCount;
        }
        Prepare();
        project->run.state.Set(RunState::Measuring);
        project->run.startTime = Start;
        const int perFile = scansPerFile > 0 ? scansPerFile : scans;
        for (int first = 0; first < scans; first += perFile) {
            project->run.jobs.Assign(ProjectJob::ChangeAutoFile, first > 0);
            RecordValues(first, perFile, values);
        }
        project->run.state.Clear(RunState::Measuring);
        ScanAutoFiles(*project);
        UpdateDataFileInfo(*project);
    }

    void Show(CGraphFrame* opened)
    {
        if (!opened)
            throw std::runtime_error("no window");
        frame = opened;
        Settle();
    }
    void OpenWindow(const GraphWindowOptions& options = {}) { Show(OpenGraphWindow(*project, options, Place)); }

    GraphView& View() const { return frame->Graph(); }
    GraphState& Shown() const { return View().State(); }

    void Settle()
    {
        do
            QApplication::processEvents();
        while (frame && !frame->IsClosed() && View().IsRedrawing());
    }

    bool Run(CommandId id)
    {
        const bool ran = TheCommandRegistry().Execute(id, &View().Commands());
        Settle();
        return ran;
    }

    QPoint At(double scan, double value) const
    {
        const GraphScreen& screen = Shown().screens.front();
        return {qRound(AxisToPixel(Shown(), TimeToAxis(Shown(), Start + scan))),
                ValueToPixel(screen, screen.chart.curves.front(), value)};
    }

    void MoveMouse(QPoint point, Qt::MouseButtons buttons = {})
    {
        QMouseEvent move(QEvent::MouseMove, point, View().mapToGlobal(point), Qt::NoButton, buttons, {});
        QApplication::sendEvent(&View(), &move);
    }

    void Drag(QPoint from, QPoint to, Qt::KeyboardModifiers modifiers = {})
    {
        QTest::mousePress(&View(), Qt::LeftButton, modifiers, from);
        MoveMouse(to, Qt::LeftButton);
        QTest::mouseRelease(&View(), Qt::LeftButton, modifiers, to);
        Settle();
    }

    void Key(QWidget& widget, Qt::Key key, Qt::KeyboardModifiers modifiers = {})
    {
        QTest::keyClick(&widget, key, modifiers);
        Settle();
    }

    double FirstScanShown() const { return VisibleTimes(Shown()).first - Start; }
    double LastScanShown() const { return VisibleTimes(Shown()).last - Start; }
    int ScanOfCursor(int cursor) const { return static_cast<int>(Shown().cursors[cursor].time - Start); }

    CMDIClient area;
    QPointer<CGraphFrame> frame;
};

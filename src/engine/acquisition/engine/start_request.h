#pragma once

#include "engine/acquisition/engine/device_tests.h"

#include <QUuid>

class CProject;

/// For whoever has asked for such a start.
inline constexpr char StoppedBeforeItMeasured[] = "The project has been stopped before its devices have answered.";

/// A start that may have to wait for devices which do not answer. Whoever stops its project meanwhile gives it up; a
/// later start is another. Any thread.
class StartRequest {
public:
    explicit StartRequest(const CProject& project);

    bool IsGivenUp() const;
    /// All that the project has so far.
    static void GiveUpAll(const CProject& project);

private:
    QUuid m_project;
    int m_stops; ///< until then
};

/// A start that others have asked for. Its devices are tested meanwhile, and whoever asks looks again and again whether
/// it is ready, so that nobody else waits for a silent one. Each request has its own, or the second of two would go on
/// after a stop. GUI thread.
class AwaitedStart {
public:
    explicit AwaitedStart(CProject& project);

    /// Also when it has been given up. The first look waits a moment, as most devices answer at once.
    bool IsReady();
    bool IsGivenUp() const { return m_request.IsGivenUp(); }
    const DeviceTests& Tests() const { return m_tests; }

private:
    StartRequest m_request;
    DeviceTests m_tests;
    bool m_isNew = true;
};

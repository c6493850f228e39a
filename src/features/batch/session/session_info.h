#pragma once

#include "features/batch/session/input_mask.h"

inline constexpr int MaxBatchUnits = 80;
inline constexpr int AllUnits = -1;
inline constexpr int NoBatch = -1;

/// A batch session as a plain value: what its ".bms" file holds, and how its units stand. `BatchManager` has the one
/// that runs; a client can build its own from a server's file and status texts.
struct BatchSessionInfo {
    QString file; ///< empty while none is loaded
    QString name;
    QString database;
    QString folder; ///< of the batch files; may hold time placeholders
    QString startScript;
    QString stopScript;
    int barSide = 0;       ///< of the units' bar: top, bottom, left, right
    bool barFixed = false; ///< its edge cannot be dragged
    std::vector<BatchUnitInfo> units;
    std::vector<BatchInputMask> masks; ///< a loaded session has at least one

    bool active = false;
    std::optional<int> remoteConnection; ///< the server on which it runs
    std::vector<BatchInfo> batches;

    // The session file
    /// False, and nothing changed, for a file that is no whole session file.
    bool Load(const QString& path);
    bool Save() const;

    bool HasUnit(int unit) const { return unit >= 0 && unit < std::ssize(units); }
    bool IsUnitReady(int unit) const;

    /// Indexes into `batches`, the prepared one last.
    std::vector<int> GetUnitBatches(int unit) const;
    // An index into `batches`, or `NoBatch`.
    int GetWaitingBatchOfUnit(int unit) const { return FindBatch(unit, BatchState::Prepared); }
    int GetRunningBatchOfUnit(int unit) const { return FindBatch(unit, BatchState::Running); }
    int GetStateThreeBatchOfUnit(int unit) const { return FindBatch(unit, BatchState::FinishedByScript); }
    /// The one that is being recorded: running, or finished by a script and not yet stopped.
    int GetRecordingBatchOfUnit(int unit) const;
    /// Null for `NoBatch`.
    const BatchInfo* Batch(int index) const;

    /// Indexes into `masks`.
    std::vector<int> MasksOfUnit(int unit) const;
    /// That of the unit's waiting batch; else, of those available to the unit, the one at that position, or the first.
    /// Null when none is available.
    const BatchInputMask* GetUnitDefinition(int unit, int position = 0) const;
    /// The first mask stands in for one that the session has lost.
    const BatchInputMask& MaskOf(const BatchInfo& batch) const;

    /// All that another instance needs to show the unit, or `AllUnits`: its project, texts and batches.
    QByteArray GetUnitStatusText(int unit) const;
    /// Takes such texts over. False when one names no unit of this session.
    bool HandleCommandText(const QByteArray& text);

private:
    int FindBatch(int unit, BatchState state) const;
};

/// The lines of one batch, as status texts and the autostart file hold them.
QByteArray FormatBatchLines(const BatchInfo& batch);
/// All batches of such a text, completed from the session's masks.
std::vector<BatchInfo> ParseBatchLines(const QByteArray& text, const BatchSessionInfo& session);

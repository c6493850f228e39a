#pragma once

#include "common/time/time_text.h"
#include "engine/project/model/state/event_state.h"
#include "features/analysis/recorded_pass.h"
#include "features/export/export_job.h"

/// The rows of an export, for the file and the listing alike: the scans of the range, averaged or thinned out, with
/// the events that fall on them. GUI thread.
class ExportRows {
public:
    /// One exported channel. Its settings are a copy, since the project may be configured meanwhile.
    struct Column {
        int number = 0;
        int decimals = 0;
        bool whole = false; ///< a counter, written without decimals
        QString unit;
        double sum = 0;
        double weight = 0;

        std::optional<double> Mean() const { return weight > 0 ? std::optional(sum / weight) : std::nullopt; }
    };

    ExportRows(CProject& project, const ExportJob& job);

    /// False when no data file could be read. A user is told, too, when automatic files have nothing of the range, as
    /// those that had it may be gone. A script expects the heading alone.
    bool HasData();
    /// Keeps the windows alive from now on, and lets the user cancel unless the job wants no progress window.
    void ShowProgress();

    /// False at the end, and once cancelled.
    bool Next();
    /// The row stands for recorded scans that fail their check. It has neither a time nor values.
    bool IsAltered() const { return m_isAltered; }
    bool IsCancelled() const { return m_cancelled; }
    TimeValue Time() const { return m_time; }
    const std::vector<Column>& Columns() const { return m_columns; }
    /// The texts of the row's events, joined.
    const QString& EventsText() const { return m_eventsText; }

    const std::vector<EventLogInfo>& AllEvents() const { return m_events; }
    /// The time column of the settings, as far as the project's times allow it.
    ExportIndex Index() const { return m_index; }
    /// Whether a line begins with something that the first channel has to be separated from.
    bool SeparatesFirstCell() const { return m_index != ExportIndex::None || m_job.settings.events; }
    /// From the start of the data file in which the range begins.
    double Seconds() const { return m_time - m_origin; }
    /// Whether some file could not be read.
    bool IsIncomplete() const { return m_reader.SkippedFiles() > 0; }

private:
    bool ReadRow();
    bool BeginsMeasurement() const;
    bool ReadScan();
    void TakeScan();
    bool KeepsGoing();
    void CollectEvents();

    CProject& m_project;
    const ExportJob m_job;
    const ExportIndex m_index;
    std::vector<Column> m_columns;
    RecordedDataReader m_reader;
    RecordedPass m_pass;
    const bool m_thins;
    TimeValue m_origin = 0;
    TimeValue m_time = 0;
    std::int64_t m_scans = 0;
    int m_fileIndex = -1;       ///< of the scan that was taken last
    bool m_hasNextScan = false; ///< read, and left for the next row
    std::int64_t m_skippedBlocks = 0;
    bool m_isAltered = false;
    bool m_hasRow = false; ///< which comes after the altered one

    std::vector<EventLogInfo> m_events;
    std::size_t m_nextEvent = 0;
    QString m_eventsText;

    bool m_attended = false;
    std::optional<BusyWindow> m_window;
    bool m_cancelled = false;
};

/// The date and the time of a row as the project writes them, in the code page.
class RowTimeText {
public:
    explicit RowTimeText(const CProject& project);

    void Set(TimeValue time);
    const QByteArray& Date() const { return m_date; }
    const QByteArray& Time() const { return m_time; }

private:
    void FormatInFull(TimeValue time);

    const CProject& m_project;
    const TimeLayout m_layout;
    TimeValue m_minute = -1; ///< the texts are right for it but for their seconds
    QByteArray m_date;
    QByteArray m_time;
};

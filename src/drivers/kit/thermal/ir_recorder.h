#pragma once

#include "engine/project/saving/save_info.h"
#include "engine/thermal/thermo_view_settings.h"

class CProject;

/// Where the next bytes of a recording go.
struct RecordingTarget {
    CProject* project = nullptr;
    QString secondCopy = {}; ///< path; empty for none
};

/// Records the images of a camera into an image file. The save thread writes them, several at a time. Any thread.
class IRRecorder {
public:
    /// Goes on behind the images of an existing file. `interval` is that of the scans.
    IRRecorder(QString path, double interval);

    void RecordFrame(const ThermoViewSettings& settings, const QString& deviceName, const ThermalFrame& frame,
                     TimeValue time, const RecordingTarget& target);
    /// Hands the collected images to the save thread.
    void Flush(const RecordingTarget& target);
    /// Ends the present file, with all of its images. With `append`, the next ones follow those of the new file.
    void ChangeFile(const QString& path, bool append, CProject* project);
    void Finish(CProject* project) { ChangeFile({}, false, project); }

private:
    void Queue(const RecordingTarget& target);

    std::mutex m_mutex;
    QString m_path;
    QString m_secondCopy;      ///< of the file so far
    bool m_firstImage = false; ///< the next image begins the file
    bool m_continues = false;  ///< the next image follows those of an earlier recording
    int m_framesPerBlock;
    int m_frames = 0;            ///< collected
    SaveFlags m_flags;           ///< for `m_bytes`
    bool m_replacesFile = false; ///< with that image, and its second copy
    QByteArray m_fileHead;       ///< for `m_bytes`, should they begin a file after all
    QByteArray m_bytes;
};

/// The recordings of all cameras, by the handle that their projects keep.
int AddRecorder(std::shared_ptr<IRRecorder> recorder);
std::shared_ptr<IRRecorder> FindRecorder(int handle);
std::shared_ptr<IRRecorder> TakeRecorder(int handle);

#pragma once

// The files in which a project records the images of its thermal cameras, named after its data files.

#include <QMap>
#include <QStringList>

class CProject;

/// The image files that belong to a data file. Any thread.
QStringList ListIRImageFiles(const QString& dataFile);

/// The same for many data files of a folder, which is read only once.
class IRImageFolder {
public:
    explicit IRImageFolder(const QString& folder);

    QStringList FilesOf(const QString& dataFile) const;

private:
    QMap<QString, QString> m_files; ///< by their names in lower case, without the extension
};

/// The name of an image file in the second copy, or of a data file whose images are there.
QString ImageFileInSecondCopy(const CProject& project, const QString& file);

enum class ImageFileChange {
    NamesOnly, ///< no recording is running
    Continue,  ///< recordings go on behind the images that their new file may hold
    Replace,   ///< a new file takes the place of an old one of its name
};

/// Names the image file of each camera after the online data file.
void AssignIRImageFiles(CProject& project, ImageFileChange change);

/// Begins the recording of each camera, or goes on behind the images that it has recorded.
void StartIRRecording(CProject& project);
void StopIRRecording(CProject& project);

#pragma once

#include "common/time/time_value.h"

#include <QByteArray>
#include <QString>

#include <vector>

/// A signature under a batch. The texts are in the form of `ScrambleToHex`.
struct StoredSignature {
    QByteArray title;
    TimeValue time = 0; ///< 0 while not signed
    QByteArray userName;
    QByteArray userId;
    QByteArray comment;
    bool rejected = false;
};

struct StoredBatchInput {
    QString name;
    QString value;
};

/// The image file of one camera, as a range of a batch file.
struct StoredImages {
    QString device;
    qint64 offset = 0;
    qint64 size = 0;
};

/// What a project can say of the batch that it belongs to.
struct StoredBatch {
    QString batch;
    QString unit;
    QString batchName;
    QString lotNumber;
    QString projectPath;
    TimeValue startTime = 0;
    TimeValue endTime = 0; ///< 0 while it runs
    std::vector<StoredBatchInput> inputs;
    std::vector<StoredSignature> signatures;
    QString directory = {}; ///< in the batch database
};

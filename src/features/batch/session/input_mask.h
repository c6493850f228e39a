#pragma once

#include "engine/hooks/batch_info.h"

#include <QStringList>

#include <optional>

/// One input of a mask.
struct BatchMaskField {
    bool used = false;
    QString caption;
    bool numeric = false;
    bool required = false;
    bool toDevices = false; ///< the first three of these go to the recorders as their batch comments
    bool hasChoices = false;
    QStringList choices;
    QString lastValue;
};

/// How a mask numbers its batches.
struct BatchNumbering {
    bool used = false;
    bool autoIncrement = true;
    bool resetAtMidnight = false;

    int lastNumber = 0;
    QString lastText;
    TimeValue lastTime = 0;    ///< when the last number was issued
    std::vector<int> reserved; ///< of prepared batches that never ran; they are issued again first
};

/// A kind of batch: what the user is asked for, and what is done with the answers. Also called a definition.
struct BatchInputMask {
    QString name;
    bool forAllUnits = true;
    std::vector<int> units; ///< otherwise

    QString batchCaption = QStringLiteral("Batch");
    QString numberCaption = QStringLiteral("Batch number");
    QString presetText; ///< offered for the batch in place of the last one's
    QString lastBatchText;
    BatchNumbering numbering;
    std::array<BatchMaskField, BatchFieldCount> fields;
    bool forgetLastValues = false;
    bool allFieldsRequired = false;

    QString directory; ///< in the database's tree; empty for the unit's name
    BatchPrintout printout;
    bool sendIdentification = false; ///< the recorders get batch and number
    bool switchDeviceRecording = false;

    bool IsAvailableFor(int unit) const;
    QString GetNextBatchNumber(TimeValue now) const;

    /// Gives a batch this mask's captions and settings, and keeps its values.
    void ApplyTo(BatchInfo& batch) const;
    /// The same, with the values that are offered for a new batch.
    void Preset(BatchInfo& batch, TimeValue now) const;
    /// The caption of the first input that must be filled and is not, or that is no number though it should be.
    std::optional<QString> FindMissingInput(const BatchInfo& batch) const;
    /// Keeps the values for the next batch, and counts the number as issued.
    void Remember(const BatchInfo& batch, TimeValue now);
    /// For a batch that is dropped before it ran.
    void TakeNumberBack(const QString& number);
};

#pragma once

// How values are cut out of what a device says. What holds no number is an error, never a zero.

#include "drivers/universal/ad_settings.h"
#include "engine/devices/table/scan_record.h"

/// The position and length of a command line, parsed once.
struct ADValuePlace {
    explicit ADValuePlace(const ADCmdInfo& line);

    QByteArray pattern; ///< Empty: `number` is the character position.
    QByteArray utf8Pattern;
    int number = 0; ///< Otherwise the value stands behind that occurrence of the pattern.
    int length = 0;
    bool hexadecimal = false;
    /// In a telegram without separators the next value begins where this one ends.
    bool isFollowed = false;
};

/// With `offset`, the value behind a later occurrence of the pattern.
DeviceScanValue ADEvaluateValue(const ADValuePlace& place, QByteArrayView reply, int offset = 0);
/// What stands at the place of a value that `ADEvaluateValue` did not read, if that begins like a number.
QByteArrayView ADFindRefusedText(const ADValuePlace& place, QByteArrayView reply, int offset = 0);
/// Instruments give a huge number for a reading that failed.
DeviceScanValue ADJudgeValue(double value);

/// A text in place of a channel's number that begins like one.
struct ADRefusedText {
    int channel;
    QByteArray text;
};

/// Finds the values of the tags in the text of a device that talks by itself.
class ADTagReader {
public:
    void SetTags(const std::vector<ADTagInfo>& tags);
    /// Takes the text that has newly come. A channel whose tag is not complete in it keeps its value.
    std::vector<ADRefusedText> ADEvaluateTags(QByteArrayView received, ScanRecord record);
    /// After a break, behind which the text does not go on where it stopped.
    void ForgetText() { m_text.clear(); }

private:
    struct Part {
        QByteArray text;
        int count = 1;
    };

    struct Tag {
        int channel = 0;
        std::vector<Part> parts; ///< Of the start pattern; they are looked for one behind the other.
        QByteArray end;
    };

    static std::vector<Part> SplitPattern(const QByteArray& pattern);
    qsizetype FindValueStart(const Tag& tag, qsizetype from) const;
    /// Returns the length of the text up to the last value's end; 0 without one.
    qsizetype ReadTag(const Tag& tag, ScanRecord record, std::vector<ADRefusedText>& refused) const;

    std::vector<Tag> m_tags; ///< Two of a channel whose patterns read otherwise in UTF-8.
    QByteArray m_text;
};

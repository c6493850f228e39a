#pragma once

/// While one lives, the notes of `ShowMessage` close by themselves after some seconds: nobody may be there when a start
/// goes on with the measurements that a power cut has ended. Questions that say so take their first answer.
class BriefNotes {
public:
    BriefNotes();
    ~BriefNotes();
    BriefNotes(const BriefNotes&) = delete;
    BriefNotes& operator=(const BriefNotes&) = delete;

    /// For `RequestOptions::autoCloseSeconds`; 0 while none lives.
    static int Seconds();
};

#pragma once
// A setting that is about to be changed, and those that are linked to it. Unless the user wants them different, the two
// sides of a sheet share their settings, and in the settings window the two images of a side do, too: the bitonal and the
// colour image of an application keep their own.

class CDatabase;
class CDbDatum;

struct DrvLinks {
    enum class By { Window, Application, ApplicationsImage };  // the last: the application has named the image

    DrvLinks(CDatabase* owner, CDbDatum* addressed, By by);
    void Follow() const;  // after the leader has changed

    CDatabase* database;
    CDbDatum* leader;  // of linked sides it is the front
    CDbDatum* side;    // these two follow it; null where nothing is linked
    CDbDatum* image;

private:
    void FollowSide() const;

    const By m_by;
    const bool m_apart;           // the sides were different
    const int m_sides;            // that were scanned (EDBID_INPUTDOCUMENT)
    CDbDatum* m_named = nullptr;  // keeps its value when the other side changes
    CDbDatum* m_othercamera;      // of the leader's side, if the change can concern it
    int m_othercamerawas;
    int m_was;  // the leader's value
};

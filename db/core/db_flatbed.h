#pragma once
// The way from the feeder to the flatbed and back. What a flatbed can't have is changed by many rules: rears, long paper,
// patch sheets. This keeps the former values around them, and gives them back with the feeder, unless the user has chosen
// others meanwhile.

#include <vector>

#include "db/core/db_types.h"

class DbFlatbed {
public:
    // Around each pass of the rules. The second may start further ones.
    void BeforePass();
    void AfterPass(CDbDatum* changed);

    // The user has chosen the setting's value, maybe the one that it had.
    void NoteChoice(CDbDatum* datum);
    void NoteReset(CDbDatum* datum);
    // The sides are no longer different: the feeder's rears will follow the fronts, whatever cameras they had.
    void NoteLinked() { m_fronts = 0; }
    // Other settings have taken the place of all that was chosen.
    void Forget();

    // Whether a frame's offset is the user's, not left over from a page that is centred in the feeder.
    bool IsPlaced(CDbDatum* offset) const;

private:
    struct Value {
        CDbDatum* datum;
        int32_t former, given;
    };

    void KeepChanges();
    void GoBack(CDbDatum* changed);
    void PutBackSides(const DbFlatbed& visit);
    void PutBackValues(const DbFlatbed& visit);
    void MovePages(bool toflatbed);
    bool IsChosen(const CDbDatum* datum) const;

    bool m_on = false;                // the paper source is the flatbed
    bool m_known = false;             // and was the feeder before
    int m_fronts = 0;                 // the cameras on it at first, as bits 1 << bin; 0 when the rears follow
    std::vector<Value> m_values;      // what has changed with the source
    std::vector<CDbDatum*> m_chosen;  // on the flatbed, in the user's order
    std::vector<Value> m_offsets;     // of the frames, before they went into the flatbed's corner
    std::vector<Value> m_placed;      // offsets that the user has set
};

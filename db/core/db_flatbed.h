#pragma once
// The way from the feeder to the flatbed and back. What a flatbed can't have is changed by many rules: rears, long paper,
// patch sheets. So the state of all that they change is kept, and comes back with the feeder; then what the user has chosen
// on the flatbed is chosen anew, in his order.

#include <vector>

#include "db/core/settings/db_cdbdatum.h"

class DbFlatbed {
public:
    // Around each pass of the rules. The second may start further ones.
    void BeforePass();
    void AfterPass(CDbDatum* changed);

    // The user has chosen the setting's value, maybe the one that it had.
    void NoteChoice(CDbDatum* datum, bool changed);
    void NoteReset(CDbDatum* datum) { Note(datum, datum->GetOwnDefaultLong()); }  // the flatbed may not offer the default
    // Other settings have taken the place of all that was chosen.
    void Forget();

    // Whether a frame's offset or width is the user's, not left over from a page. A profile says so, too.
    bool IsPlaced(CDbDatum* length) const;
    void SetPlaced(CDbDatum* length, bool isplaced);
    // Whether the user has given a frame this offset or width since a page had its place, for any image. The others may have
    // copied it.
    bool HasPlaced(EDBID length, int value) const;

private:
    struct Former {
        CDbDatum* datum;
        int32_t value;
        std::vector<int32_t> state;  // empty when the flatbed has left it alone
    };
    struct Choice {
        CDbDatum* datum;
        int32_t value;
    };

    void ForgetFeeder();
    void Note(CDbDatum* datum, int value);
    void ForgetReplaced(CDbDatum* changed);
    void GoBack(CDbDatum* changed);
    static void MeanRears(std::vector<Choice>& choices);
    void MovePages(bool toflatbed);

    bool m_on = false;                   // the paper source is the flatbed
    std::vector<Former> m_feeder;        // all settings with the former source; none when the flatbed came with a profile
    std::vector<Choice> m_chosen;        // on the flatbed, in the user's order
    std::vector<Choice> m_placed;        // offsets and widths that the user has set, and no rule since
    std::vector<Choice> m_feederplaced;  // the same, as the source became the flatbed
};

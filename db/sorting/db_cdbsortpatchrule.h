/*
 * One rule of the patch feature, with its own type, image and destination values; those for the
 * following sheets come from a base class.
 */
#pragma once
// Where the sheets with one patch code go, and those that follow them.

#include "db/sorting/db_cdbsortrules.h"

class CDbSortPatch;

class CDbSortPatchRule : public CDbSortRule, private CDbSortFollowing {
public:
    static constexpr char kElement[] = "sortpatchrule";

    CDbSortPatchRule(int position, CDbSorter* sorter, CDbSortPatch* feature);

    // Validate judges the texts.
    EOSSTS SetSortPatchType(const char* text);
    EOSSTS SetSortPatchDeleteImage(const char* text);
    EOSSTS SetSortPatchPaperDestination(const char* text);
    EOSSTS SetSortPatchFollowingMode(const char* text);
    EOSSTS SetSortPatchFollowingCount(const char* text);
    EOSSTS SetSortPatchFollowingPaperDestination(const char* text);
    const char* GetSortPatchType() const { return m_type.GetCurrentString(); }
    // Validate uses this to switch off the following mode.
    bool IsForAll() const { return m_type == "all"; }

    EOSSTS Validate();
    void ReconstructXML(std::string& out, bool report) const;
    void ClearModifiedFlags();
    void Dump() const;

private:
    // Each name is the index of its row in kFields, so both must keep the same order:
    // FollowingCount is 4, and row 4 is the count's. Values stays last, as it gives the table its
    // size.
    enum Value { Type, DeleteImage, Destination, FollowingMode, FollowingCount, FollowingDestination, Values };
    static const DbSortField<CDbSortPatchRule> kFields[Values];

    int GetSortPatchFollowingCountMin() const;
    int GetSortPatchFollowingCountMax() const;
    DbSortTaken Taken() const;

    // Not owned. Taken and Validate call it, so the feature must outlive its rules.
    CDbSortPatch* m_feature;
    CDbSortString m_type;
    CDbSortString m_deleteimage;
    CDbSortString m_destination;
};

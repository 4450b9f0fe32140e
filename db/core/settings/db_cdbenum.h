#pragma once
// A setting that takes one value out of a list: the values allowed now (current) and those that the model allows at all
// (default). As a selection list its current list holds the values chosen, several at once.

#include "db/core/settings/db_cdbdatum.h"

class CDbEnum : public CDbDatum {
public:
    explicit CDbEnum(bool selection);
    CDbEnum(EDBID id, EDBBIN bin, bool selection);
    ~CDbEnum() override;

    int Compare(long a, long b) override;
    virtual EDBSTS InitEnumLong(EDBID id, EDBBIN bin, EDBACCESS access, EDBDEVICEDATA devicedata, int current, int value);
    virtual EDBSTS AddCurrentItem(int item);
    virtual EDBSTS DeleteCurrentItem(int item);
    virtual void DeleteAllCurrentItems();
    virtual int GetCurrentItemCount();
    virtual int GetCurrentItem(int index);  // 3 for an index out of range
    virtual EDBSTS AddDefaultItem(int item);
    virtual EDBSTS DeleteDefaultItem(int item);
    virtual void DeleteAllDefaultItems();
    virtual int GetDefaultItemCount();
    virtual int GetDefaultItem(int index);
    virtual int HasCurrentItem(int item);
    virtual int HasDefaultItem(int item);
    virtual void Reset();
    virtual void ResetDefaultList();
    virtual void Copy(long value);
    virtual void FixDefaultReset();
    virtual EDBSTS Validate(EDBID_WINDOW window, int value);
    virtual EDBSTS FixAccess();
    virtual EDBSTS FixCurrent();
    virtual EDBSTS FixDefault();
    virtual void MakeXml(long value, EDBDEVICEDATA mask);
    using CDbDatum::MakeXml;
    void CopyState(DbStateCopy& copy) override;

    bool IsSelectionList() const { return m_selection; }
    void SetSelectionList(bool selection);
    CDbEnum* GetProfileContainer() const { return m_profilecontainer; }
    CDbEnum* NewProfileContainer();
    // Leaves what the application that opened the session wants its users to see; all when nothing would be left.
    void LimitToApplication();
    bool IsLimited() const { return m_limited; }
    bool LacksModelDefault() const { return m_nodefault; }  // these limits leave it out
    int MatchAcrossBins();                                  // whether the four side bins offer the same choice

private:
    static constexpr int kInlineItems = 16;
    static constexpr int kGrowth = 256;

    // Short lists live in the setting itself; storage never shrinks.
    struct List {
        int32_t capacity;
        int32_t count;
        int32_t inlineitems[kInlineItems];
        int32_t* items;

        void Init();
        void Free();
        int Find(int item) const;
        bool Reserve(int newcapacity);  // keeps the items
        bool Add(int item);             // grows when one slot remains
        void Remove(int index);
        void Clear();
        bool Assign(const List& other);  // storage of exactly the other's count when it is too small
    };

    List m_current;
    List m_default;
    int32_t m_savedcount = 0;
    int32_t* m_saved = nullptr;  // the default list when the setting became a selection list
    CDbEnum* m_profilecontainer = nullptr;
    bool m_selection = false;
    bool m_limited = false;
    bool m_nodefault = false;
};

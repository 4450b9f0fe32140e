/*
 * Declares the calls through which settings, windows, replies, labels, profiles and device
 * documents are reached, while the data stays behind m_state and in the table that CDbDatum holds.
 * An object is used in a fixed order: construct it, ask IsWhole, call Load, and only then the
 * rest. A setting is addressed either through a CDbDatum pointer, as the Find methods return it,
 * or through its id, with or without a bin. Calls report through two status types, EDBSTS and
 * EOSSTS, so the declaration has to be consulted before a result is compared.
 */
#pragma once
// The capability database of one open scanner: every scan setting is read, changed and validated through it.
// One per process at a time, because the table of settings is process-wide. It takes no locks: callers serialise.

#include <optional>

#include "db/core/db_types.h"

class CDbConfig;
class CDbFrame;
class CDbIa;
class CDbLabel;
class CDbLookup;
class CDbNotify;
class CDbProfileList;
class CDbSorter;
class CDbStamps;
class CDbVersion;
class DbFlatbed;
// Defined in db_cdatabase_state.h. Users of this header see only the pointer, so a change to the
// state does not reach them.
struct DbDatabaseState;
struct DbDebug;
struct DbLookup2;
struct DbLookup2Enum;
struct DbMakeXml;
struct DbSimulate;
// Keep returns this by value, which a declaration may do with an incomplete type. A caller of Keep
// must include the full definition.
struct DbSnapshot;

// The object itself is one pointer; what it stands for is the state block and, with it, the
// process-wide table. Nearly everything here assumes that the constructor succeeded in full.
class CDatabase {
    // Gives DbCounting access to m_state and to the private calls that make and delete the items.
    friend class DbCounting;

public:
    // interfaceopen: the text of the task that opened the session, or null.
    explicit CDatabase(const char* interfaceopen);
    // Deletes the items along with the parts, so a CDbDatum pointer or a text obtained from this
    // database must not be used afterwards.
    ~CDatabase();
    // A copy would share m_state, and the two destructors would release the same block twice.
    CDatabase(const CDatabase&) = delete;
    CDatabase& operator=(const CDatabase&) = delete;
    bool IsWhole() const;  // else memory ran out while it was made, and it can only be deleted

    // Returns DB_STS_BADARG, cast to the other status type, when api is not DB_API_DRIVER; nothing
    // has been loaded then. Otherwise the result is that of LoadLookup. The last argument is
    // ignored.
    EOSSTS Load(EDBAPI api, EDBLOADMETHOD method, const char* lookupsource, const char* profiledata, bool unused);
    // The first half of Load alone, with the same demand on api. The profiles stay as they are.
    EOSSTS LoadLookup(EDBAPI api, EDBLOADMETHOD method, const char* source);

    // Members
    CDbConfig* GetDbConfig();
    // May be null on a whole database: the constructor does not make this part and IsWhole does
    // not test it.
    CDbIa* GetDbIa();
    CDbSorter* GetDbSorter();
    CDbStamps* GetDbStamps();
    DbFlatbed* GetFlatbed();
    // The object belongs to CDbDatum; the database merely borrows it, and the caller must not
    // delete it.
    CDbNotify* GetDbNotify();
    CDbVersion* GetDbVersion();
    // The task that CreateTaskReportStatus writes to when it is given none. Each such call clears
    // it, so what it holds has to be used before the next reply.
    COsXmlTask* GetXmlTask();
    // Taken from the table that all items share, so it is gone once the database is deleted.
    DbMakeXml* GetDbMakeXml();

    // Session values
    int GetWindowMax();
    // Stored until the next reply is started. Replies that are already written keep the number
    // they got.
    void SetTaskId(int id);
    int GetTaskId();
    void SetReplyId(int id);
    int GetReplyId();
    void SetScanSource(EDBSCANSOURCE source);
    // DB_SCANSOURCE_NONE until SetScanSource has been called.
    EDBSCANSOURCE GetScanSource();
    void SetCopyImages(int mark);
    void SetEdbidFirmwareForceDownload(EDBID_FIRMWARE firmware);
    EDBID_FIRMWARE GetEdbidFirmwareForceDownload();
    // Points into the state itself, as do the other getters here that return a plain record, such
    // as GetDebug and DeviceGetEcdoHeader. Writing through the pointer changes the database at
    // once, and the pointer lasts as long as the database.
    DbOverride* GetOverride();
    DbEcdoCustomSettings* GetEcdoCustomSettings();
    // Holds two independent texts, chosen by second. Null blanks the chosen one. The text is
    // copied, but it must not be the pointer that GetData returned for the same one, because that
    // buffer is zeroed or released before the copy.
    EDBSTS SetData(const char* text, bool second);
    // Valid until the next SetData for the same text, which overwrites the buffer or replaces it.
    const char* GetData(bool second);
    // Copies the name, cut to the size of the record. Null is not allowed, and the firmware must
    // be a valid index.
    void SetModelName(EDBID_FIRMWARE firmware, const char* name);
    // Points at the stored record, so a later SetModelName for the same firmware changes the text
    // under the caller.
    const char* GetModelName(EDBID_FIRMWARE firmware);
    void SetWire(EDBID_FIRMWARE firmware, const char* wire);
    const char* GetWire(EDBID_FIRMWARE firmware);
    void SetEncryptionProfile(const char* profile);
    const char* GetEncryptionProfile();
    // The copy that the constructor made, not the pointer it was given, so the caller's own text
    // may be released after construction.
    const char* GetInterfaceopen();
    DbDebug* GetDebug();
    DbSimulate* GetSimulate(bool reported);  // what the front end asks for, or what the scanner module offers
    DbColorTableHeader* DeviceGetColorTableHeader();
    DbEcdoHeader* DeviceGetEcdoHeader();
    DbEcdoCustomHeader* DeviceGetEcdoCustomHeader();

    // Replies, names and labels
    EOSSTS CreateTaskReportStatus(const char* status, COsXmlTask* task, bool finalize, const char* detail);
    const char* GetName(CDbDatum* datum);
    // Returns fallback itself when there is no label for the key and index, so the result lives no
    // longer than the text that was passed in.
    const char* LabelGet(const char* key, const char* fallback, int index);
    void UpdateLabels();
    void LookupDump(const char* name);

    // Lookup
    DbLookup2* LookupEdbid(EDBID id);
    DbLookup2* LookupLexicon(const char* lexicon);
    DbLookup2* LookupDriverLexicon(const char* lexicon);
    DbLookup2Enum* LookupDbEnum(const DbLookup2* lookup, int value);
    // Takes a position in the list, where LookupDbEnum takes a value. Both are plain int, so the
    // compiler does not notice a mix-up.
    DbLookup2Enum* LookupDbEnumIndex(const DbLookup2* lookup, int index);
    DbLookup2Enum* LookupLexiconEnum(const DbLookup2* lookup, const char* lexicon);
    DbLookup2* LookupGet(CDbDatum* datum);

    // Values
    int GetCurrentLong(CDbDatum* datum);
    int GetCurrentLongNoCallback(CDbDatum* datum);
    int GetDefaultLong(CDbDatum* datum);
    int GetPreviousLong(CDbDatum* datum);
    int GetProfileLong(CDbDatum* datum);
    const char* GetCurrentString(CDbDatum* datum);
    const char* GetDefaultString(CDbDatum* datum);
    EDBACCESS GetAccess(CDbDatum* datum);
    int GetDeviceData(CDbDatum* datum);
    bool IsValueMatch(CDbDatum* a, CDbDatum* b);

    // The setters report with EDBSTS, while loading and replies use EOSSTS. The source of this
    // class casts where it has to turn one into the other.
    EDBSTS SetCurrentLong(CDbDatum* datum, int value, bool force);
    EDBSTS SetCurrentLongIgnoreAccess(CDbDatum* datum, int value);
    EDBSTS ForceCurrentLong(CDbDatum* datum, int value);
    EDBSTS ResetCurrent(CDbDatum* datum);
    EDBSTS SetCurrentString(CDbDatum* datum, const char* text);
    EDBSTS ForceCurrentString(CDbDatum* datum, const char* text);
    EDBSTS SetAccess(CDbDatum* datum, EDBACCESS access);
    // Names the setting by id, whereas SetAccess needs the datum itself.
    EDBSTS SetAccessFromId(EDBID id, EDBACCESS access);

    // Enumerations
    int EnumGetCurrentItemCount(CDbDatum* datum);
    // An overload of the call above for a caller who has the id but no datum.
    int EnumGetCurrentItemCount(EDBID id);
    int EnumGetCurrentItem(CDbDatum* datum, int index);
    int EnumGetItemCount(CDbDatum* datum);
    int EnumGetItem(CDbDatum* datum, int index);
    EDBSTS EnumAddItem(CDbDatum* datum, int value);
    EDBSTS EnumDeleteItem(CDbDatum* datum, int value);
    EDBSTS EnumDeleteAllItems(CDbDatum* datum);
    int EnumHasCurrentItem(CDbDatum* datum, int value);
    int EnumHasDefaultItem(CDbDatum* datum, int value);
    int EnumGetDefaultItemCount(CDbDatum* datum);
    int EnumGetDefaultItem(CDbDatum* datum, int index);
    EDBSTS EnumAddDefaultItem(CDbDatum* datum, int value);
    EDBSTS EnumDeleteDefaultItem(CDbDatum* datum, int value);
    EDBSTS EnumDeleteAllDefaultItems(CDbDatum* datum);
    bool EnumIsSelectionList(CDbDatum* datum);
    int EnumMatchAcrossBins(CDbDatum* datum);

    // Ranges and strings
    int RangeGetCurrentMin(CDbDatum* datum);
    int RangeGetCurrentMax(CDbDatum* datum);
    int RangeGetCurrentStep(CDbDatum* datum);
    int RangeGetDefaultMin(CDbDatum* datum);
    int RangeGetDefaultMax(CDbDatum* datum);
    int RangeGetDefaultStep(CDbDatum* datum);
    EDBSTS RangeSetCurrent(CDbDatum* datum, int current, int min, int max, int step);
    // Takes the value first and then minimum, maximum and step, the same order as RangeSetCurrent.
    // The four share one type, so a wrong order compiles.
    EDBSTS RangeSetDefault(CDbDatum* datum, int value, int min, int max, int step);
    int RangeMatchAcrossBins(CDbDatum* datum);
    size_t StringGetMaxLength(CDbDatum* datum);
    size_t StringGetMaxLength(EDBID id);
    int StringContains(const char* text, int count, char c);
    // The elements are long, so an array of int, the type that the value methods return, cannot be
    // passed as it is.
    bool IsSameList(const long* a, long n, const long* b, long m);

    // The same by id, or by id and bin
    int GetCurrentLongFromId(EDBID id);
    // The table of settings is indexed by more than the id, as slot[0][id][bin] in the
    // destructor's helper shows. A caller who names just the id leaves the rest of the choice to
    // the database; GetCurrentLongFromIdBin lets him name the bin.
    int GetDefaultLongFromId(EDBID id);
    EDBSTS SetCurrentLongFromId(EDBID id, int value, bool force);
    EDBSTS ForceCurrentLongFromId(EDBID id, int value);
    EDBSTS ResetCurrentFromId(EDBID id);
    const char* GetCurrentStringFromId(EDBID id);
    const char* GetCurrentStringNoCallback(EDBID id);
    EDBSTS SetCurrentStringFromId(EDBID id, const char* text);
    EDBSTS ForceCurrentStringFromId(EDBID id, const char* text);
    EDBSTS ValidateLongFromId(EDBID id, int value);
    int GetContainerTypeFromId(EDBID id);
    EDBACCESS GetAccessFromId(EDBID id, EDBBIN bin);
    int GetCurrentLongFromIdBin(EDBID id, EDBBIN bin);
    // Here the bin comes before the value, and there is no force argument as in
    // SetCurrentLongFromId.
    EDBSTS SetCurrentLongFromIdBin(EDBID id, EDBBIN bin, int value);
    CDbDatum* IsAnyWasModified(EDBID id);

    // Cycles, remembering, state word, callbacks
    EDBSTS FixDefaultAll();
    EDBSTS FixCurrentAll(CDbDatum* changed);
    EDBSTS FixAccessAll();
    EDBSTS FixDefaultReset(CDbDatum* datum);
    DbSnapshot Keep();  // all settings, with the profile and the sorting rules
    // Takes the snapshot as const, so one result of Keep can be put back more than once. The
    // snapshot belongs to the caller.
    void PutBack(const DbSnapshot& kept);
    // The profile is what it was then, whatever values have come since: they count as changes of it.
    void PutBackProfile(const DbSnapshot& kept);
    void SetDbState(EDBSTATE state);
    void ClearDbState(EDBSTATE state);
    int TestDbState(EDBSTATE state);
    // The user pointer is untyped and comes without a function to release it, so what it points to
    // remains the caller's to keep alive and free.
    EDBSTS RegisterCallback(EDBCALLBACK kind, EDBID id, EDBBIN bin, DbCallback callback, void* user);

    // Change marks
    void NotifySet(EDBNOTIFY kinds, CDbDatum* datum);
    // Takes back the given kinds of mark for one datum; NotifyResetAll and NotifyResetProfiles do
    // so without naming a datum.
    void NotifyReset(EDBNOTIFY kinds, CDbDatum* datum);
    // Looks up by window, bin and id, in that order, where NotifyGetFirst and NotifyGetNext walk
    // through the marks.
    CDbDatum* NotifyGet(EDBNOTIFY kind, EDBID_WINDOW window, EDBBIN bin, EDBID id);
    CDbDatum* NotifyGetFirst(EDBNOTIFY kind);
    // Needs the datum that the previous step returned and the same kind, so a walk has to begin
    // with NotifyGetFirst.
    CDbDatum* NotifyGetNext(EDBNOTIFY kind, CDbDatum* datum);
    int NotifyGetSidesCount();
    int NotifyGetImagesCount();
    // Clears the marks for value, access and constraint. Those for the profiles stay, so a caller
    // who wants a clean slate must also call NotifyResetProfiles.
    void NotifyResetAll();
    void NotifyResetProfiles();

    // Windows, bins, finding
    EDBID_WINDOWBIN ComposeWindowBin(EDBID_WINDOW window, EDBBIN bin);
    // Returns its two results through the pointers, the window first and then the bin.
    void DecomposeWindowBin(EDBID_WINDOWBIN windowbin, EDBID_WINDOW* window, EDBBIN* bin);
    EDBBIN GetBinFromWindowBin(EDBID_WINDOWBIN windowbin);
    int GetCameraIndex();
    EDBBIN GetBinOtherSide(EDBBIN bin);
    EDBBIN GetBinSameSide(EDBBIN bin);
    EDBBIN GetBinOppositeImageSide(EDBBIN bin);
    const char* GetContextTag(EDBBIN bin);
    const char* GetAccessTag(EDBACCESS access);
    EDBID GetId(CDbDatum* datum);
    EDBBIN GetBin(CDbDatum* datum);
    int GetDataType(CDbDatum* datum);
    int GetContainerType(CDbDatum* datum);
    EDBID_WINDOW GetWindow(CDbDatum* datum);
    // Without a datum the answer comes from the database's own state, not from an item.
    EDBID_WINDOW GetWindow();
    EDBID_WINDOWBIN GetWindowBin();
    EDBSTS SetWindow(EDBID_WINDOW window);
    void SetCurrentWindowBin();
    EDBSTS DeleteAllWindows();
    // Returns EOSSTS, unlike SetWindow and DeleteAllWindows beside it, which return EDBSTS; the
    // constants to compare with differ accordingly.
    EOSSTS DeleteCurrentWindow(EDBID_WINDOWBIN windowbin);
    CDbDatum* Find(EDBID id);
    CDbDatum* FindInBin(EDBBIN bin, EDBID id);
    CDbDatum* FindMachineOrBin(EDBBIN bin, EDBID id);
    CDbDatum* FindInWindowBin(EDBID_WINDOWBIN windowbin, EDBID id);
    // Takes the window and the bin apart, where the overload above takes them joined in one
    // EDBID_WINDOWBIN.
    CDbDatum* FindInWindowBin(EDBID_WINDOW window, EDBBIN bin, EDBID id);
    CDbDatum* FindDirect(EDBBIN bin, EDBID id);
    CDbDatum* FindFromName(EDBBIN bin, const char* name);
    bool IsIdSupported(EDBID id);
    bool IsIdSupportedAndNotHidden(EDBID id);
    bool IsIdColor(EDBID id);
    bool IsIdBitonal(EDBID id);

    // Copying between images, sides and bins
    EOSSTS CopyImageToImage(CDbDatum* destination, CDbDatum* source);
    EOSSTS CopySideToSide(CDbDatum* destination, CDbDatum* source);
    // Mind the order: the source comes first here, but second in CopyImageToImage and
    // CopySideToSide. Both arguments have the same type, so swapped bins compile and copy the
    // wrong way.
    void CopyFromSrcBinToDstBin(EDBBIN source, EDBBIN destination);
    void CopyImagesDifferent(bool force);
    void CopySidesDifferent();
    void EndOwnValues(bool onlyequal);  // of linked sides, or only of those that are equal all the same
    bool HasOwnValues();                // linked sides that named images, or the cameras, tell apart
    EDBSTS FixImagesDifferent(bool keepmark);
    CDbDatum* GetDatumOtherSide(CDbDatum* datum);
    CDbDatum* GetDatumSameSide(CDbDatum* datum);
    bool IsCurrentOtherSideMatch(CDbDatum* datum);
    bool IsCurrentOtherStreamMatch(CDbDatum* datum);
    CDbDatum* GetLinkedImage(CDbDatum* datum);
    CDbDatum* GetLinkedSide(CDbDatum* datum);
    bool IsFrontAndRearIdentical(EDBBIN bin);
    bool GetCameraEnable(EDBBIN bin);
    int GetNumCameraEnable();
    int GetOutputImageCountGivenPageCount(int pages);
    // Writes into the caller's buffer, whose size is an int here but a size_t in
    // GetNeedSendWindowAdd.
    void GetPatchToggleState(EDBBIN bin, char* text, int size);
    bool IsPapersourceADFSpecific();
    EDBID_FIRMWARE GetFirmware();
    const char* GetCurrentDeviceType();
    int GetFeederLoaded();
    bool IsEcdoMultipleColor(EDBID_ECDO value);
    void ReloadEcdo();
    EDBACCESS FixAccessEdgeFill(CDbDatum* datum);

    // Frames and page geometry
    bool IsValidFrame(int x, int y, int w, int h, int angle, int minw, int minh, int physw, int physh);
    EDBID_SUPPORTEDSIZES ConvertWindowSizeFromFrame(int x, int y, int w, int h);
    int Convert1200FromSupportedSizes(EDBID_SUPPORTEDSIZES size, bool withoffset, int w, int h, EDBID id);
    int CvtLongFromEdbidXnativeResolution(EDBID_XNATIVERESOLUTION resolution);
    void ConvertLoadCustomSupportedSizes();
    EDBID_SUPPORTEDSIZES GetDefaultSupportedSizes();
    EDBSTS EnumSizeConstrainDefaultList(CDbDatum* datum);
    EDBID_SUPPORTEDSIZES ConvertSupportedSizesFromCurrentFrame();
    EDBSTS FixRangeFromPhysicalHeightAdjust(CDbDatum* datum, bool onlyshrink, bool honourmaximum);
    EDBSTS FixImagePresetFromPhysicalHeightAdjust(CDbDatum* datum);
    int GetAdjustedFrame(CDbDatum* datum);
    // The horizontal offset that an image's page size gives it: centred on the feeder in some cropping modes, 0 on the
    // flatbed. None for a frame that has no such size.
    std::optional<int> GetPageOffset(EDBID_WINDOW window, EDBBIN bin, bool flatbed);
    void SetFeederEmpty(bool empty);  // as its sensor said before the set-up of a scan that may come from either source
    int GetHeightMax(CDbDatum* datum);
    bool IsDefinedCropbox(EDBBIN bin);
    bool IsCroppingBoxAllow(EDBID_CROPPINGMODE mode);
    bool IsCroppingBoxAlignmentCenter(EDBID_CROPPINGMODE mode);
    EDBID_CROPPINGMODE GetCroppingForPreview(EDBID_CROPPINGMODE mode);
    void ValidateSleeveDocument();
    bool NeedScanFromFlatbed(bool hasflatbed);
    EDBSTS SetBarcodeSearchRegion(EDBID_WINDOW window, EDBBIN bin, int x, int y, int w, int h);
    // The same list of arguments as SetBarcodeSearchRegion with the angle added at the end;
    // position comes before extent in both.
    EDBSTS SetFrameAngle(EDBID_WINDOW window, EDBBIN bin, int x, int y, int w, int h, int angle);

    // Model configuration
    void ConfigAdd(const char* id, EDBCONFIGTARGET target);
    // Entries of the configuration are named by text, not by an EDBID, so the compiler does not
    // catch a misspelt id. The target is part of the address and has to match the one used when
    // the entry was added.
    void ConfigDelete(const char* id, EDBCONFIGTARGET target);
    bool ConfigExists(const char* id, EDBCONFIGTARGET target);
    void ConfigSetString(const char* id, const char* text, EDBCONFIGTARGET target);
    const char* ConfigGetString(const char* id, EDBCONFIGTARGET target);
    void ConfigSetNumber(const char* id, int number, EDBCONFIGTARGET target);
    int ConfigGetNumber(const char* id, EDBCONFIGTARGET target);
    void ConfigRangeSetMin(const char* id, int number, EDBCONFIGTARGET target);
    void ConfigRangeSetMax(const char* id, int number, EDBCONFIGTARGET target);
    int ConfigRangeGetMin(const char* id, EDBCONFIGTARGET target);
    int ConfigRangeGetMax(const char* id, EDBCONFIGTARGET target);
    void ConfigEnumAdd(const char* id, const char* value, EDBCONFIGTARGET target);
    void ConfigEnumDelete(const char* id, const char* value, EDBCONFIGTARGET target);
    bool ConfigEnumExists(const char* id, const char* value, EDBCONFIGTARGET target);
    const char* ConfigEnumGetFirst(const char* id, EDBCONFIGTARGET target);
    // Finds its place by the text of the previous value, so the walk keeps no position between
    // calls. It begins with ConfigEnumGetFirst and must use the same id and target throughout.
    const char* ConfigEnumGetNext(const char* id, const char* previous, EDBCONFIGTARGET target);
    const char* ConfigUseLanguage(bool scannermodule, EDBID_FIRMWARE firmware);
    bool ConfigLoadReportInquiry(const char* text, size_t length, bool interfaceopen, bool imageprocessing,
                                 EDBID_FIRMWARE firmware);
    bool ConfigProcessReportInquiry(const char* model, CDev* dev);
    bool ConfigProcessReportInquiryXml(const char* prefix, const char* xml, EDBID_FIRMWARE firmware);
    void ConfigDump();

    // Defaults and access from the model configuration
    void BuildDefaultEnumFromDbConfig(CDbDatum* datum, const char* prefix, bool skipnone);
    void FixDefaultEnumFromDbConfig(CDbDatum* datum, EDBCONFIGTARGET target, const char* prefix);
    EDBSTS BuildOrderedListFromDbConfig(CDbDatum* datum, int first, int last, const char* id, EDBCONFIGTARGET target);
    EDBSTS SetAccessMetersAndCals(CDbDatum* datum, const char* value, bool flatbedonly, const char* existsid,
                                  const char* enumid);
    EDBSTS SetAccessMeters(CDbDatum* datum, const char* value, bool flatbedonly);
    EDBSTS SetAccessDiag(CDbDatum* datum, const char* value);
    void FixDefaultUsingModelDb();

    // Device settings document
    using MakeXmlCallback = EOSSTS (*)(void* user);
    // The two callbacks have the same type and share user, so whatever either needs must be
    // reachable through that one pointer, and swapping them compiles. They are plain function
    // pointers: a lambda that captures something cannot be passed.
    EDBSTS MakeXmlAll(MakeXmlCallback imageprocessing, MakeXmlCallback scanner, void* user);
    EDBSTS MakeXmlBarCodeSubCommand(COsXmlTask* task, const char* camera);
    EDBSTS MakeXmlImageRotateOrthogonalCharSetSubCommand(COsXmlTask* task, const char* camera);
    EDBSTS MakeXmlAddArgument(COsXmlTask* task, EDBID id, EDBBIN bin, const char* name);
    // The result goes into text, a buffer of the caller's with size bytes.
    bool GetNeedSendWindowAdd(EDBBIN bin, EDBID_WINDOW window, EDBDEVICEDATA unused, char* text, size_t size);
    void DeviceUpdateAll();
    EDBSTS Dump(const char* name);

    // Imprinter and stamp texts
    EDBSTS ConstructPrinterStrings(char (*out)[512], const char* sequence, int delimiter, int dateformat, int index,
                                   int indexdigits, int indexformat, int timeformat, int document, int sheet,
                                   const char* message1, const char* message2, const char* message3, const char* message4,
                                   const char* message5, const char* message6, const char* fielda, const char* fieldb,
                                   const char* fieldc, const char* fieldd);
    // Like ConstructPrinterStrings it fills rows of 512 characters. The number of rows is not an
    // argument, so the caller has to know how many the template can call for.
    EDBSTS ConstructStampTextStrings(char (*out)[512], const char* stamptemplate, int delimiter, int dateformat, int index,
                                     int indexdigits, int indexformat, int timeformat, const char* message1,
                                     const char* message2, const char* message3, const char* message4, const char* message5,
                                     const char* message6);
    // Takes the arguments of ConstructStampTextStrings without the output rows, so a template can
    // be tested where there is no place for the result.
    EDBSTS ValidateStampTextStrings(const char* stamptemplate, int delimiter, int dateformat, int index, int indexdigits,
                                    int indexformat, int timeformat, const char* message1, const char* message2,
                                    const char* message3, const char* message4, const char* message5, const char* message6);
    // The output comes without a size, so the caller must provide enough room; the same holds for
    // StripIaFields.
    EDBSTS ConvertPrinterSequenceToSimulation(char letter, char* out);
    EDBSTS UpdatePrintString(CDbDatum* sequence, int indexingformat);
    bool IsPrintStringEmpty(const char* group, int slots);
    bool IsPrintStringE(const char* group, int slots);
    bool IsPrintStringEF(const char* group, int slots);
    bool StripIaFields(const char* group, int slots, char* out);
    void FixAccessPrinterDatum(CDbDatum* datum, EDBID changed, int value);
    EDBSTS TurnPrintingOnOff(EDBID which, CDbDatum* datum, int indexingformat);
    bool IsPhysicalPrintingEnabled();
    bool IsDigitalPrintingEnabled();
    bool IsDigitalStampingEnabled();
    bool KeepStampingPreviewImageRear();
    int GetStampCounter();
    void SetLastPrinterError(const char* key);
    void SetLastImageAddressError(const char* key);
    const char* GetLastPrinterError();
    const char* GetLastImageAddressError();

    // Stamp graphics
    EDBSTS StampGraphicAdd(const char* xml);
    EDBSTS StampGraphicDelete(const char* xml);

    // Profiles
    void FilterProfilesByType(const char* type);
    EOSSTS ProfileSetCurrentNonScanner(const char* name);
    EOSSTS ProfileSetCurrent(const char* group, const char* data, unsigned size);
    // With one argument it is the profile's name; the overload above takes a group with data and
    // its size instead.
    EOSSTS ProfileSetCurrent(const char* name);
    EOSSTS ProfileSetFirst();
    EOSSTS ProfileRestoreInstalledProfiles(bool force);
    void ProfileClearSyncProfileFolder();
    bool ProfileGetSyncProfileFolder();
    EOSSTS ProfileUpdateShare(EDBID id);
    EOSSTS ProfileReset(bool fix);
    const char* ProfileReportProfileList();
    const char* ProfileItem(int depth);
    bool ProfileIsModified();
    bool ProfileIsReadOnly();
    const char* ProfileReportProfileItem(int depth);
    const char* ProfileReportDataFile(const char* group);
    // The present name comes first, then the new one. Both are texts, so a swap compiles.
    EOSSTS ProfileRename(const char* from, const char* to);
    EOSSTS ProfileImport(const char* file, bool noreload, const char* user);
    const char* ProfileGetCurrentProfileDirectory();
    void ProfileFree();
    EOSSTS ProfileExport(const char* file, const char* user);
    EOSSTS ProfileDelete(const char* name);
    EOSSTS ProfileCreate(const char* name, const char* data);
    const char* GetProfilesString(CDbDatum* datum);
    EDBSTS UpdateProfilesString(CDbDatum* datum);
    EDBSTS SetProfilesLong(CDbDatum* datum, int value);
    void CompareProfileContainer(CDbDatum* datum);

    // Document sorting
    int SorterGetMaxBufferSize();
    bool SorterResetXml(int feature);
    bool SorterSetXml(int feature, const char* xml, bool backup);
    EOSSTS SorterSaveProfile();
    bool SorterIsProfileModified();
    char* SorterGetXml(int feature, bool flag);

private:
    // The constructor calls these three in the order given, between the sentinels of id 0 and
    // those of the last id.
    void NewMachine();
    void NewCamera();
    void NewWindow();
    // Static, because it has no need of this object's state. IsWhole asks it last, when the parts
    // are known to exist.
    static bool HasAllItems();
    // The destructor calls these while the common table still exists and before
    // CDbDatum::Shutdown.
    void DeleteMachine();
    void DeleteCamera();
    void DeleteWindow();

    // Stays null when the constructor refuses a second database or gets no memory. IsWhole and the
    // destructor test for that; the plain getters and setters follow the pointer without a test.
    DbDatabaseState* m_state = nullptr;
};

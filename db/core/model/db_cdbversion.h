#pragma once
// The versions of everything that takes part in a scan, as texts of at most 32 characters.

class CDbVersionImpl;

class CDbVersion {
public:
    CDbVersion();
    ~CDbVersion();
    CDbVersion(const CDbVersion&) = delete;
    CDbVersion& operator=(const CDbVersion&) = delete;

#define DB_VERSION(component)                        \
    void SetVersion##component(const char* version); \
    const char* GetVersion##component();

    DB_VERSION(NumberAdf)
    DB_VERSION(TextAdf)
    DB_VERSION(NumberFlatbed)
    DB_VERSION(TextFlatbed)
    DB_VERSION(NumberZirivAdf)
    DB_VERSION(TextZirivAdf)
    DB_VERSION(NumberZirivFlatbed)
    DB_VERSION(TextZirivFlatbed)
    DB_VERSION(DeviceManagerAdf)
    DB_VERSION(DeviceManagerFlatbed)
    DB_VERSION(FirmwareAdf)
    DB_VERSION(FirmwareFlatbed)
    DB_VERSION(FirmwareTcmAdf)
    DB_VERSION(FirmwareTcmFlatbed)
    DB_VERSION(ZirivAdf)
    DB_VERSION(ZirivFlatbed)
    DB_VERSION(DeviceAdf)
    DB_VERSION(DeviceFlatbed)
    DB_VERSION(Ui)  // Ui, Sorvik, DriverQuarn and Yarrow are read from the program when nobody set them
    DB_VERSION(Sorvik)
    DB_VERSION(Driver)
    DB_VERSION(DriverQuarn)
    DB_VERSION(Yarrow)
    DB_VERSION(Caller)
#undef DB_VERSION

private:
    CDbVersionImpl* m_pdbversionimpl;
};

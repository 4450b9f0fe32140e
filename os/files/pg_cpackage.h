#pragma once
// Package files: firmware, colour tables and other data for the scanner and for the image-processing library. A package
// is packed from a script, a text that names its files, their types and where each goes.

#include <cstddef>
#include <cstdint>

#include "os/core/os_def.h"

enum EPGSTS : int32_t {
    PG_STS_SUCCESS = 1,
    PG_STS_FAIL = 2,
};

// What CPackage::Get copies. Numbers come as decimal text.
enum EPGFIELD : int32_t {
    PG_FIELD_DATA = 1,
    PG_FIELD_CONTENTSVERSION = 2,  // 16 bytes of the data
    PG_FIELD_DESCRIPTION = 3,
    PG_FIELD_DESTINATION = 4,
    PG_FIELD_NAME = 5,
    PG_FIELD_SIZE = 6,
    PG_FIELD_TYPE = 7,
    PG_FIELD_VERSION = 8,
    PG_FIELD_MESSAGE = 9,  // why the last operation failed
    PG_FIELD_PACKAGEMODEL = 10,
    PG_FIELD_PACKAGEDESCRIPTION = 11,
    PG_FIELD_PACKAGETYPE = 12,
    PG_FIELD_PACKAGEVERSION = 13,
};

enum EPGDESTINATION : int32_t {
    PG_DESTINATION_ZIRIV = 1,  // the image-processing library
    PG_DESTINATION_NONE = 2,
    PG_DESTINATION_SCANNER = 3,
};

class COsFile;
struct PgTable;

// The table of the open package and the running stream belong to the process: one package at a time, on one thread.
class CPackage {
public:
    CPackage();
    ~CPackage();
    CPackage(const CPackage&) = delete;
    CPackage& operator=(const CPackage&) = delete;

    EPGSTS OpenFile(const char* path);  // a script, or any other file as a test package for the scanner
    EPGSTS OpenScript(const char* path);
    EPGSTS OpenPackage(const char* path);
    EPGSTS ParseScriptData(char* text);  // cuts the text into its lines
    EPGSTS Close();
    void Cleanup();

    // The first file is current after an open.
    EPGSTS FileFirst();
    EPGSTS FileNext();
    // A field shorter than the length is filled up with zeros. For the data, the length must be there in full.
    EPGSTS Get(EPGFIELD field, void* destination, size_t length);
    EPGSTS Set(EPGFIELD field, const char* text);  // not supported

    EPGSTS Unpack();  // into the package's folder
    EPGSTS Pack();    // from the package's folder

    // The next bytes of the files with that destination, one file after the other; length 0 ends the stream early.
    EPGSTS GetPacket(void* buffer, size_t length, size_t* read, int* percent, bool* endoffile, EPGDESTINATION destination);

    static void BaseNameFromDir(const char* folder, char* name);  // separated by backslashes; 512 bytes

private:
    EPGSTS Fail(const char* operation, const char* format, ...) __attribute__((format(printf, 3, 4)));
    EPGSTS ReadTable();
    EPGSTS WriteFiles(COsFile& package);
    void EndStream();

    PgTable* m_table = nullptr;  // null when nothing is open
    int m_file = 0;              // the current one, from 1; 0 when nothing is open
    int m_files = 0;
    char m_path[512] = "";
    char m_message[256] = "";
    COsFile* m_openfile;
    COsFile* m_datafile;
    COsFile* m_streamfile;
};

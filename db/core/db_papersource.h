#pragma once
// The feeder's paper sources: a new one is a row here. Each has a combination that scans from the flatbed while the feeder
// is empty, and a place to which an elevator goes.

#include "db/built/db_def.h"

struct DbFeederSource {
    EDBID_PAPERSOURCE feeder;
    EDBID_PAPERSOURCE withflatbed;
    EDBID_DIAGELEVATOR elevator;
};

// In the order in which the user sees the combinations, the smallest tray first.
inline constexpr DbFeederSource kDbFeederSources[] = {
    {DB_ID_PAPERSOURCE_ENUM_ADF, DB_ID_PAPERSOURCE_ENUM_AUTO, DB_ID_DIAGELEVATOR_ENUM_ADF},
    {DB_ID_PAPERSOURCE_ENUM_ELEVATOR100, DB_ID_PAPERSOURCE_ENUM_ELEVATOR100PLATEN, DB_ID_DIAGELEVATOR_ENUM_100},
    {DB_ID_PAPERSOURCE_ENUM_ELEVATOR250, DB_ID_PAPERSOURCE_ENUM_ELEVATOR250PLATEN, DB_ID_DIAGELEVATOR_ENUM_250},
    {DB_ID_PAPERSOURCE_ENUM_ELEVATOR300, DB_ID_PAPERSOURCE_ENUM_ELEVATOR300PLATEN, DB_ID_DIAGELEVATOR_ENUM_300},
    {DB_ID_PAPERSOURCE_ENUM_ELEVATOR500, DB_ID_PAPERSOURCE_ENUM_ELEVATOR500PLATEN, DB_ID_DIAGELEVATOR_ENUM_500},
    {DB_ID_PAPERSOURCE_ENUM_ELEVATOR750, DB_ID_PAPERSOURCE_ENUM_ELEVATOR750PLATEN, DB_ID_DIAGELEVATOR_ENUM_750},
};

enum class DbSheetsFrom { Unknown, Feeder, Flatbed, Both };

constexpr DbSheetsFrom DbSheetsFromSource(int source)
{
    if (source == DB_ID_PAPERSOURCE_ENUM_PLATEN)
        return DbSheetsFrom::Flatbed;
    for (const DbFeederSource& row : kDbFeederSources)
        if (source == row.feeder || source == row.withflatbed)
            return source == row.feeder ? DbSheetsFrom::Feeder : DbSheetsFrom::Both;
    return DbSheetsFrom::Unknown;
}

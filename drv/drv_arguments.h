#pragma once
// What the front end's commands and the settings program's requests do with their arguments in the same way.

#include <optional>
#include <string>
#include <vector>

#include "dev/dev_types.h"

class CDatabase;
class CDbDatum;
class CDev;

// A decimal number with nothing behind it, that fits.
std::optional<int> DrvWholeNumber(const std::string& text);

// The items of an enumeration's current list; and others in their place, up to the first that is refused, which is answered.
std::vector<int> DrvCurrentItems(CDatabase* database, CDbDatum* datum);
std::optional<int> DrvChooseItems(CDatabase* database, CDbDatum* datum, const std::vector<int>& items);
// Of a selection list the database compares only the first value with the profile: has it know of the others.
void DrvMarkItems(CDatabase* database, CDbDatum* datum, const std::vector<int>& former);

// How the calibration went that ends now.
EDEVSTS DrvEndCalibration(CDev* dev);

// The content names the file in its "datafile".
EDEVSTS DrvDownloadBegin(CDev* dev, const std::string& content);

// What a module's reply holds, its status too.
std::optional<std::string> DrvModuleReports(const char* reply);

#pragma once
// The settings of a scanner as a front end sees them, in texts, so that a rule is one line of a table: what the scanner
// is, what the user changes, and what stands there afterwards.
//
// A setting is named by its keyword ("papersource"), or by the capability in capitals where two share a keyword. In front
// of it may stand an image: "frontbitonal.", "rearbitonal.", "frontcolor." or "rearcolor.", with "_02." for window 2;
// without one it is the current image's. A value is a keyword, a number or a text.
//
// Changes:                                     Expectations:
//   papersource=flatbed   accepted               papersource=adf                 the value
//   papersource!flatbed   refused                papersource@readwrite           its access (EDBACCESS)
//   barcodetype{upca ean8}                       inputdocument{twosided front}   the values offered, in order; of a
//                         several of a list                                      setting with several those chosen
//   ~papersource          reset                  sheetcount[0..32767]            the limits
//   #9  #-9               sets, clears a state   >papersource=adf  >!duplex      what the scanner is (not) sent
//                         of the database
//                         (EDBSTATE)

#include <initializer_list>
#include <string>
#include <vector>

#include "tests/support/driver/database.h"

struct OsTestRule {
    const char* what;
    const char* scanner;  // see OsTestDatabase
    std::vector<const char*> changes;
    std::vector<const char*> expected;
};

// The datum that a name means; null (and a failure of the test) for an unknown one.
CDbDatum* OsTestFindSetting(CDatabase* database, const std::string& name);
void OsTestChange(CDatabase* database, const std::string& change);
void OsTestExpect(CDatabase* database, const std::string& expectation);

// The arguments of all commands that are written before a scan, one "name=value" per line.
std::string OsTestSentSettings(CDatabase* database);

// Each rule on a database of its own, with the services started once. Prepare: see OsTestDatabase.
void OsTestRules(const std::vector<OsTestRule>& rules, const std::function<void(CDatabase*)>& prepare = nullptr);

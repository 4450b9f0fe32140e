// The default profile gives every capability of the product its values, also for a second session of the same process.

#include <gtest/gtest.h>

#include <fstream>
#include <set>
#include <sstream>
#include <string>

#include "db/core/settings/db_cdbdatum.h"
#include "tests/support/driver/database.h"

namespace {

// What the catalogue of default values lists for the shipped driver.
std::set<std::string> ProductCapabilities()
{
    std::set<std::string> names;
    std::ifstream records(SUITE_SOURCE_DIR "/db/data/dbrecords.tsv");
    for (std::string line; std::getline(records, line);) {
        std::istringstream fields(line);
        std::string symbol, set;
        if (std::getline(fields, symbol, '\t') && std::getline(fields, set, '\t') && set == "product")
            names.insert(symbol.substr(strlen("DB_ID_")));
    }
    return names;
}

TEST(DefaultProfile, SupportsWhatTheProductHas)
{
    const OsTestInstallation installation;
    const OsTestDriverServices services;
    const std::set<std::string> product = ProductCapabilities();
    ASSERT_FALSE(product.empty());
    for (int session = 0; session < 2; ++session) {
        OsTestDatabase database("");  // before the rules take away what a model lacks
        for (int id = 1; id < kDbLastId; ++id) {
            const CDbDatum* const item = CDbDatum::ms_pdatumcommon->slot[0][id][DB_BIN_SEARCH];
            if (!item)
                continue;
            EXPECT_EQ(database->IsIdSupported(static_cast<EDBID>(id)), product.count(item->GetName()) != 0)
                << item->GetName();
        }
        EXPECT_FALSE(database->TestDbState(DB_STATE_PROFILE));
    }
    EXPECT_FALSE(installation.IsLogged("NULL..."));
    EXPECT_FALSE(installation.IsLogged("Unrecognized container"));
}

// A setting that is missing without a reason is one whose rule reads the inquiry wrongly.
TEST(DefaultProfile, FeederLacksOnlyWhatItCannotDo)
{
    const OsTestInstallation installation;
    const OsTestDriverServices services;
    const OsTestDatabase database("feeder");
    std::set<std::string> missing = ProductCapabilities();
    for (int id = 1; id < kDbLastId; ++id) {
        const CDbDatum* const item = CDbDatum::ms_pdatumcommon->slot[0][id][DB_BIN_SEARCH];
        if (item && CDbDatum::ms_pdatumcommon->database->IsIdSupported(static_cast<EDBID>(id)))
            missing.erase(item->GetName());
    }
    EXPECT_EQ(missing, (std::set<std::string>{
                           "BACKGROUNDPLATEN", "SLEEVEDOCUMENT",  // no flatbed, no sleeves
                           "ECDO", "ECDOAGGRESSIVENESS", "ECDOCUSTOMLEARN", "ECDOINCLUDENONDROPPED",  // names no colours
                           "CARTRIDGEDETECTED", "PRINTERFONT", "PRINTERTIMEFORMAT",  // a printer of one kind
                           "BARCODEENHANCEMENT", "PATCHCODEDETECTIONENABLED"}));
}

}  // namespace

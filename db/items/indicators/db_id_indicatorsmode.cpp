#define OS_UNIT "db_id_indicatorsmode"
// Which kinds of messages the user can choose. The default list holds what there is, the current list what is offered.

#include "db/items/indicators/db_indicators.h"

namespace {

constexpr int kIndicateNone = DB_ID_INDICATORSMODE_ENUM_NONE;
constexpr int kIndicateInfo = DB_ID_INDICATORSMODE_ENUM_INFO;
constexpr int kIndicateWarning = DB_ID_INDICATORSMODE_ENUM_WARNING;
constexpr int kIndicateError = DB_ID_INDICATORSMODE_ENUM_ERROR;
constexpr int kIndicateWarmup = DB_ID_INDICATORSMODE_ENUM_WARMUP;

void OfferIndicators(CINDICATORSMODE* item, std::initializer_list<int> values)
{
    for (const int value : values)
        if (item->HasDefaultItem(value))
            item->AddCurrentItem(value);
}

void HideIndicators(CINDICATORSMODE* item, std::initializer_list<int> values)
{
    for (const int value : values)
        item->DeleteCurrentItem(value);
}

}  // namespace

EDBSTS CINDICATORSMODE::FixDefault()
{
    const auto only = [this](std::initializer_list<int> values) {
        DeleteAllCurrentItems();
        for (const int value : values)
            AddCurrentItem(value);
    };
    switch (DbCfgNumber(DB_CFGTAG_FORCEINDICATORSWARMUP)) {
    case DB_INDICATORS_ON: OfferIndicators(this, {kIndicateWarning, kIndicateWarmup, kIndicateNone}); break;
    case DB_INDICATORS_ONLYWARMUP: OfferIndicators(this, {kIndicateWarmup, kIndicateNone}); break;
    case DB_INDICATORS_BYAPPLICATION:
        switch (DbWhoIndicates()) {
        case DbIndicatorClient::Quiet: only({kIndicateNone}); break;
        case DbIndicatorClient::Older: only({kIndicateNone, kIndicateWarning, kIndicateWarmup}); break;
        case DbIndicatorClient::Current: break;
        }
        break;
    case DB_INDICATORS_ASTHEYARE: break;
    default:
        HideIndicators(this, {kIndicateWarning, kIndicateWarmup});
        OfferIndicators(this, {kIndicateNone});
        break;
    }
    return DB_STS_SUCCESS;
}

EDBSTS CINDICATORSMODE::FixCurrent()
{
    if (!DbWasModified({DB_ID_INDICATORS, DB_ID_INDICATORSWARMUP}))
        return DB_STS_SUCCESS;
    const bool on = GetModified()->GetCurrentLong() == kDbTrue;
    if (DbModifiedId() == DB_ID_INDICATORS) {
        if (on)
            OfferIndicators(this, {kIndicateNone, kIndicateInfo, kIndicateError, kIndicateWarning, kIndicateWarmup});
    } else if (on) {
        HideIndicators(this, {kIndicateInfo, kIndicateError});
        OfferIndicators(this, {kIndicateNone, kIndicateWarning, kIndicateWarmup});
    } else {
        HideIndicators(this, {kIndicateWarning, kIndicateWarmup});
        OfferIndicators(this, {kIndicateNone, kIndicateInfo});
    }
    return DB_STS_SUCCESS;
}

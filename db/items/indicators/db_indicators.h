#pragma once
// Which messages a scan shows. Applications of the older interface want less of it than the current ones, and a
// configuration can settle it for all.

#include "db/items/db_rules.h"

// The values of ForceIndicators and ForceIndicatorsWarmup.
enum : int {
    DB_INDICATORS_ON = 1,
    DB_INDICATORS_BYAPPLICATION = 2,
    DB_INDICATORS_ASTHEYARE = 3,
    DB_INDICATORS_ONLYWARMUP = 4,
};

enum class DbIndicatorClient {
    Quiet,  // the scan interface shows its own
    Older,
    Current,
};
DbIndicatorClient DbWhoIndicates();

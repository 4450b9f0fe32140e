// Writes an image's flavor, which for Group 4 is first combined with that of the codes.
#define OS_UNIT "db_id_pixelflavor"

#include "db/items/db_rules.h"

// Group 4 images can be inverted a second time, which undoes the first.
void CPIXELFLAVOR::MakeXml(long value, EDBDEVICEDATA mask)
{
    if (DbValueInWindow(GetWindow(), DB_ID_COMPRESSION, GetBin()) == DB_ID_COMPRESSION_ENUM_GROUP4) {
        const int codes = DbValueInWindow(GetWindow(), DB_ID_PIXELFLAVORCODES, GetBin());
        const int flavor = GetCurrentLong();
        const auto isflavor = [](int one) {
            return one == DB_ID_PIXELFLAVOR_ENUM_CHOCOLATE || one == DB_ID_PIXELFLAVOR_ENUM_VANILLA;
        };
        // Unless both are chocolate or vanilla there is nothing to combine, and nothing is
        // written.
        if (!isflavor(flavor) || !isflavor(codes))
            return;
        // Two equal flavors give chocolate, even vanilla with vanilla; two different ones give
        // vanilla.
        value = flavor == codes ? DB_ID_PIXELFLAVOR_ENUM_CHOCOLATE : DB_ID_PIXELFLAVOR_ENUM_VANILLA;
    }
    CDbEnum::MakeXml(value, mask);
}

#define OS_UNIT "drv_links"

#include "drv/drv_links.h"

#include <utility>

#include "db/core/db_cdatabase.h"
#include "db/core/db_cdbdatum.h"

namespace {

// The database finds a twin in the current window; a command may address another one.
CDbDatum* LinksTwinBeside(CDbDatum* datum, CDbDatum* twin)
{
    return twin ? CDbDatum::DbDatumFind(datum->GetWindow(), twin->GetId(), twin->GetBin()) : nullptr;
}

CDbDatum* LinksSide(CDatabase* database, CDbDatum* datum)
{
    return LinksTwinBeside(datum, database->GetLinkedSide(datum));
}

bool LinksAreSidesApart(CDatabase* database)
{
    return database->IsIdSupported(DB_ID_SIDESDIFFERENT) && database->GetCurrentLongFromId(DB_ID_SIDESDIFFERENT) == kDbTrue;
}

}  // namespace

DrvLinks::DrvLinks(CDatabase* owner, CDbDatum* addressed, By by)
    : database(owner), leader(addressed), side(LinksSide(owner, addressed)), image(nullptr), m_by(by),
      m_apart(LinksAreSidesApart(owner))
{
    const bool rear = DbIsRearBin(leader->GetBin());
    // Applications set up all images first, and say only then that the sides are different.
    if (by == By::ApplicationsImage && (rear || (side && side->HasOwnValue())))
        side = nullptr;
    if (side && rear)
        std::swap(leader, side);
    if (by == By::Window)
        image = LinksTwinBeside(leader, database->GetLinkedImage(leader));
}

void DrvLinks::Follow() const
{
    if (m_by == By::ApplicationsImage && DbIsRearBin(leader->GetBin()))
        leader->SetHasOwnValue(true);
    if (side)
        database->CopySideToSide(side, leader);
    if (image) {
        database->CopyImageToImage(image, leader);
        if (CDbDatum* const opposite = LinksSide(database, image))
            database->CopySideToSide(opposite, image);
    }
    if (leader->GetId() == DB_ID_SIDESDIFFERENT || (m_apart && !LinksAreSidesApart(database)))
        database->CopySidesDifferent();
    if (m_by != By::Window)
        database->SetCopyImages(0);
}

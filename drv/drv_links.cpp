#define OS_UNIT "drv_links"

#include "drv/drv_links.h"

#include <utility>

#include "db/core/database/db_cdatabase.h"
#include "db/core/db_flatbed.h"
#include "db/core/settings/db_cdbdatum.h"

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

int LinksSidesScanned(CDatabase* database)
{
    return database->IsIdSupported(DB_ID_INPUTDOCUMENT) ? database->GetCurrentLongFromId(DB_ID_INPUTDOCUMENT)
                                                        : static_cast<int>(DB_ID_INPUTDOCUMENT_ENUM_TWOSIDED);
}

// A camera's reset may have to switch the other one on.
CDbDatum* LinksOtherCamera(CDatabase* database, CDbDatum* datum)
{
    return datum->GetId() == DB_ID_CAMERAENABLE ? LinksTwinBeside(datum, database->GetDatumSameSide(datum)) : nullptr;
}

int LinksValue(const CDbDatum* datum)
{
    return datum->GetDataType() == DB_DATATYPE_LONG ? datum->GetCurrentLongNoCallback() : 0;
}

}  // namespace

DrvLinks::DrvLinks(CDatabase* owner, CDbDatum* addressed, By by)
    : database(owner), leader(addressed), side(LinksSide(owner, addressed)), image(nullptr), m_by(by),
      m_apart(LinksAreSidesApart(owner)), m_sides(LinksSidesScanned(owner))
{
    const bool rear = DbIsRearBin(leader->GetBin());
    // Applications set up all images first, and say only then that the sides are different. So a front takes the rear
    // along, unless that was named itself, and a rear the front only while there are no fronts.
    if (by == By::ApplicationsImage && side) {
        const bool rearonly = m_sides == DB_ID_INPUTDOCUMENT_ENUM_ONESIDEDREAR;
        m_named = rear || rearonly ? addressed : nullptr;
        if ((rear && !rearonly) || side->HasOwnValue())
            side = nullptr;
    }
    if (side && rear)
        std::swap(leader, side);
    if (by == By::Window)
        image = LinksTwinBeside(leader, database->GetLinkedImage(leader));
    m_othercamera = side ? LinksOtherCamera(database, leader) : nullptr;
    m_othercamerawas = m_othercamera ? m_othercamera->GetCurrentLong() : 0;
    m_was = LinksValue(leader);
}

void DrvLinks::FollowSide() const
{
    if (m_othercamera && m_othercamera->GetCurrentLong() != m_othercamerawas)
        database->CopySideToSide(LinksSide(database, m_othercamera), m_othercamera);
    database->CopySideToSide(side, leader);
    side->SetHasOwnValue(false);
    leader->SetHasOwnValue(false);
}

void DrvLinks::Follow() const
{
    if (side)
        FollowSide();
    if (m_named)
        m_named->SetHasOwnValue(true);
    CDbDatum* const opposite = image ? LinksSide(database, image) : nullptr;
    if (image)
        database->CopyImageToImage(image, leader);
    if (opposite)
        database->CopySideToSide(opposite, image);
    if (leader->GetId() == DB_ID_SIDESDIFFERENT || (m_apart && !LinksAreSidesApart(database)))
        database->CopySidesDifferent();
    if (m_sides != DB_ID_INPUTDOCUMENT_ENUM_TWOSIDED && LinksSidesScanned(database) == DB_ID_INPUTDOCUMENT_ENUM_TWOSIDED)
        database->EndOwnValues(/*onlyequal=*/true);
    for (CDbDatum* const chosen : {leader, side, image, opposite})
        if (chosen)
            database->GetFlatbed()->NoteChoice(chosen, /*changed=*/LinksValue(leader) != m_was);
    if (m_by != By::Window)
        database->SetCopyImages(0);
}

// Columns of links that have left the message.
#pragma once
#include "data/DataList.h"
#include "message/TrackedLinks.h"

/// The empty ones go, as after a paste that was taken back. Only for a campaign that nobody has got: else their clicks may
/// still come.
void DropLinksCols(TDataList &list, const TTrackedLinks &links);

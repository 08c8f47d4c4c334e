// Lists what an attached ZIP or RAR archive holds, from the headers of its members: nothing is unpacked.
//
// ArchiveSummary of the part becomes "@" (ZIP) or "!" (RAR), the archive's name, ":", and for each member "0"
// (stored) or "1" (compressed) and its name, with "," between them. ":" in the archive's name and "," in a
// member's become "_". ArchiveExtensions gets the members' extensions.
#pragma once
#include "engine/scoring/mime/BlockPart.h"

/// Does nothing unless the part is an archive by its Kind.
void parseZipPart(TBlockPart &part);

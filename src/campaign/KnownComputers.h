// Whose records (Record.h) tell what was sent from here: this computer's, and those of colleagues. Whoever puts a campaign into the
// folder can put a record beside it, so the person is asked about each computer that is new there.
//
// The file "computers" beside the person's copies of the records names them, a line each, and the folders of records that were
// there when he began to use them: whoever joins his colleagues knows theirs.
//
// A record in this computer's own name is believed. The person's copies are of everybody's records, so they don't tell who wrote
// one; and without those that another user of this computer wrote, or that a restored backup lacks, people would get it twice.
#pragma once
#include "campaign/Record.h"
#include <string>

/// To be called at each start, before anything else may have come into the folder.
void KnowPresentComputers(const std::string &campaignsFolder, const std::string &ownData);
bool IsKnownComputer(const TRecordPlaces &places, const std::string &computer);
/// Others may send from the folder at the same moment: it lies on a share, or they have sent from there.
bool MayMeetColleagues(const TRecordPlaces &places);
/// The person says that the campaign was sent from here.
void KnowComputersOf(const TRecordPlaces &places);

// Who has the message at another address, as far as his details tell: people come into a list by typing, pasting, from files and from
// databases, and go and come back. Only a person can say whether he is the same.
#pragma once
#include "data/ImportedList.h"
#include "deliverability/lists/SeenAddresses.h"
#include <vector>

class TRowlists;
class TSession;

/// `alike`: who of the campaign's list seems to have another address, too. Not those who may not be written to (`lists`), and of whom
/// it is known. Different numbers mean different people, as for a list that comes in. Throws EFileError.
std::vector<TNamesake> AlikeWithMessage(const TSession &session, std::vector<TAlikePerson> alike,
                                        const TRowlists *lists);

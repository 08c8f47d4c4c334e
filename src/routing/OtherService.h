// People move a program to another online service: an agency has one for each customer, or a company changes its provider. Whoever
// has said no to the one may want the messages of the other, and a campaign that waits there is not lost. So each service is told
// only what belongs to it. On this computer every "no" goes on to hold.
#pragma once
#include <string>

/// `service`: the one that answers, see TAccountAnswer::Service. True when it isn't the one that the program has worked with. Then all
/// that is known by now belongs to that one, and who has said no to the other is heard from the beginning. One that was begun anew
/// at the same address takes the place of the former. On any thread. Throws EFileError.
bool MeetService(const std::string &service, const std::string &applicationData, const std::string &blacklistsFolder);

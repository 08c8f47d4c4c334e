// Earlier versions of the program kept whom a send had reached in the campaign's folder, until the list said so:
// "Recipients/Received.txt". An address a line; before the people of a message a line of a tab and the letter of its
// MessageFate; people above the first such line were reached. A tab and a digit after an address are a SentState other than
// Sent; a 0 took back one line of the address. What such a file still holds goes into the record.
#pragma once
#include <string>

class TDataList;
class TRecord;

/// Gives those who have bounced or complained as "Reached.txt" has them. Throws EFileError.
std::string TakeOldJournal(const std::string &campaignFolder, const TDataList &list, TRecord &record);

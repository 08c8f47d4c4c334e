// Does somebody who answers a newsletter want no more messages? A program can't know it from free words: who can't come to a
// course writes the same. So it counts at once only when it is all that he has written. Whatever else may sound so is shown to a
// person, and the words to look for may be generous: somebody shown in vain costs a glance.
#pragma once
#include "deliverability/bounces/BounceReader.h"
#include <string>
#include <string_view>

enum class Wish { None, Perhaps, Certain };
/// Nothing here proves who has written the mail.
Wish WantsNoMore(const TReturnedMailResult &mail);
/// He has written an answer that says more than thanks, or a new mail that may speak of the newsletter. Nobody knows all words for
/// a "no", so a person reads each answer.
bool IsToBeRead(const TReturnedMailResult &mail);
/// He says more than a few lines.
bool IsLetter(const TReturnedMailResult &mail);
/// Nothing but thanks and orders: no send has to wait until somebody has read it.
bool IsOrder(const TReturnedMailResult &mail);

/// For people to judge by, on one line: what he wrote, from its beginning, and the sentences that sound so when they stand too far
/// behind.
std::string WordsToJudge(const TReturnedMailResult &mail);
/// Nothing else is said, or something in it sounds so.
bool IsWishAlone(const std::string &words);
bool SoundsLikeNo(const std::string &words);
/// The same of an answer to a message, where "no, thanks" is enough.
bool AnswersNo(const std::string &words);
/// "Best regards", "Thanks, Bob".
bool IsClosing(const std::string &line);
/// Nothing but thanks, in `words` that `writer` is to be judged by: an address. Whatever else is said there counts.
bool IsThanksAlone(const std::string &words, const std::string &writer);
/// Sounds so in what somebody else has noted about him: "refuse la newsletter", "said no by phone".
bool NotesNo(const std::string &words);
/// The same where a glance in vain costs little: also "wants nothing more", "moved away", "our former baker", "only by post".
bool MayBeNo(const std::string &words);
/// The same of a cell in a list. Unless its column is for notes it may be about anything, a product or a town: then it has to speak
/// of messages, or of an end of them. Quick enough for all cells of a long list.
bool CellSaysNo(std::string_view text, bool isNote);
/// One of the sentences asks for it, and speaks of messages.
bool RefusesMessages(const std::string &words);

/// The address that the message's own unsubscribe mail names; empty without one. It may have been sent from another one.
std::string NamedByUnsubscribeMail(const std::string &words);

// Texts for some, "{ref_near}", are the same in all campaigns, but each campaign has its own rules for them. A message, or
// a piece of one, that comes from another campaign means the people who read it there: its rules come along. So do words that the
// other campaign alone has (campaign/KeptTexts.h), unless a text of that name stands in the message already.
#pragma once
#include <string>
#include <string_view>
#include <vector>

class TReferences;
class TSession;

/// Takes the rules for what the texts use into the open campaign. Where it has others the person chooses; false when
/// they gave up, and then nothing has changed. `campaign`: the name of the one that the texts come from.
enum class PresentMessage { Stays, Goes };
bool TakeRulesWith(const std::vector<std::string_view> &texts, const TReferences &theirs, const std::string &campaign,
                   TSession &session, PresentMessage present = PresentMessage::Stays);
/// The same for a text on the clipboard, when it was copied in another campaign.
bool MayPasteText(std::string_view text, TSession &session);

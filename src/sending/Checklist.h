// The checklist before a send: which of its sections a person sees, and the numbers in them. The page that shows it asks
// by the names of its sections and marks ("%DESTCOUNT%").
#pragma once
#include "sending/GivenMessage.h"
#include "sending/SendDialogs.h"
#include "sending/Unaddressed.h"
#include "sending/ValuesInMessage.h"
#include "session/Session.h"
#include <string>
#include <string_view>
#include <vector>

class TMessageContent;
class TRecipients;

/// Links that lead to the online service, also the one to unsubscribe.
bool HasLinksOfService(const TMessageContent &content);

class TChecklist {
public:
  /// `html`: the message has an HTML version. Everything is counted here, once.
  TChecklist(const TSession &session, const TRecipients &recipients, bool html, const TRowFaults &faults);

  /// Else no message can be built, and the list says why.
  bool CanBeBuilt() const { return built_.Problem.empty(); }
  /// Whether the section is shown; for sections that tell a number, the number. 0 for one that nobody knows.
  int ShowSection(std::string_view name) const;
  std::string ReplaceText(std::string_view text) const;
  /// What a link of the page with this word asks to mend, as SelectInMessage finds it; empty when it leads to a whole tab.
  std::string FieldToMend(std::string_view word) const;
  /// The message would tell strangers about its readers, its texts for some were another company's, or who says no would reach
  /// nobody: also who wants no checklist is asked.
  static bool MustShow(const TSession &session);

private:
  int Recipients(std::string_view section) const;
  int Content(std::string_view section) const;
  int Header(std::string_view section) const;
  int SendParams(std::string_view section) const;
  int Added(std::string_view section) const;

  /// What only the message tells that would leave.
  struct TBuilt {
    bool IsPersonal = false; // by what people read
    int64_t Size = 0;
    std::string Problem;              // why there can't be one, such as a missing file
    std::string Unfollowed;           // texts for some with links: their clicks aren't counted
    std::vector<std::string> Samples; // the template's own links and texts, as SelectInMessage finds them
    std::string Hidden;               // what inboxes show beside the subject, and the message doesn't
  };
  static TBuilt Build(const TSession &session, bool html);

  /// What each message gets and where it is published; and other senders, whose these were until now. Empty without one.
  struct TAdded {
    std::string Signature, WebCopy, Files;
    std::string SignatureOf, WebCopyOf, LoginOf, FilesOf;
    bool IsWebCopyHere = false;       // nobody outside the own network can open it
    std::string BlocklistsOf;         // with their names
    std::string Pictures, PicturesOf; // a site of another, who sees there who opens the message
  };
  static TAdded FindAdded(const TSession &session, bool html);

  const TBuilt built_;
  const TAdded added_;
  const THeaderInfos header_;
  const std::string mistyped_; // an address to which people answer
  const std::string sampleHeader_;
  const TSmtpSetup smtp_;
  const TRowFaults faults_;
  const int checks_, pauseCount_;
  const bool isTest_, isRouted_, usesTo_, html_, hasText_, isTextOlder_, hasTrackedLinks_, seesClicks_, hasWayOut_,
      isUntracked_, mayBeUntracked_; // the latter when the person decides so at the last moment
  const std::string unheard_;        // to whom people write to unsubscribe, when the program doesn't read that mailbox
  const std::string falseWaysOut_;   // links that only say that they unsubscribe, beside one that does
  const TUnaddressed unaddressed_;
  const int objects_, embedded_;
  const int64_t heavyPictures_; // bytes
  const int people_, unsent_;
  const std::vector<std::string> peopleOf_, messageOf_; // other companies
  const std::string textsOf_;                           // the texts for some in their message
  const std::string textsForNobody_;
  const std::string providersOut_;
  const int tests_;
  const bool isStrangeServer_, hasStrangeBounces_;
  const TValuesInMessage values_;
  const TGivenMessage given_;
  const std::string clicked_; // the hosts to which links pass on values of whoever clicks
  const std::string strangeAnswers_, linkForAnswers_;
  const std::string missing_;               // pictures that could not be loaded
  const std::vector<std::string> nowhere_;  // links that open nothing in a mail
  const std::vector<std::string> onlyHere_; // links and pictures of the own network, as SelectInMessage finds them
  const std::string told_;                  // the hosts to which addresses of pictures pass on values of recipients
};

/// What the sender, his company and the subject still have of an example campaign.
std::vector<std::string> SampleHeaderTexts(const THeaderInfos &header, bool usesOrganization);

/// Where a link of the checklist leads: its address names a place to mend something ("header", "testandsend").
SendPlace PlaceOfLink(std::string_view address);

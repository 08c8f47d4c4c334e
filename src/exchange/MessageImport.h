// Puts another message into the open campaign: a page from disk or from the web, the message of another campaign, a text
// file. Each is read first; only then the former message goes, so a failure changes nothing. Files of the former one stay
// until the campaign is saved. With the message of another campaign, or of an own template, come its texts for some and
// their rules.
#pragma once
#include "campaign/AnotherMessage.h"
#include "campaign/MessageContent.h"
#include "shared/Acts.h"
#include "shared/Ask.h"
#include <functional>
#include <string>

class TCampaignDocument;
class TInternetContext;
class TSession;

class TMessageImport {
public:
  TMessageImport(TSession &session, const TInternetContext &internet) : session_(session), internet_(internet) {}

  // HTML; each true when there is another message now.

  /// Asks for the file.
  bool HtmlFromFile();
  bool HtmlFromWeb(const std::string &address);
  /// With the files of its folder, and without a question about the text version.
  bool HtmlFromTemplate(const std::string &page, const std::string &folder);
  /// With its pictures and with the marks of its links.
  bool HtmlFromCampaign(const std::string &folder);

  // Text version

  bool TextFromFile();
  bool TextFromCampaign(const std::string &folder);

private:
  bool Try(const std::function<bool()> &import);
  /// `templateFolder`: of a template, which takes nothing from elsewhere.
  bool HtmlFrom(const std::string &address, const std::string &templateFolder = "");
  bool HasWrittenText() const;
  TAct AskAboutText(const char *question);
  void Take(const TMessageContent &page, OldResults results);
  bool TakeTexts(TMessageContent &message, const std::string &folder);
  std::string OwnersOf(const TCampaignDocument &other) const;
  void TakeOwners(const std::string &owners, bool isWhole);
  void KnowUnsubscribeLinks();
  void KnowUnsubscribeKind(const TCampaignDocument *other = nullptr);
  void SetText(const std::string &text);
  TSession &session_;
  const TInternetContext &internet_;
};

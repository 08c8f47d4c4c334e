// A message that is judged. Filter runs all checks in a fixed order over it; what they find goes into SpamState: the
// score, the state, and the cause of every point.
//
//   TlsMsg message(&dico);
//   message.LoadFromBlock(bytes, false);
//   message.Filter(nullptr);
//
// The checks lie in files of their own, by what they look at. Most of them ask sections of the keyword dictionary,
// whose scores are written there; scores that belong to a check itself stand beside it. A name that begins with "$"
// tells a forgery.
//
// Each rule of the two passes can be undone by the dictionary: a rule in "No-<its name>" that holds takes back all it
// added, and when there is a section "Only-<its name>" one of its rules must hold.
#pragma once
#include "engine/scoring/judging/LsInfos.h"
#include "engine/scoring/message/ParsedMsg.h"

class TlsMsg : public TParsedMsg {
public:
  static constexpr int32_t SpamThreshold = 100, HighThreshold = 500, VeryHighThreshold = 1000;

  int32_t NotificationScore = 0;
  int32_t AntiBayesCount = 0, SubjectAntiBayesCount = 0; // words that only dilute a text
  int32_t LinkKind5Count = 0;                            // links to mail addresses
  const TLsFilterSetup *FilterSetupPtr;
  const TLsUserSetup *UserSetupPtr;
  bool NoEarlyLimits = false;
  bool AttachmentMatched = false;

  explicit TlsMsg(TLsDico *dico);

  void Clear() override;
  /// Also takes over the verdict that the header tells from an earlier run.
  void ParseHeader() override;
  void SetRegexFields(int32_t id, TBlock name, TBlockList *values) override;

  /// Scores the loaded message and returns its score. Without a request the default setups hold.
  int32_t Filter(const TLsInfos *request);

  /// The header with the state lines, as much of it as fits: a line that doesn't is left out. Returns its length.
  int32_t BuildStateHeader(char *buffer, int32_t capacity, const char *subjectTag, bool withCause);
  /// All of it.
  std::string StateHeader(const char *subjectTag, bool withCause);

  /// "3xname (30);..." becomes the names.
  static void CauseTextToList(TBlock cause, TBlockList &names);
  static std::string VersionText();
  static constexpr int32_t Version = 134831;

private:
  using TCheck = void (TlsMsg::*)();
  struct TRule {
    std::string_view Name;
    TCheck Check;
  };
  static const TRule HeaderRules[];
  static const TRule BodyRules[];

  // The run (LsMsg.cpp)
  void UseRequest(const TLsInfos *request);
  void StartVerdict();
  bool HasOption(uint32_t option) const { return (FilterSetupPtr->Options & UserSetupPtr->Options & option) != 0; }
  bool HasSomeOption(uint32_t option) const {
    return ((FilterSetupPtr->Options | UserSetupPtr->Options) & option) != 0;
  }
  bool EasternCharsetsAccepted() const { return HasSomeOption(loEasternCharsets); }
  bool AsianCharsetsAccepted() const { return HasSomeOption(loAsianCharsets); }
  bool IsOver(int32_t limit) const { return !NoEarlyLimits && SpamState.Score >= limit; }
  void JudgeBody();
  void CheckEarlyHeader();
  void CheckSpamRules();
  void RunRulePass();
  int32_t RunRule(const TRule &rule);
  void FilterPersonalListsOnly(const TLsInfos &request);
  bool ScoreEmbeddedMessages();
  bool ScoreEmbedded(TBlock message);

  // Personal lists (PersonalLists.cpp)
  int32_t ApplyPersonalList(TBlock list);
  void ApplyBlackEntry(TBlock entry);
  void ApplyWhiteEntry(TBlock entry);
  void ApplyCopyEntry(TBlock entry);

  // The rebuilt header (StateHeader.cpp)
  std::vector<std::string> StateHeaderLines(const char *subjectTag, bool withCause);

  // Sections of the dictionary (SectionScores.cpp)
  bool Holds(std::string_view rules) { return FirstMatchingRule(rules); }
  int32_t ScoreSectionLines(std::string_view name, int32_t weight, std::string_view format);
  int32_t MatchSectionScore(std::string_view name, const TBlockList &words, int32_t weight, bool approxOnly,
                            std::string_view format);
  int32_t CountSectionMatches(std::string_view name, const TBlockList &words, int32_t limit, bool approxOnly);
  int32_t ScanSectionFirst(std::string_view name, TBlock text, std::string_view format);
  void ScanSectionAll(std::string_view name, TBlock text, std::string_view format);
  bool AddScoreIf(bool condition, int32_t score, std::string_view cause);
  int32_t AddLine(const TLsLine *line, std::string_view cause);
  int32_t MatchHeaderSection(std::string_view name, TBlockPart *part);
  bool ScoreHeaderSection(std::string_view name, TBlockPart *part = nullptr);
  bool MatchContextFields(std::string_view name, bool silent);

  // Header and people (HeaderChecks.cpp)
  void CheckRecipientNames();
  void LookUpHeader(int32_t typeLetters);
  void CheckHdr();
  void CheckHeader();
  void CheckPpt();
  void CheckFrom();
  bool HasForgedName();
  void CheckAddressSections(const std::string &kind);
  void CheckTo();
  void CheckSubject();
  bool HasHotSubject();
  void CheckRandom();
  void CheckMailSpring();
  void CheckHeaderRegex();

  // Words (WordChecks.cpp)
  struct TWordGroup {
    int32_t Total = 0;
    std::string Path; // of the groups in it that added something
  };
  bool CheckWordGroups(std::string_view section);
  bool EvalWordGroup(std::string name, TWordGroup &group, int depth);
  int32_t ScoreGroupWords(const std::string &name, const TBlockList &words, int32_t limit);
  int32_t SumFiredRules(std::string_view section);
  void CheckScam() { CheckWordGroups("ScamGroups"); }
  void CheckBlackWordGroups() { CheckWordGroups("BlackWordGroups"); }
  void CheckBlackWords();
  void CheckAltBlackWords();
  void CheckHardWords();
  bool FindHardWord(TBlock &word);
  int32_t SumSadWords(const TBlockList &words, int32_t mostLines);
  bool IsSpelledByPieces(TBlock word, const TBlockList &words) const;
  void CheckTipsWords();
  int32_t MatchPhrasesWithoutChars(std::string_view section, TBlock text);
  int32_t SumWordsWithoutChars(std::string_view section, TBlock text);
  void CheckMsgByNature();
  void CheckRegex();
  void ScoreCountedRegex(std::string_view section);
  int32_t SumRuleHits(std::string_view section);

  // Words that only dilute (AntiBayesChecks.cpp)
  void CheckAntiBayesRule();
  bool CheckAntiBayes();
  bool CheckAntiBayesLines();
  bool CheckSubjectAntiBayes();
  bool CheckInvisibleAntiBayes();
  void CheckCommentAntiBayes();

  // HTML and pictures (HtmlChecks.cpp)
  void CheckMsgStructure();
  void CheckHtml();
  void CheckHtmlTags();
  void CheckImg();
  void CheckImgSizes();
  void CheckSpamPictures();
  void CheckJavascript();
  void CheckHtmlContext();
  void CheckHiddenUrl();
  void CheckLinkText();
  void CheckNonLatin();
  void CheckCharset(std::string_view section, int zone, std::string_view cause);
  void CheckSubst();

  // Links, domains, phone numbers (LinkChecks.cpp, RecipientTracking.cpp)
  void CheckBlackLinks();
  bool HasForgedLinks() const;
  int32_t FindRecipientTracking();
  void CheckSummer();
  void CheckBlackHosts();
  bool IsBlackDomain(TBlock domain, const char *digest);
  void CheckPhone();
  void CheckTld();
  int32_t SumTldScores(const TBlockList &endings, int32_t &count);
  int32_t CountWhiteHrefs();
  void CountWhiteImgs();

  // Phishing (PhishingCheck.cpp, AuctionPhishing.cpp)
  void CheckPhishing();
  void AddPhishing(int32_t score, std::string_view cause, const std::string &name);
  bool SelectPhishingTarget(TBlock &target);
  void CheckForgedLinks();
  bool HasSuspiciousLink(TBlock target);
  bool IsSuspiciousLink(const TLink &link, TBlock target, TBlock name);
  bool ShowsOtherAddress(const TLink &link, bool &skipRest);
  bool CheckAuctionPhishing();
  bool IsAuctionMail();
  bool IsAuctionForgery(const TLink &link);
  bool CheckDeepPhishing();
  int32_t DeepPhishingScore(const std::string &family);

  // What speaks for a message (WhitePass.cpp)
  void CheckWhite();
  void CheckWhiteWords();
  bool IsMailingList();
  bool CheckWhiteDomains();
  void CheckResit();

  // Verdicts other than spam (Classification.cpp, NotificationCheck.cpp, VirusCheck.cpp)
  void CheckCE();
  bool TakeRuleVerdict(std::string_view section, int32_t state);
  void CheckSuspect();
  void ScoreAllWords(std::string_view section);
  void CheckNotification();
  int32_t FindNotificationSender();
  void CheckNotificationPart(TBlockPart &part);
  void CheckVirus();
  bool CheckRegexVirus();
  bool LooksMassMailed();
  bool CheckAttachmentsVirus();
  bool CheckEmbeddedMessages();
  bool CheckForwardedVirus(TBlock message);
  int32_t AttachmentRiskLevel(TBlockPart *part, TBlock &fileName);
  int32_t ArchiveRiskLevel(TBlockPart &part, TBlock &fileName);
  bool ExtInSection(TBlock extension, std::string_view section) const;
  bool HtmlUsesFile(TBlock contentId) const;
  bool CheckAttachments();

  // Identifiers and dates (IdentifierChecks.cpp, ContentIdCheck.cpp)
  void CheckMessageId();
  void CheckOwnNameIds();
  void CheckOleIds();
  void CheckIdClock();
  void CheckSquirrelId();
  void CheckIdHoldsRecipient();
  void CheckForgedMailer();
  void CheckDates();
  void CheckBoundary();
  void CheckThreadIndex();
  void CheckCid();
  int32_t ContentIdForgery(TBlock contentId, uint32_t &address);

  // Servers (ReceivedChecks.cpp, QueueIds.cpp)
  void CheckReceived();
  bool ForgedQueueId(const TBlockReceived *line, std::string &server);
  bool CheckHotmail();
  int32_t HotmailForgery();

  bool subjectAntiBayes_ = false, textAntiBayes_ = false;
  int depth_ = 0; // in how many messages this one lies
  /// Deeper messages aren't looked at: each level is read by all above it.
  static constexpr int MostNested = 8;
};

/// The texts behind which a server puts a copy of the message that it returns.
void AfterCopyMark(TBlock text, TBlock &copy);

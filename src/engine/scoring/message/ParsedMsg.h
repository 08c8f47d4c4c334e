// One e-mail message and all that the engine finds out about it: fields, senders, the way it took, texts, links,
// attachments, and the values by which the rules of the keyword dictionary know them.
//
//   TParsedMsg message(&dico);
//   message.LoadFromBlock(bytes, true);
//   if (message.FirstMatchingRule("No-Spam")) ...
//
// The message keeps a copy of its bytes. Everything found is a view of that copy or of a text of the message, and
// holds until the next load. Whoever points a block at a text of his own keeps that with AddToStrings.
//
// Without a dictionary everything that sections and rules decide stays empty; the fields, texts, parts and the
// delivery report are all there. That is how returned mail is read, with the profile ReturnedMail.
#pragma once
#include "engine/hashing/HashFile.h"
#include "engine/scoring/message/BodyFindings.h"
#include "engine/scoring/message/HeaderFindings.h"
#include "engine/scoring/message/MsgContext.h"
#include "engine/scoring/message/RuleRun.h"
#include "engine/scoring/message/SpamState.h"
#include "engine/scoring/mime/BlockMsg.h"
#include "engine/scoring/reading/HtmlContext.h"
#include "engine/scoring/reading/TextContext.h"
#include <deque>

class TParsedMsg : public THeaderFindings, public TBodyFindings, private IRuleValues {
public:
  /// Of a longer message only the beginning is read.
  static constexpr int32_t MaxMsgSize = 204'800;

  std::string MsgStream; // the message, which reading it unfolds and decodes in place
  std::string InfoText1, InfoText2;
  TMailBox InfoBox; // address and name: the two texts
  TBlockMsg Mime;
  THtmlContext HtmlContext;
  TTextContext TextContext;
  TMsgContext MsgContext;
  TBlockList EmailList;  // of the senders, then those in the text once ParseWords has run
  THashFile LinkDomains; // up to 10, each with its digest (BlockToMD5Digest) as record
  THashTab CidTable;     // identifiers of parts and attached pictures

  int32_t HeaderHits = 0; // header fields found when asked for; 0: this is no message
  std::string FileName;
  bool Truncated = false;
  bool HeaderParsed = false, BodyParsed = false;
  bool HeaderOnly = false; // set before loading; Clear keeps it

  TSpamState SpamState;
  TVirusState VirusState;
  TLsDico *Dico; // not owned, may be null

  explicit TParsedMsg(TLsDico *dico = nullptr, TMimeProfile profile = ScoringMail);
  TParsedMsg(const TParsedMsg &) = delete;
  TParsedMsg &operator=(const TParsedMsg &) = delete;
  virtual ~TParsedMsg() = default;

  // Loading

  virtual void Clear();
  /// Null counts as empty.
  void SetInfoTexts(const char *text1, const char *text2);
  void LoadFromBlock(TBlock message, bool parse);
  /// False, and an empty message, when the file can't be read.
  bool LoadFromFile(const std::string &fileName, bool parse);
  /// Takes all header fields from these lines; the body stays as it was read.
  void LoadOutlookData(TBlock header);

  /// A dictionary that isn't null takes the place of the present one.
  virtual void Parse(TLsDico *dico = nullptr);
  /// These run once until the message is cleared.
  virtual void ParseHeader();
  virtual void ParseBody();
  /// Words of subject, text and sender. The scoring run calls it when it needs them.
  void ParseWords();

  /// Where the body begins in the bytes that were loaded.
  int32_t GetHeaderLength();
  int32_t GetMsgSize() const { return Mime.Whole.Len; }

  // Header fields. Names are written without ":", their case doesn't count.

  /// The first field of that name; values are trimmed and lose their quotes.
  bool ReadHeaderField(std::string_view name, TBlock &value);
  bool ReadLastHeaderField(std::string_view name, TBlock &value);
  bool ReadHeaderFields(std::string_view name, TBlockList &values);
  void GetHeaderFieldParam(std::string_view name, std::string_view param, TBlock &value);
  /// With encoded words decoded; the value is a view of the text.
  void ReadMimeField(std::string_view name, TBlock &value, std::string &text);
  void ReadMimeFieldWithCharset(std::string_view name, TBlock &value, TCharset &charset, std::string &text);
  /// The field "subject" as written, without the tag that an earlier scoring put in front of it and told in
  /// "X-SPAM-SUBJECT". `tag`: one to know besides the usual ones.
  bool ReadUntaggedSubject(TBlock &value, TBlock tag);
  /// The subject decoded and without the tags of filters.
  void ReadSubjectField(TBlock &value, std::string &text);

  static bool IsSubjectTag(TBlock tag);
  static bool CheckEnclosedTag(TBlock &subject, char open, char close);
  static void CleanSubjectTag(TBlock &subject);

  const TImgList &getImgList() const { return HtmlContext.Images; }

  /// Keeps a text as long as the message; the block becomes a view of it.
  void AddToStrings(std::string text, TBlock &block);
  TBlock Keep(std::string text) {
    TBlock block;
    AddToStrings(std::move(text), block);
    return block;
  }

  // The message as rules see it

  /// The values of a variable (GetVariableId). `name` is that of a header field for "@name". Null: the list that the
  /// message has for that, RegexValues.
  virtual void SetRegexFields(int32_t id, TBlock name, TBlockList *values);
  TBlockList RegexValues;
  /// After a change to anything that a variable shows: rules then ask for the values again.
  void ForgetRuleValues() { rules_.ForgetValues(); }

  // Rules (the language is described in engine/scoring/words/LumaExpr.h). They throw ERuleError for a text that is
  // no rule; those of a dictionary were checked.

  /// 1 when the rule holds, else 0.
  int32_t EvalRuleLine(const TLsLine &line, TBlock &name) { return rules_.EvalRuleLine(line, name); }
  int32_t EvalExpression(TBlock text, TBlock &name) { return rules_.EvalExpression(text, name); }
  /// Walks the rules of a section and returns how many held. `score` grows by their points; once it has reached
  /// `limit` the walk ends (-1: never). `add`: their points go into SpamState. `filter`: only rules whose name matches.
  int32_t ScoreRules(const TLsSection *section, int32_t &score, int32_t limit, bool add, int32_t adder,
                     std::string &cause, const TBlock *filter = nullptr) {
    return rules_.ScoreRules(section, {limit, add, adder}, score, cause, filter);
  }
  /// Adds the points of all rules of the section that hold. `useLimit` ends the walk at StopScore.
  int32_t CheckRuleSection(std::string_view name, bool useLimit) { return rules_.CheckRuleSection(name, useLimit); }
  /// The first rule that holds. No points are added.
  bool FirstMatchingRule(std::string_view name, TBlock *ruleName = nullptr, int32_t *score = nullptr) {
    return rules_.FirstMatchingRule(name, ruleName, score);
  }
  /// How many rules hold until their points are positive; `cause` ends with the name of the last. No points are added.
  int32_t CountRuleSection(std::string_view name, std::string &cause) { return rules_.CountRuleSection(name, cause); }

  // Signatures

  void GetAdnFromBlock(int32_t id, TBlock block, std::string &adn);
  /// What an attached document is like inside: "PDF:1.4/Ca,Pa...", the encoding of a piece of music.
  void GetAdnFromAttach(TBlockPart &part, std::string &adn);
  /// What a list of links and a text say together: is it a newsletter?
  bool CheckNewsletter();
  /// Cuts quoted answers off the end. `weight`: how sure it is that there were some.
  bool RemoveAnswers(TBlock &body, int32_t &weight) const;

  /// Writes what the header says as a file with one section, "[Antispam]". Throws EFileError.
  void SaveInfoFile(const std::string &fileName);

protected:
  /// Empties what comes from the header.
  void ClearHeader();

private:
  void RuleValues(int32_t id, TBlock name, TBlockList &values) override { SetRegexFields(id, name, &values); }

  // Steps of ParseHeader
  void ReadDecodedFields();
  void ReadPlainFields();
  void ReadReceivedLines();
  void ParseReceivedFields();
  void ReadDeliveredTo();
  void ParseDates();
  void ReadMailBoxes();
  void ReadIdentifiers();
  bool CheckIdFromMta();
  bool IsIdOfServer() const;
  void BuildHeaderAdn();
  char FieldLetter(TBlock line) const;
  std::string HeaderFieldLetters();
  char NamedLetter(std::string_view section, TBlock value, char unknown = '?') const;
  std::string GetTabAdn();
  void BuildRecipAdn();
  std::string RecipientLetters() const;
  void SetProfiles();

  // Steps of ParseBody
  void ReadTextPart();
  void ReadHtmlPart();
  void CollectLinks();
  void BuildUrlShapes();
  void CollectImages();
  void SplitBodyLines();
  int32_t FindAntiVirusFooter() const;
  void CutAntiVirusFooters();
  void CleanHtmlSignature();
  void FindEdgeLines();
  void ParseBodyTokens();
  void ChooseBodyCharset();
  void AddCharsetToHdr();
  void ReadParts();
  void ReadFilePart(TBlockPart &part);
  void ReadIdentifiedPart(TBlockPart &part);
  void ReadContentIds();
  void CollectUnsub();
  std::string GetAdnCounts() const;
  std::string GetDatesAdn() const;

  void SetTags();
  void SetLinkTags();
  TTime IdTimeDifference() const;
  bool IsIdOffByZoneTwice() const;
  bool IsIdOffByHours() const;
  bool TextNamesSender() const;
  bool IdEndsWithSender() const;
  bool AllLinksAreOwn() const;
  bool IdHoldsDate() const;
  bool AllImagesAreLinked() const;

  // Steps of ParseWords
  int32_t CheckGuiltyWords();
  void BuildLinesAdn();
  void AddSenderWords();
  void AddSenderText(TBlock firstWord, TBlock lastWord);

  // The values of variables, by how they are kept; null or false for the others
  const TBlock *FieldValue(int32_t id) const;
  const std::string *SignatureValue(int32_t id) const;
  const TBlockList *ListValue(int32_t id) const;
  void AddHeaderFields(TBlock name, TBlockList &values) const;
  bool AddTraceValues(int32_t id, TBlockList &values) const;
  bool AddLinkValues(int32_t id, TBlockList &values) const;
  bool AddImageValues(int32_t id, TBlockList &values) const;
  void AddOtherValues(int32_t id, TBlockList &values);
  void AddCharsetNames(TBlockList &values) const;
  void AddExtensions(TBlockList &values) const;
  void AddViruses(TBlockList &values);

  void CutToHeader(TBlock &message);
  void TakeMessage(TBlock message, bool parse);

  TCharset charset_;         // to decode header fields with
  int32_t cutSeparator_ = 0; // HeaderOnly: the length of the empty line that was cut off
  std::deque<std::string> keptStrings_;
  std::vector<std::string> viruses_;
  bool virusesKnown_ = false;
  TRuleRun rules_;
};

/*
 * Brings a loaded message to a verdict, held in SpamState. Filter scores the header and the
 * personal lists first and goes on to JudgeBody only while the case is open. JudgeBody asks for
 * virus, spam, notification and then the milder verdicts, and a verdict found early ends the
 * questions. The spam checks stand in two tables, and RunRule runs them one by one and can undo
 * each. A copy inside a notification is judged by a TlsMsg of its own, with the same setups and
 * one level deeper.
 */
#include "engine/scoring/judging/LsMsg.h"
#include "engine/blocks/BlockMatch.h"
#include "engine/blocks/BlockSearch.h"
#include "engine/scoring/mime/DecodeCharset.h"
#include <cstdio>

namespace {

// Static, as each message without setups of its own points at these two.
const TLsFilterSetup DefaultFilterSetup;
const TLsUserSetup DefaultUserSetup;

// A clear case isn't looked at any further.
constexpr int32_t StopScore = 300, RulePassStop = 200;
// Compared with the score of header rules and personal lists together. One list entry counts 5000,
// so it settles nearly every case by itself.
constexpr int32_t SurelyWanted = -1000, SurelySpam = 1000;

constexpr int32_t NoMailScore = 200;

constexpr std::string_view CopyMarks[] = {
    "--- Below this line is a copy of the message.",
    "-- This is a copy of the message, including all the headers.",
    "-- Original message follows --",
    "-- Original mail message --",
};

} // namespace

// The order matters: CheckEarlyHeader stops at 300 points, so a later rule may not run at all.
const TlsMsg::TRule TlsMsg::HeaderRules[] = {
    {"Hdr", &TlsMsg::CheckHdr},
    {"Received", &TlsMsg::CheckReceived},
    {"MessageId", &TlsMsg::CheckMessageId},
    {"HeaderRegex", &TlsMsg::CheckHeaderRegex},
};

// RunRulePass stops at 200 points, so a rule moved up can keep those below it from running.
const TlsMsg::TRule TlsMsg::BodyRules[] = {
    {"NonLatin", &TlsMsg::CheckNonLatin},
    {"Header", &TlsMsg::CheckHeader},
    {"Summer", &TlsMsg::CheckSummer},
    {"Dates", &TlsMsg::CheckDates},
    {"ForgedMailer", &TlsMsg::CheckForgedMailer},
    {"Cid", &TlsMsg::CheckCid},
    {"Boundary", &TlsMsg::CheckBoundary},
    {"ThreadIndex", &TlsMsg::CheckThreadIndex},
    {"To", &TlsMsg::CheckTo},
    {"Subject", &TlsMsg::CheckSubject},
    {"MsgStructure", &TlsMsg::CheckMsgStructure},
    {"Html", &TlsMsg::CheckHtml},
    {"Img", &TlsMsg::CheckImg},
    {"HtmlContext", &TlsMsg::CheckHtmlContext},
    {"Javascript", &TlsMsg::CheckJavascript},
    {"Tld", &TlsMsg::CheckTld},
    {"Phone", &TlsMsg::CheckPhone},
    {"HiddenUrl", &TlsMsg::CheckHiddenUrl},
    {"AntiBayes", &TlsMsg::CheckAntiBayesRule},
    {"Random", &TlsMsg::CheckRandom},
    {"MailSpring", &TlsMsg::CheckMailSpring},
    {"MsgByNature", &TlsMsg::CheckMsgByNature},
    {"BlackLinks", &TlsMsg::CheckBlackLinks},
    {"LinkText", &TlsMsg::CheckLinkText},
    {"From", &TlsMsg::CheckFrom},
    {"Regex", &TlsMsg::CheckRegex},
    {"Phishing", &TlsMsg::CheckPhishing},
    {"Subst", &TlsMsg::CheckSubst},
    {"TipsWords", &TlsMsg::CheckTipsWords},
    {"Scam", &TlsMsg::CheckScam},
    {"Wordgroups", &TlsMsg::CheckBlackWordGroups},
    {"BlackWords", &TlsMsg::CheckBlackWords},
};

// The setup pointers are never null, which HasOption relies on.
TlsMsg::TlsMsg(TLsDico *dico)
    : TParsedMsg(dico), FilterSetupPtr(&DefaultFilterSetup), UserSetupPtr(&DefaultUserSetup) {}

// The setups and depth_ stay: they belong to the request, and ScoreEmbedded sets depth_ before it
// loads the message.
void TlsMsg::Clear() {
  TParsedMsg::Clear();
  NotificationScore = AntiBayesCount = SubjectAntiBayesCount = LinkKind5Count = 0;
  NoEarlyLimits = AttachmentMatched = subjectAntiBayes_ = textAntiBayes_ = false;
}

// Once the header is parsed, a further call returns at once and can't write the told verdict over
// one that Filter has begun.
void TlsMsg::ParseHeader() {
  if (HeaderParsed) return;
  TParsedMsg::ParseHeader();
  SpamState.Score = BlockToInt(SpamScoreField, 0);
  SpamState.State = BlockToInt(SpamStateField, 0);
  SpamState.Cause = SpamCauseField.Str();
  if (IsNotEmptyBlock(SpamAgentField)) SpamState.Agent = SpamAgentField.Str();
}

// Adds the told verdict to the values that the base class gives. The sign of id makes no
// difference here, and without a list the values go to RegexValues. A TBlock only points at its
// text, so a temporary such as that of to_string goes through Keep first.
void TlsMsg::SetRegexFields(int32_t id, TBlock name, TBlockList *values) {
  TParsedMsg::SetRegexFields(id, name, values);
  TBlockList &list = values ? *values : RegexValues;
  switch (std::abs(id)) {
  case 30:
    // Only states of one digit are given; the commercial ones, 10 to 12, add nothing.
    if (SpamState.State >= 0 && SpamState.State <= 9)
      list.AddBlock(Keep(std::to_string(SpamState.State)), false, false);
    break;
  case 31: list.AddBlock(Keep(SpamState.Cause), false, false); break;
  case 74: CauseTextToList(Keep(SpamState.Cause), list); break;
  case 105: list.AddBlock(Keep(SpamState.GetStateStr()), false, false); break;
  }
}

// "3xHtml (30);Received (20)" is cut at the semicolon, loses " (30)" and then "3x", and gives
// "Html" and "Received". Empty entries are skipped.
void TlsMsg::CauseTextToList(TBlock cause, TBlockList &names) {
  while (IsNotEmptyBlock(cause)) {
    TBlock name;
    BlockBeforeChar(cause, name, ';');
    if (IsEmptyBlock(name)) continue;
    // The last bracket is the one before the points, so a name with brackets of its own keeps
    // them.
    if (BlockLastCharPos(name, '(') >= 0) BlockBeforeLastChar(name, '(', false, name);
    BlockTrim(name);
    // Digits are a count only if an "x" follows. The test against Len keeps the read inside a name
    // that is all digits.
    const int32_t digits = BlockLeftBitCount(name, cbDigit);
    if (digits > 0 && digits < name.Len && name.Ptr[digits] == 'x') OffsetBlock(name, digits + 1);
    names.AddBlock(name, false, false);
  }
}

// 134831 gives "1.348.31".
std::string TlsMsg::VersionText() {
  char text[24];
  std::snprintf(text, sizeof text, "%d.%03d.%02d", Version / 100000, Version / 100 % 1000, Version % 100);
  return text;
}

// Each setup falls back to its default by itself. They are pointed at, not copied, so they must
// outlive the run.
void TlsMsg::UseRequest(const TLsInfos *request) {
  FilterSetupPtr = request && request->FilterSetup ? request->FilterSetup : &DefaultFilterSetup;
  UserSetupPtr = request && request->UserSetup ? request->UserSetup : &DefaultUserSetup;
  NoEarlyLimits = request && (request->Flags & lfNoLimits);
}

void TlsMsg::StartVerdict() {
  SpamState.Clear();
  SpamState.Agent = "Lumasieve " + VersionText();
}

int32_t TlsMsg::Filter(const TLsInfos *request) {
  UseRequest(request);
  if (request && (request->Flags & lfPersonalLists)) {
    FilterPersonalListsOnly(*request);
    return SpamState.Score;
  }
  // Parsing takes over the verdict that the header tells. Its writer may be the sender, so it is cleared after that.
  Parse();
  StartVerdict();
  CheckEarlyHeader();
  if (request) {
    ApplyPersonalList(request->PersonalList1);
    ApplyPersonalList(request->PersonalList2);
  }
  // A header score of 200 and one wanted sender make -4800: the message is clean and its body
  // isn't read, for viruses either. With lfNoLimits both tests are off and IsOver is false, so the
  // body is judged at any score.
  const int32_t score = SpamState.Score;
  if (!NoEarlyLimits && score <= SurelyWanted) SpamState.State = lsClean;
  else if (!NoEarlyLimits && score >= SurelySpam) SpamState.State = lsSpam;
  else if (!IsOver(StopScore)) JudgeBody();
  return SpamState.Score;
}

// The order is needed: CheckNotification clears SpamState when it finds something, so virus and
// spam must have been settled before it.
void TlsMsg::JudgeBody() {
  if (HeaderHits == 0) {
    SpamState.AddScore(NoMailScore, "This is not a mail");
    SpamState.State = lsSpam;
    return;
  }
  ParseWords();
  CheckVirus();
  if (SpamState.State == lsVirus) return;
  CheckSpamRules();
  SpamState.State = SpamState.Score >= SpamThreshold ? lsSpam : lsClean;
  if (SpamState.State == lsSpam) return;
  CheckNotification();
  if (SpamState.State == lsNotification) {
    ScoreEmbeddedMessages();
    return;
  }
  CheckCE();
  if (SpamState.State == lsClean) CheckSuspect();
}

// Both setups must ask for spam, as HasOption joins them with "and". The personal lists count even
// if they don't.
void TlsMsg::CheckEarlyHeader() {
  if (!HasOption(loSpam) || Holds("No-Spam")) return;
  CheckRecipientNames();
  for (const TRule &rule : HeaderRules) {
    if (IsOver(StopScore)) return;
    RunRule(rule);
  }
}

void TlsMsg::CheckSpamRules() {
  if (!HasOption(loSpam) || Holds("No-Spam")) return;
  subjectAntiBayes_ = textAntiBayes_ = false;
  TBlock name;
  int32_t score = 0;
  // A match ends the spam rules here, but points from the header stay and the score of the rule is
  // added to them.
  if (FirstMatchingRule("EverWhiteRegex", &name, &score)) {
    SpamState.AddScore(score, "EverWhite--" + name.Str());
    return;
  }
  CheckRuleSection("=SpamRegexBeforeWhite", false);
  if (IsOver(StopScore)) return;
  RunRulePass();
  // What speaks for a message is asked only when it would change something: from 100 to 299
  // points. Below that it is no spam anyway, above it the case is clear.
  if (!NoEarlyLimits && (SpamState.Score >= StopScore || SpamState.Score < SpamThreshold)) return;
  CheckWhite();
}

void TlsMsg::RunRulePass() {
  // Guilty words are no entry of the table, so their "No-" section is asked here.
  if (GuiltyScore != 0 && !Holds("No-GuiltyWords")) SpamState.AddScore(GuiltyScore, "$Guilty words");
  for (const TRule &rule : BodyRules) {
    if (IsOver(RulePassStop)) return;
    RunRule(rule);
  }
}

// The check runs first and the dictionary is asked afterwards, so its sections are looked up only
// for rules that changed the score.
int32_t TlsMsg::RunRule(const TRule &rule) {
  const TSpamState before = SpamState;
  (this->*rule.Check)();
  const int32_t change = SpamState.Score - before.Score;
  if (change == 0) return 0;
  const std::string no = "No-" + std::string(rule.Name), only = "Only-" + std::string(rule.Name);
  if (Holds(no) || (Dico && Dico->SectionByName(only) && !Holds(only))) {
    // This takes back points and causes together. Members outside SpamState keep what the check
    // wrote.
    SpamState.Assign(before);
    return 0;
  }
  return change;
}

void TlsMsg::FilterPersonalListsOnly(const TLsInfos &request) {
  ParseHeader();
  StartVerdict();
  if (HeaderHits == 0) {
    SpamState.AddScore(NoMailScore, "This is not a mail");
    SpamState.State = lsSpam;
    return;
  }
  ApplyPersonalList(request.PersonalList1);
  ApplyPersonalList(request.PersonalList2);
  // Any score but 0 decides here, without the threshold: a copy entry's -1000 is clean, a refused
  // sender's 5000 is spam.
  if (SpamState.Score != 0) {
    SpamState.State = SpamState.Score > 0 ? lsSpam : lsClean;
    return;
  }
  TBlock tag, subject;
  PCharToBlock(request.SubjectTag, tag);
  if (IsEmptyBlock(tag) || !ReadHeaderField("subject", subject)) return;
  TCharset charset;
  std::string text;
  DecodeInlineCharset(subject, charset, text);
  // The subject is decoded before it is compared, since an encoded one wouldn't begin with the
  // tag.
  if (!BlockBegin(text, tag)) return;
  SpamState.Score = SpamThreshold;
  SpamState.State = lsSpam;
}

// The first mark of the table that occurs wins, not the first in the text. Without one, copy is
// empty.
void AfterCopyMark(TBlock text, TBlock &copy) {
  copy = TBlock();
  for (std::string_view mark : CopyMarks) {
    if (!BlockContainStr(text, mark)) continue;
    BlockAfterStr(text, mark, false, copy);
    BlockLeftTrimBitSet(copy, cbBlank | cbDash);
    return;
  }
}

/// A notice about spam that returned is no better than the spam.
bool TlsMsg::ScoreEmbeddedMessages() {
  // Mime itself is among the parts, so it is passed over; it would be the whole message again.
  for (TBlockPart *part : Mime.Parts) {
    if (part == &Mime ||
        !(BlockCompareStr(part->MimeType, "message/rfc822") || BlockCompareStr(part->Extension, "eml")))
      continue;
    if (ScoreEmbedded(part->DecodeContent())) return true;
  }
  TBlock copy;
  if (Mime.TextPart) AfterCopyMark(PlainText, copy);
  return IsNotEmptyBlock(copy) && ScoreEmbedded(copy);
}

bool TlsMsg::ScoreEmbedded(TBlock message) {
  // The outermost message has depth 0, and the last one that is judged has 8.
  if (depth_ >= MostNested) return false;
  TlsMsg inner(Dico);
  inner.depth_ = depth_ + 1;
  inner.LoadFromBlock(message, false);
  // The braces zero the request, so the inner message is judged without personal lists.
  TLsInfos request{};
  request.Size = sizeof request;
  if (NoEarlyLimits) request.Flags = lfNoLimits;
  request.FilterSetup = FilterSetupPtr;
  request.UserSetup = UserSetupPtr;
  inner.Filter(&request);
  if (inner.SpamState.State != lsSpam && inner.SpamState.State != lsVirus) return false;
  // Score, state and causes of the notification give way to those of the inner message.
  SpamState.Assign(inner.SpamState);
  return true;
}

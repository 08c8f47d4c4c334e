// Notices that programs send by themselves: reports on delivery, absences, receipts.
#include "engine/blocks/BlockMatch.h"
#include "engine/blocks/BlockSearch.h"
#include "engine/scoring/judging/LsMsg.h"

// Asks one source after the other until one gives 100 or more. A later match replaces the score
// and isn't added: 60 from the subject and then 30 from the body make 30. Any score but 0 is a
// notification in the end.
void TlsMsg::CheckNotification() {
  constexpr int32_t reportScore = 10000, messageScore = 10201, surely = 100;
  if (!HasOption(loNotification)) return;
  int32_t &score = NotificationScore;
  score = Mime.Has(bpReport) ? reportScore : 0;
  // Who writes to himself keeps notes, and their subjects look like anything.
  const bool toHimself = RecipAdn.find('F', RecipAdn.rfind('/') + 1) != std::string::npos;
  // Without a match the score found before stays.
  const auto take = [&](const TLsLine *line) {
    if (line) score = line->Score;
  };
  const TBlock context = RecipientBox.Address;
  if (Dico) {
    if (score < surely && !toHimself) {
      if (const int32_t found = FindNotificationSender()) score = found;
    }
    if (score < surely && !toHimself) take(Dico->MatchAnyLine("NOTIFICATION-SUBJECT", SubjectWords, context));
    if (score < surely && !toHimself) take(Dico->MatchListStart("NOTIFICATION-SUBJECT-BEGIN", SubjectWords, context));
    if (score < surely) take(Dico->MatchAnyLine("NOTIFICATION-BODY", BodyWords, context));
    if (score < surely) take(Dico->MatchRegex("NOTIFICATION-HTML", HtmlContext.Structure.Signature));
    if (score < surely)
      for (TBlockPart *part : Mime.Parts) CheckNotificationPart(*part);
  }
  if (score < surely && BlockCompareStr(Mime.MimeType, "message/rfc822")) score = messageScore;
  if (score == 0 || Holds("No-Notification")) return;
  // Points of the spam rules are dropped, so that the notification is the only cause.
  SpamState.Clear();
  SpamState.State = lsNotification;
  SpamState.AddScore(score, "Notification");
}

// The first line that matches decides. A pattern with "@" is held against the address, any other
// against the display name.
int32_t TlsMsg::FindNotificationSender() {
  for (const TLsLine &line : Dico->Lines("NOTIFICATION-FROM")) {
    const TBlock pattern = Dico->LineStringBlock(&line);
    const TBlock value = BlockChrPos(pattern, '@') >= 0 ? FromBox.Address : FromBox.Name;
    if (IsNotEmptyBlock(value) && BlockMatchPattern(value, pattern)) return line.Score;
  }
  return 0;
}

void TlsMsg::CheckNotificationPart(TBlockPart &part) {
  if (&part == Mime.TextPart || &part == Mime.HtmlPart) return;
  constexpr int32_t shortBody = 4096;
  constexpr std::string_view names = "NOTIFICATION-ATTACH-NAME";
  int32_t found = 0;
  // A line reads "field=pattern": the part before "=" names the header field and the rest must
  // match its value.
  for (const TLsLine &line : Dico->Lines("NOTIFICATION-ATTACH-HEADER")) {
    TBlock pattern = Dico->LineStringBlock(&line), field, value;
    BlockBeforeChar(pattern, field, '=');
    if (part.HeaderFieldIndex(field.View(), value) < 0 || !BlockMatchPattern(value, pattern)) continue;
    found = line.Score;
    break;
  }
  const auto scan = [&](std::string_view section, TBlock text) {
    if (const TLsLine *line = Dico->ScanBlock(section, text, true)) found = line->Score;
    return found != 0;
  };
  if (found == 0) scan(names, part.NameParam);
  // Parts of 4096 bytes or more aren't decoded for this.
  if (found == 0 && part.BodyLength < shortBody) scan("NOTIFICATION-ATTACH-CONTENT", part.DecodeContent());
  // The names of an archive's members stand behind the colon, parted by commas. They are looked at
  // even after an earlier find, and a match replaces it.
  if (part.Kind == akArchive) {
    TBlock members, member;
    BlockAfterChar(part.ArchiveSummary, ':', false, members);
    while (IsNotEmptyBlock(members)) {
      BlockBeforeChar(members, member, ',');
      const TLsLine *line = Dico->ScanBlock(names, member, true);
      if (!line) continue;
      found = line->Score;
      break;
    }
  }
  // Nothing stops the caller's loop, so among several parts the last with a match counts.
  if (found != 0) NotificationScore = found;
}

/*
 * Turns each mail into a list of the signs found in it, with how often each was found. The
 * constructor lists the lines of the sign sections, and Read walks the same sections in the same
 * order, so that a running number finds the sign of a line. Which sources are large can be told
 * only after the last mail, in a pass of its own.
 */
#include "MailSigns.h"
#include "engine/scoring/message/ParsedMsg.h"
#include <algorithm>
#include <array>
#include <map>

namespace {

/// Behind these stands anybody: two mails from there have nothing in common.
constexpr std::string_view Mailboxes[] = {"gmail.com", "googlemail.com", "yahoo.com", "hotmail.com", "outlook.com",
                                          "aol.com",   "msn.com",        "live.com",  "gmx.de",      "web.de",
                                          "gmx.net",   "mail.com",       "yahoo.fr",  "yahoo.co.uk", "icloud.com"};

std::string SourceOf(const TParsedMsg &message) {
  constexpr int32_t firstLetters = 24;
  const std::string domain = message.FromBox.Domain.Str();
  if (!domain.empty() && std::find(std::begin(Mailboxes), std::end(Mailboxes), domain) == std::end(Mailboxes))
    return domain;
  // Without a telling domain, the first 24 bytes of the subject stand for the sender, so copies of
  // one letter belong together. The quotation mark keeps them apart from domains.
  TBlock subject = message.Subject;
  subject.Len = std::min(subject.Len, firstLetters);
  return "\"" + subject.Str();
}

} // namespace

TMailSigns::TMailSigns(TBlock database) {
  dico_.LoadFromBlock(database);
  for (const std::string name : SignSections)
    for (const TLsLine &line : dico_.Lines(name))
      Signs.push_back({name, dico_.GetLineText(line, false), line.Score, 0});
}

void TMailSigns::Read(const std::string &path, const std::string &bytes, bool unwanted) {
  TParsedMsg message(&dico_);
  message.LoadFromBlock(bytes, true);
  message.ParseWords();
  TLearnedMail &mail = Mails.emplace_back();
  mail.Path = path;
  mail.Source = SourceOf(message);
  mail.Unwanted = unwanted;
  // In the order of SignSections. The last has no words, for its lines are rules, evaluated on the
  // message itself.
  const std::array<const TBlockList *, 4> words = {&message.BodyWords, &message.SubjectWords, &message.NameWords,
                                                   nullptr};
  size_t sign = 0;
  for (size_t i = 0; i < words.size(); ++i) {
    if (words[i]) dico_.MatchSectionByName(SignSections[i], *words[i], message.RecipientBox.Address);
    for (const TLsLine &line : dico_.Lines(SignSections[i])) {
      const TLineCounts counts = dico_.GetLineCounts(line);
      TBlock name;
      // As TLsDico::GetSectionScore counts: what forgave something weighs twice.
      const int32_t count =
          words[i] ? counts.Matches * (counts.ApproxMatches > 0 ? 2 : 1) : message.EvalRuleLine(line, name);
      if (count > 0) {
        mail.Found.push_back({sign, static_cast<float>(count)});
        ++Signs[sign].Uses;
      }
      // Goes on for lines that found nothing too, or later counts would go to the wrong signs.
      ++sign;
    }
  }
}

void TMailSigns::FindLargeSources() {
  constexpr size_t large = 40; // one of so many
  std::map<std::string, size_t> mails;
  for (const TLearnedMail &mail : Mails) ++mails[mail.Source];
  // Of 400 mails, a source with 11 is large, one with 10 is not.
  for (TLearnedMail &mail : Mails) mail.OfMany = mails[mail.Source] * large > Mails.size();
}

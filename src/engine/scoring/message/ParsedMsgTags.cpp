// Signatures that say how the parts of a message go together.
#include "engine/blocks/BlockSearch.h"
#include "engine/hashing/HashCount.h"
#include "engine/scoring/message/ParsedMsg.h"
#include "engine/scoring/message/UrlShape.h"
#include <algorithm>
#include <cstdlib>

namespace {

/// How far one time is from another: "0" the same, "1" to "9" later, "a" to "z" earlier.
char DifferenceLetter(TTime difference) {
  // Less is the first difference that no longer belongs to the step, so the table has to stay in
  // rising order. 45 seconds pass 30 but not 60 and give '4', or 'd' when negative. A full day of
  // 86400 fits no step and gives '9' or 'z'.
  struct TStep {
    TTime Less;
    char Later, Earlier;
  };
  constexpr TStep steps[] = {{1, '0', '0'},   {2, '1', 'a'},     {10, '2', 'b'},     {30, '3', 'c'},    {60, '4', 'd'},
                             {600, '5', 'e'}, {3'600, '6', 'f'}, {21'600, '7', 'g'}, {86'400, '8', 'h'}};
  for (const TStep &step : steps)
    if (std::abs(difference) < step.Less) return difference < 0 ? step.Earlier : step.Later;
  return difference < 0 ? 'z' : '9';
}

/// The same for clocks of 100 nanoseconds; "<" and ">" for less than a second.
char ClockDifferenceLetter(uint64_t a, uint64_t b) {
  constexpr int64_t ticksPerHundredth = 100'000;
  constexpr uint64_t ticksPerSecond = 10'000'000;
  // The unsigned difference wraps when b is the later clock, and the cast turns it into a negative
  // number. Half a second is 5000000 ticks, thus 50 hundredths, and gives '>'.
  const int64_t hundredths = static_cast<int64_t>(a - b) / ticksPerHundredth;
  if (hundredths != 0 && std::abs(hundredths) < 100) return hundredths < 0 ? '<' : '>';
  // From a second on, and below a hundredth, whole seconds are compared. Clocks at 10.9 and 8.2
  // seconds count as 10 and 8, and the difference of 2 gives '2'.
  return DifferenceLetter(static_cast<TTime>(a / ticksPerSecond) - static_cast<TTime>(b / ticksPerSecond));
}

// Ten or more become '+', so a count takes one character whatever its size.
char CountDigit(int32_t count) { return count < 10 ? static_cast<char>('0' + count) : '+'; }

bool IsPicture(const TBlockPart &part) {
  constexpr std::string_view endings[] = {".gif", ".jpg", ".jpeg", ".png"};
  // The file name counts as well, so a picture sent under a general type is still found.
  return part.TypeCode == mtImage || std::any_of(std::begin(endings), std::end(endings), [&](std::string_view ending) {
           return BlockEndByStr(part.FileNameBlock, ending);
         });
}

TBlock UserOf(TBlock address) {
  TBlock user;
  BlockBeforeChar(address, user, '@');
  return user;
}

} // namespace

std::string TParsedMsg::GetDatesAdn() const {
  // A null pointer means that this clock is missing. Of the identifiers of embedded parts the
  // first one alone is compared.
  const TMimeOleId *id = MsgIdInfo.IsOle ? &MsgIdInfo : nullptr, *cid = CidInfos.empty() ? nullptr : &CidInfos.front();
  const TMimeOleBound *bound = BoundInfo.IsOle ? &BoundInfo : nullptr;
  const TThreadIndex *thread = ThreadInfo.Present ? &ThreadInfo : nullptr;
  const TTime date = HeaderDate.UtcTime;
  // One place for each pair of times, and '#' stays where one of the two is missing. The places
  // are fixed, so a new pair must go to the end or rules that know the places would read the wrong
  // one.
  std::string adn(11, '#');
  // Positive when the server's clock is later than the date: 5 seconds give '2'. The other places
  // with the date take the clock from the date instead, so there a later date is positive.
  if (FirstHop) adn[0] = DifferenceLetter(FirstHopDate.UtcTime - date);
  if (id) adn[1] = DifferenceLetter(date - id->UnixTime);
  if (bound) adn[2] = DifferenceLetter(date - bound->UtcTime);
  // Both values are clocks of 100 nanoseconds, so this pair can also show a difference of less
  // than a second.
  if (id && bound) adn[3] = ClockDifferenceLetter(id->FileTime, bound->UtcFileTime);
  if (thread) adn[4] = DifferenceLetter(date - thread->UnixTime);
  if (id && thread) adn[5] = ClockDifferenceLetter(id->FileTime, thread->FileTime);
  if (bound && thread) adn[6] = ClockDifferenceLetter(bound->UtcFileTime, thread->FileTime);
  if (cid) adn[7] = DifferenceLetter(date - cid->UnixTime);
  if (id && cid) adn[8] = ClockDifferenceLetter(id->FileTime, cid->FileTime);
  if (bound && cid) adn[9] = ClockDifferenceLetter(bound->UtcFileTime, cid->FileTime);
  if (thread && cid) adn[10] = ClockDifferenceLetter(thread->FileTime, cid->FileTime);
  return adn;
}

std::string TParsedMsg::GetAdnCounts() const {
  const auto countParts = [this](auto test) {
    return static_cast<int32_t>(
        std::count_if(Mime.Parts.begin(), Mime.Parts.end(), [&](const TBlockPart *part) { return test(*part); }));
  };
  // The order here is the order in the signature. 12 web links and 3 images start it with "H+I3".
  const std::pair<char, int32_t> counts[] = {
      {'H', HttpLinkCount},
      {'I', ImageCount},
      {'C', CidTable.Count()},
      {'P', Mime.GetPartCount()},
      {'R', static_cast<int32_t>(Recipients.size())},
      {'B', countParts([](const TBlockPart &part) { return part.Has(bpBase64); })},
      {'G', countParts(IsPicture)},
      {'Z', countParts([](const TBlockPart &part) { return part.Kind == akArchive; })},
      {'A', AttachmentCount},
  };
  std::string adn;
  for (const auto &[letter, count] : counts) {
    adn += letter;
    adn += CountDigit(count);
  }
  return adn;
}

// ---- tags ----

void TParsedMsg::SetTags() {
  Tags.clear();
  TagBits = 0;
  // Adds the letter to Tags and the bit to TagBits together, so the two agree. A bit of 0 is for
  // tags that exist as a letter only. The order of the calls below is the order of the letters.
  const auto tag = [this](char letter, uint32_t bit, bool holds) {
    if (!holds) return;
    Tags += letter;
    TagBits |= bit;
  };
  const auto anyPart = [this](auto test) {
    return std::any_of(Mime.Parts.begin(), Mime.Parts.end(), [&](const TBlockPart *part) { return test(*part); });
  };
  const auto isNamed = [](const TMailBox &box) { return IsNotEmptyBlock(box.Name); };
  TBlock idDomain;
  BlockAfterChar(MsgIdBlock, '@', false, idDomain);
  // Without this test an identifier without a domain could equal a sender without a user or host.
  const bool hasIdDomain = IsNotEmptyBlock(idDomain);

  tag('E', 0, anyPart([](const TBlockPart &part) {
        return IsNotEmptyBlock(part.ContentId) || IsNotEmptyBlock(part.LocationValue);
      }));
  tag('B', tgBase64, anyPart([](const TBlockPart &part) { return part.Has(bpBase64); }));
  tag('P', tgMultipart, Mime.TypeCode == mtMultipart && !Mime.Has(bpMimePreamble));
  tag('Q', tgBareFileName, Mime.Has(bpBareFileName));
  tag('8', tgIdZoneTwice, IsIdOffByZoneTwice());
  tag('6', tgIdHoursOff, IsIdOffByHours());
  tag('H', tgHtml, HasHtml);
  tag('D', tgBadDate, HeaderDate.Error);
  tag('F', tgFromScheme, FromScheme > 0);
  tag('N', tgNewsletter, CheckNewsletter());
  tag('A', tgNamedRecipient, std::any_of(Recipients.begin(), Recipients.end(), isNamed));
  // The weight is the sum that ReadReceivedLines took from all header lines, so several weak signs
  // can reach 10 together.
  tag('M', tgMailingList, MailingListWeight >= 10);
  tag('m', tgIdFromMta, IdFromMta);
  tag('U', tgIdNamesUser, hasIdDomain && BlockCompare(idDomain, UserOf(FromBox.Address)));
  tag('u', tgIdNamesHost, hasIdDomain && BlockCompare(idDomain, FromBox.Host));
  tag('G', tgBackground, HtmlContext.Has(THtmlContext::BodyBackground));
  tag('S', tgAnswers, AnswerWeight > 0);
  tag('T', tgNoText, IsEmptyBlock(BodyText));
  tag('f', tgNamesSender, TextNamesSender());
  tag('9', tgSameAgents, IsNotEmptyBlock(UserAgentBlock) && BlockCompare(UserAgentBlock, MailerBlock));
  tag('t', tgIdEndsWithSender, IdEndsWithSender());
  tag('p', tgOwnLinks, AllLinksAreOwn());
  tag('Z', tgIdHoldsDate, IdHoldsDate());
  tag('I', 0, AllImagesAreLinked());
  SetLinkTags();
}

/// The clock of the Message-ID less the date; 0 when there is nothing to compare.
TTime TParsedMsg::IdTimeDifference() const {
  // The result is positive when the clock in the identifier is later than the date. Callers can't
  // tell a missing clock from an exact match, and both ask for a difference well above 0.
  return MsgIdInfo.IsOle && HeaderDate.UtcTime > 0 ? MsgIdInfo.UnixTime - HeaderDate.UtcTime : 0;
}

/// Off by twice the zone: the forger's program took it off where it should have added it.
bool TParsedMsg::IsIdOffByZoneTwice() const {
  constexpr TTime twoHoursNearly = 7'080;
  const TTime difference = IdTimeDifference();
  // The division drops the remainder, so the difference may exceed twice the zone by 1 to 119
  // seconds. In a zone of 7200 seconds these are 14401 to 14519. The first test keeps small
  // differences out, which would fit a zone near zero.
  return std::abs(difference) >= twoHoursNearly && (difference - 2 * HeaderDate.ZoneSeconds - 60) / 60 == 0;
}

bool TParsedMsg::IsIdOffByHours() const {
  constexpr TTime hour = 3'600;
  const TTime difference = std::abs(IdTimeDifference()), rest = difference % hour;
  // A second to either side of a full hour is allowed: 7201 leaves 1 and 7199 leaves 3599, and
  // both hold. Differences of up to a minute are left out, since they would pass as zero hours.
  return difference > 60 && (rest <= 1 || rest == hour - 1);
}

bool TParsedMsg::TextNamesSender() const {
  constexpr int32_t shortWord = 3;
  constexpr uint32_t letters = cbUpper | cbLower | cbLowerAccent;
  if (IsEmptyBlock(BodyText)) return false;
  const auto names = [this](TBlock text) { return IsNotEmptyBlock(text) && BlockContain(BodyText, text); };
  TBlock user;
  BlockBeforeLastChar(FromBox.Address, '@', false, user);
  // A user name of up to three letters is too likely to occur in a text by chance, so it isn't
  // looked for alone.
  if (names(FromBox.Address) || (user.Len > shortWord && names(user))) return true;
  // Takes the name apart into runs of letters. Of "Dr. Anna Weber" the first word is too short,
  // then "Anna" and "Weber" are looked for. Each round takes a word off rest, which ends the loop.
  for (TBlock rest = FromBox.Name, word; IsNotEmptyBlock(rest);) {
    BlockLeftTrimBitClear(rest, letters);
    BlockBeforeBitClear(rest, letters, word);
    if (word.Len > shortWord && names(word)) return true;
  }
  return false;
}

bool TParsedMsg::IdEndsWithSender() const {
  if (IsEmptyBlock(FromBox.Address) || !BlockEndBy(MsgIdBlock, FromBox.Address)) return false;
  // The length can't be negative, because the identifier was just found to end with the address.
  const TBlock before(MsgIdBlock.Ptr, MsgIdBlock.Len - FromBox.Address.Len);
  return before.Len > 0 && !BlockEndByStr(before, ".") && !BlockEndByStr(before, "%");
}

bool TParsedMsg::AllLinksAreOwn() const {
  // Domains are compared without their ending, so a sender at example.org may link to example.com.
  const TBlock own = WithoutEnding(FromBox.Domain);
  // A message without links must not pass as one whose links are all its own. Links has to be set
  // by now, as it isn't tested for null here.
  if (IsEmptyBlock(FromBox.Domain) || Links->Count() == 0) return false;
  for (int32_t i = 0; i < Links->Count(); ++i)
    if (!BlockCompare(WithoutEnding(Links->Get(i)->Url.Domain), own)) return false;
  return true;
}

/// The local time of the date, digit by digit.
bool TParsedMsg::IdHoldsDate() const {
  // In zone 0 local time and UTC have the same digits, so a match there would tell nothing. For 5
  // March 2024, 14:07:09 local time, the text looked for is "20240305140709".
  return IsNotEmptyBlock(MsgIdBlock) && HeaderDate.UtcTime > 0 && HeaderDate.Zone != 0 &&
         BlockContainStr(MsgIdBlock, ttToStr("yyyymmddhhnnss", HeaderDate.UtcTime + HeaderDate.ZoneSeconds));
}

bool TParsedMsg::AllImagesAreLinked() const {
  const TImgList &images = HtmlContext.Images;
  // With no images the loop would find nothing against it, so this case is ruled out first.
  if (LinkDomains.Count() == 0 || images.Count() == 0) return false;
  for (int32_t i = 0; i < images.Count(); ++i) {
    const TBlockUrl &url = images.Get(i)->Url;
    // One image is enough to fail: one that is part of the message, one without a domain, or one
    // whose domain no link leads to.
    if (url.Protocol == upCid || IsEmptyBlock(url.Domain) || !LinkDomains.Exists(url.Domain)) return false;
  }
  return true;
}

// ---- links ----

void TParsedMsg::SetLinkTags() {
  // The value of Protocol is the index, so the letters must follow the order of that enumeration,
  // with one for each value.
  constexpr std::string_view protocols = "UHSFNMLCJ";
  LinkTags = " ";
  // Marks that the links were taken from the plain text and not from the HTML.
  if (Links == &TextContext.Links) LinkTags += '#';
  TBlock senderHost;
  BlockAfterChar(FromBox.Address, '@', false, senderHost);
  for (int32_t i = 0; i < Links->Count(); ++i) {
    const TLink &link = *Links->Get(i);
    LinkTags += protocols[link.Url.Protocol];
    if (IsEmptyBlock(link.Url.Host)) {
      LinkTags += 'h';
    } else {
      if (!BlockBeginByStr(link.Url.Host, "www")) LinkTags += 'w';
      // An empty host of the sender is kept out, as it says nothing about the link. For a sender
      // at example.org a link to the bare host example.org gets "wFa" behind its protocol letter.
      if (IsNotEmptyBlock(senderHost) && BlockBegin(link.Url.Host, senderHost)) LinkTags += 'F';
    }
    const TBlock rest = AfterHost(link.Url);
    if (IsEmptyBlock(rest)) LinkTags += 'a';
    else if (rest.View() == "/") LinkTags += 'b';
    else if (rest.View().starts_with("/?")) LinkTags += 'c';
    // The reader sees the very address that the link leads to.
    if (std::any_of(link.Texts.begin(), link.Texts.end(),
                    [&](TBlock text) { return BlockSameUrl(text, link.Url.Url); }))
      LinkTags += 't';
  }
}

bool TParsedMsg::CheckNewsletter() {
  constexpr int32_t manyDomains = 9, manyUrls = 4;
  // The cheap tests come first, and the text is searched only for a message with web links and a
  // dictionary.
  if (HttpLinkCount == 0 || !Dico || !Dico->ScanBlock("Newsletters", BodyText, true)) return false;
  THashCount domains;
  const auto forEachLink = [this](auto use) {
    // Relies on the order of the protocols, where those up to upHttps are the ones wanted here.
    for (int32_t i = 0; i < Links->Count(); ++i)
      if (Links->Get(i)->Url.Protocol <= upHttps) use(*Links->Get(i));
  };
  forEachLink([&](const TLink &link) { domains.incBlockCount(link.Url.Domain, link.Count); });
  if (domains.Count() == 0) return false;
  // Ten different domains are enough by themselves. With fewer, the links to one domain are
  // counted below.
  if (domains.Count() > manyDomains) return true;
  TBlock domain;
  domains.getSortedBlock(0, domain);
  int32_t urls = 0;
  forEachLink([&](const TLink &link) {
    const bool hasText = link.Texts.Count() > 0 && IsNotEmptyBlock(link.Texts[0]);
    // Links without a text, such as those around a picture, don't count. Three links that occur
    // twice each give 6, which is above the limit of 4.
    if (hasText && BlockCompare(link.Url.Domain, domain)) urls += link.Count;
  });
  return urls > manyUrls;
}

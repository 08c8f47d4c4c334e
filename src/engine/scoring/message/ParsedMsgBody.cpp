// The body of a message: its text, lines, links, pictures and parts.
#include "engine/blocks/BlockSearch.h"
#include "engine/blocks/Md5.h"
#include "engine/scoring/message/ParsedMsg.h"
#include "engine/scoring/message/UrlShape.h"
#include "engine/scoring/mime/ArchiveNames.h"
#include "engine/scoring/reading/DomainFinder.h"
#include "engine/scoring/reading/ParseWords.h"
#include "engine/scoring/words/FilterUtil.h"
#include <algorithm>
#include <cstdio>

namespace {

constexpr int32_t MostUrlShapes = 10;
constexpr int32_t MostLinkDomains = 10;

/// Programs that check mail for viruses leave these under it.
constexpr std::string_view AntiVirusPages[] = {"www.avast.com", "www.avg.com", "www.kaspersky.com",
                                               "www.kaspersky.com.hk"};

// Goes by the order of the protocol values: whatever stands up to upHttps counts as a web link, so
// a new value put before it would count too.
bool IsHttp(const TBlockUrl &url) { return url.Protocol <= upHttps; }

bool IsAntiVirusPage(const TBlockUrl &url) {
  const TBareUrl bare(url.Url);
  return IsHttp(url) && std::any_of(std::begin(AntiVirusPages), std::end(AntiVirusPages), [&](std::string_view page) {
           return BlockCompare(bare.Text, TBareUrl(page).Text);
         });
}

/// "0" to "9", "A" to "Z", "a" to "z" for the kilobytes of a text once it is decoded.
char SizeLetter(int32_t length) {
  // 62 symbols, one per full kilobyte: 10,240 decoded bytes give index 10, "A"; from 63,488 bytes
  // on the index is past the end and the letter is "%".
  constexpr std::string_view symbols = "0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz";
  const auto kilobytes = static_cast<size_t>(BlockUnBase64Len(length) / 1'024);
  return kilobytes < symbols.size() ? symbols[kilobytes] : '%';
}

bool IsBlank(TBlock line) { return IsEmptyBlock(BlockTrim(line)); }

/// "--", "____"
bool IsRule(TBlock line) {
  // The line is a copy of the view, so trimming leaves the caller's line as it was. A single "-"
  // is too short to count, a mixture such as "-_-" does count.
  BlockTrim(line);
  return line.Len > 1 && line.View().find_first_not_of("-_") == std::string_view::npos;
}

void DropBlankEnd(TBlockList &lines) {
  while (lines.Count() > 0 && IsBlank(lines[lines.Count() - 1])) lines.Delete(lines.Count() - 1);
}

} // namespace

void TParsedMsg::ParseBody() {
  // The steps append to lists and add to counters, so a second run on the same message would
  // double them.
  if (BodyParsed) return;
  // The header comes first: CollectLinks searches the subject, and ReadContentIds compares
  // identifiers with HeaderDate.
  ParseHeader();
  BodyParsed = true;
  // The text part has to be read before the HTML part, since it may turn out to be markup and is
  // then handed over to ReadHtmlPart.
  ReadTextPart();
  ReadHtmlPart();
  CollectLinks();
  BuildUrlShapes();
  CollectImages();
  SplitBodyLines();
  CutAntiVirusFooters();
  CleanHtmlSignature();
  // Counted only after the footers are cut, so that the characters of a virus checker's notice
  // don't weigh in.
  GetBlockCharAdn(BodyText, CharCounts, CharCountsAdn);
  FindEdgeLines();
  ParseBodyTokens();
  ChooseBodyCharset();
  AddCharsetToHdr();
  ReadParts();
  ReadContentIds();
  MsgContext.EmptyBody = !Mime.TextPart && !Mime.HtmlPart && !HeaderOnly && Mime.Parts.empty();
  CollectUnsub();
  GetAdnFromBlock(46, BodyText, TextAdn);
  SetTags();
  BlockParsePhones(BodyText, Phones);
  CountsAdn = GetAdnCounts();
  GetAdnFromBlock(44, HtmlContext.Structure.Signature, HtmlAdn);
  for (const TBlock value : HtmlContext.ParamValues)
    TagParamAdn.append(TagParamAdn.empty() ? "" : ",").append(value.View());
  DatesAdn = GetDatesAdn();
  ForgetRuleValues();
}

// ---- texts ----

void TParsedMsg::ReadTextPart() {
  if (!Mime.TextPart) return;
  TBlock text = Mime.GetTextBlock();
  BlockTrim(text);
  BlockAsciiConvert(text);
  // Cut before parsing, so that links and words of quoted answers never reach TextContext.
  RemoveAnswers(text, AnswerWeight);
  PlainText = text.View();
  LsTextParse(PlainText, TextContext, Dico);
  PlainTextBlock = BodyText = BlockTrim(TextContext.Text);
  // Without an HTML part, a text that starts with a tag changes places with it: TextPart becomes
  // null and ReadHtmlPart reads the same part again as markup. What was found in it as plain text
  // stays.
  if (!Mime.HtmlPart && TextContext.StartsWithTag) std::swap(Mime.HtmlPart, Mime.TextPart);
}

void TParsedMsg::ReadHtmlPart() {
  HasHtml = Mime.HtmlPart != nullptr;
  if (!HasHtml) return;
  TBlock html = Mime.GetHtmlBlock();
  BlockTrim(html);
  BlockAsciiConvert(html);
  const TBlock whole = html;
  // RemoveAnswers sets the weight to 0 before it counts, so with an HTML part the weight found in
  // the plain text is replaced. It shortens only the view `html`; `whole` still covers everything.
  AnswersRemoved = RemoveAnswers(html, AnswerWeight);
  HtmlText = html.View();
  LsHtmlparse(HtmlText, HtmlContext, Dico);
  // When nothing readable is left in front of the quoted answers, the markup is parsed again in
  // full, so that the message isn't taken for an empty one. AnswersRemoved stays true.
  if (IsBlank(HtmlContext.Text) && AnswersRemoved) {
    HtmlText = whole.View();
    LsHtmlparse(HtmlText, HtmlContext, Dico);
  }
  // From here on the HTML text stands for the body, even if ReadTextPart has already set BodyText.
  HtmlTextBlock = BodyText = HtmlContext.Text;
}

void TParsedMsg::SplitBodyLines() {
  BlockRightTrimChars(BodyText, " \t");
  for (TBlock rest = BodyText, line; IsNotEmptyBlock(rest);) {
    BlockFirstLine(rest, line);
    const bool isBlank = IsBlank(line);
    if (!isBlank) ++TextLineCount;
    // Blank lines are dropped at the beginning but kept between others: a blank line, "Hi", a
    // blank line and "Bob" give three BodyLines and a TextLineCount of 2. That count isn't lowered
    // when footers are cut later.
    if (!isBlank || BodyLines.Count() > 0) BodyLines.AddBlock(line, true, false);
  }
  DropBlankEnd(BodyLines);
}

/// The line where a footer begins among the last ones, -1 without one.
int32_t TParsedMsg::FindAntiVirusFooter() const {
  constexpr int32_t mostLines = 8;
  bool seenVirus = false;
  // Going upwards, `seenVirus` tells whether the word stands in this line or below it. A line of
  // dashes therefore counts only with such a notice at or under it, and an ordinary signature is
  // left alone.
  for (int32_t i = BodyLines.Count() - 1; i >= std::max(0, BodyLines.Count() - mostLines); --i) {
    const TBlock line = BodyLines[i];
    seenVirus = seenVirus || BlockContainStr(line, "virus");
    const bool begins =
        BlockBeginByStr(line, "--") || BlockBeginByStr(line, "__") || BlockBeginByStr(line, "No virus found");
    if (begins && seenVirus) return i;
  }
  return -1;
}

void TParsedMsg::CutAntiVirusFooters() {
  // Repeated because several checkers may have left footers one under the other. Each turn removes
  // at least one line, which ends the loop, and a text of a single line is never cut.
  while (BodyLines.Count() > 1) {
    const int32_t footer = FindAntiVirusFooter();
    if (footer < 0) return;
    while (BodyLines.Count() > footer) BodyLines.Delete(BodyLines.Count() - 1);
    DropBlankEnd(BodyLines);
    // One line of dashes right above the footer belongs to it and goes as well.
    if (BodyLines.Count() > 0 && IsRule(BodyLines[BodyLines.Count() - 1])) BodyLines.Delete(BodyLines.Count() - 1);
    DropBlankEnd(BodyLines);
    const TBlock last = BodyLines.Count() > 0 ? BodyLines[BodyLines.Count() - 1] : TBlock(BodyText.Ptr, 0);
    // The lines are views of BodyText, so the end of the last one left gives its new length. If
    // none is left, the length becomes 0.
    BodyText.Len = static_cast<int32_t>(last.Ptr + last.Len - BodyText.Ptr);
  }
}

/// Takes out of the signature of the markup what checkers for viruses add.
void TParsedMsg::CleanHtmlSignature() {
  const TLsSection *section = Dico ? Dico->SectionByName("AntiVirusAdnHtml") : nullptr;
  if (!section || section->Kind != TSectionKind::Patterns) return;
  const TRegexSet &patterns = Dico->Base()->Patterns(*section);
  std::string &signature = HtmlContext.Structure.Signature;
  for (bool found = true; found && !signature.empty();) {
    // After a cut the set is asked again, because the pieces now joined may match another pattern.
    found = patterns.ForEachPossible(signature, [&](size_t number) {
      TRegExpr pattern(patterns[number]);
      // Only the first group is taken out, the rest of the match serves as context. An empty group
      // must count as not found, or the outer loop would go on without removing anything.
      // Positions count from 1.
      if (!pattern.Exec(signature) || pattern.MatchPos(1) <= 0 || pattern.MatchLen(1) <= 0) return false;
      signature.erase(static_cast<size_t>(pattern.MatchPos(1) - 1), static_cast<size_t>(pattern.MatchLen(1)));
      return true;
    });
  }
}

/// The scoring run may write into the text, these lines stay as they came.
void TParsedMsg::FindEdgeLines() {
  for (int32_t i = 0; i < BodyLines.Count() && IsEmptyBlock(FirstLine); ++i)
    if (!IsBlank(BodyLines[i])) FirstLine = Keep(BodyLines[i].Str());
  // From the end, the first line with text becomes LastLine and the next one PrevLastLine, which
  // ends the loop. In a text of one line PrevLastLine stays empty.
  for (int32_t i = BodyLines.Count() - 1; i >= 0 && IsEmptyBlock(PrevLastLine); --i)
    if (!IsBlank(BodyLines[i])) (IsEmptyBlock(LastLine) ? LastLine : PrevLastLine) = Keep(BodyLines[i].Str());
}

void TParsedMsg::ParseBodyTokens() {
  constexpr int32_t mostLines = 31;
  constexpr uint32_t kept = cbLower | cbUpper | cbDigit;
  TBlockList run;
  // Collects the names of neighbouring lines like "Name: value", as filled-in forms have them. A
  // run counts only if it is long enough, so that a single line with a colon gives no token.
  const auto take = [&](int32_t least) {
    if (run.Count() >= least) Tokens.AddBlockList(run, false, false);
    run.Clear();
  };
  TBlock name, value;
  for (int32_t i = 0; i < std::min(BodyLines.Count(), mostLines); ++i) {
    const bool isField = BlockParseHeaderLine(BodyLines[i], name, value, true);
    if (isField && IsNotEmptyBlock(name) && IsNotEmptyBlock(value)) run.AddBlock(name, false, true);
    else take(2);
  }
  // A run still open at the last line looked at needs three names instead of two: "Name: A",
  // "City: B" give tokens if "Hello" follows, but none if the text ends there.
  take(3);
  for (int32_t i = 0; i < Tokens.Count(); ++i) {
    // The token is copied before it is changed, since lowering and removing write in place and
    // would otherwise alter the body. "First Name" becomes "firstname".
    TBlock token = Keep(Tokens[i].Str());
    BlockToLowerNoAccent(token);
    BlockRemoveBitClear(token, kept);
    Tokens.SetBlock(i, token);
  }
}

void TParsedMsg::ChooseBodyCharset() {
  BodyCharset = &Mime.Charset;
  // The later call wins: the charset of the part replaces that of the message, and one named in
  // the markup replaces both. A charset that doesn't exist is passed over, and none is merged with
  // itself.
  const auto take = [this](TCharset &charset) {
    if (!charset.Exists() || &charset == BodyCharset) return;
    BodyCharset->AddZoneCounts(charset);
    BodyCharset = &charset;
  };
  if (HasHtml) {
    take(Mime.HtmlPart->Charset);
    take(HtmlContext.Charset);
  } else if (Mime.TextPart) {
    take(Mime.TextPart->Charset);
  }
  HighChars = std::max(HighCharCount(PlainTextBlock), HighCharCount(HtmlTextBlock));
  BodyCharset->ZoneUpdate(BodyText);
  SubjectCharset.ZoneUpdate(Subject);
}

// ---- links and pictures ----

void TParsedMsg::CollectLinks() {
  // The links of the text serve only when the markup has none. Links points into the context, so
  // what is added or deleted below changes that context's own list.
  Links = HtmlContext.Links.Count() > 0 ? &HtmlContext.Links : &TextContext.Links;
  Links->SetDico(Dico);
  for (TBlock rest = Keep(Subject.Str()), domain; IsNotEmptyBlock(rest);) { // finding writes
    BlockHostDomain(rest, Dico, domain);
    if (IsEmptyBlock(domain)) break;
    Links->AddLink(domain, "HttpInSubject");
  }
  // Backwards, because deleting moves the later links up. It comes before the counting, so links
  // to virus checkers appear in no count.
  for (int32_t i = Links->Count() - 1; i >= 0; --i)
    if (IsAntiVirusPage(Links->Get(i)->Url)) Links->Delete(i);
  for (int32_t i = 0; i < Links->Count(); ++i) {
    const TBlockUrl &url = Links->Get(i)->Url;
    ++LinkKindCounts[url.Protocol];
    if (!IsHttp(url)) continue;
    ++HttpLinkCount;
    int32_t index;
    // The limit is tested first, so a full table isn't asked for a new key. A domain already known
    // is skipped here, though its link has been counted in HttpLinkCount.
    if (LinkDomains.Count() >= MostLinkDomains || !LinkDomains.NewKey(url.Domain, index)) continue;
    const TMD5Digest digest = BlockToMD5Digest(url.Domain);
    std::copy(digest.begin(), digest.end(), LinkDomains.GetRecord(index));
  }
  PlainHttpLinkCount = LinkKindCounts[upHttp];
}

void TParsedMsg::BuildUrlShapes() {
  std::string adn;
  // Both lists get one entry per web link, so the same index means the same link and the limit on
  // the first bounds the second too.
  for (int32_t i = 0; i < Links->Count() && UrlAdnList.size() < MostUrlShapes; ++i) {
    const TLink &link = *Links->Get(i);
    if (!IsHttp(link.Url)) continue;
    GetAdnFromUrl(link.Url, Dico, adn);
    UrlAdnList.push_back(adn);
    for (const std::string_view ending : {".htm", ".html"})
      if (BlockEndByStr(link.Url.Url, ending))
        adn.replace(adn.size() - std::min(adn.size(), ending.size()), std::string::npos, ending);
    adn += ':';
    adn += NamedLetter("AdnUrlText", link.Texts.Count() > 0 ? link.Texts[0] : TBlock());
    adn += NamedLetter("AdnUrlTextBefore", link.TextBefore);
    UrlAdn2List.push_back(adn);
  }
}

void TParsedMsg::CollectImages() {
  ImageCount = HtmlContext.ImageCount;
  for (int32_t i = 0; i < HtmlContext.Images.Count(); ++i) {
    const TImg &image = *HtmlContext.Images.Get(i);
    // ReadParts adds the identifiers of the parts to the same table, and ReadContentIds then
    // evaluates them together.
    if (image.Url.Protocol == upCid) CidTable.Insert(image.Url.FileName, 0);
    if (!image.Url.IsWeb() || !image.Link.IsWeb() || IsEmptyBlock(image.Url.FileName)) continue;
    const bool sameDomain = BlockCompare(WithoutEnding(image.Url.Domain), WithoutEnding(image.Link.Domain));
    // A picture "logo.gif" that leads to "index.php" with a query on the same domain gives
    // "=logo.gif:index.php?"; with another domain it begins with "!".
    std::string text = sameDomain ? "=" : "!";
    text.append(image.Url.FileName.View()).append(":").append(image.Link.FileName.View());
    if (IsNotEmptyBlock(image.Link.Query)) text += '?';
    ImgLinkList.push_back(std::move(text));
  }
}

// ---- parts ----

void TParsedMsg::ReadParts() {
  // One letter for each content type comes first, then two for each part, its type and its size:
  // two types and one part make four characters.
  for (const TBlock type : Mime.ContentTypes) PartsAdn += NamedLetter("HdrAdnContentType", type);
  SizeAdn = SizeLetter(Mime.BodyLength);
  for (TBlockPart *part : Mime.Parts) {
    if (IsNotEmptyBlock(part->FileNameBlock)) ReadFilePart(*part);
    if (IsNotEmptyBlock(part->ContentId)) ReadIdentifiedPart(*part);
    PartsAdn += NamedLetter("HdrAdnContentType", part->MimeType);
    PartsAdn += SizeLetter(part->BodyLength);
  }
}

void TParsedMsg::ReadFilePart(TBlockPart &part) {
  std::string adn;
  GetAdnFromBlock(76, part.FileNameBlock, adn);
  FileNameAdnList.push_back(adn);
  GetAdnFromAttach(part, adn);
  if (!adn.empty()) AttachAdnList.push_back(adn);
  // Pictures aren't counted, whether their declared type says so or an image kind was recognised
  // in them.
  if (part.Has(bpAttachment) && part.TypeCode != mtImage && part.ImageKind.empty()) ++AttachmentCount;
  parseZipPart(part);
}

void TParsedMsg::ReadIdentifiedPart(TBlockPart &part) {
  // Entered before the test below, so identifiers of parts that are no pictures, or only
  // backgrounds, are still evaluated by ReadContentIds.
  CidTable.Insert(part.ContentId, 0);
  if (part.ImageKind.empty() || HtmlContext.Backgrounds.Exists(part.ContentId)) return;
  char size[32];
  // At least three digits each, so 20 by 300 is written "020x300"; larger numbers keep all their
  // digits.
  std::snprintf(size, sizeof size, "%.3dx%.3d", part.ImageWidth, part.ImageHeight);
  ImgSizes.append(part.ImageKind).append(size);
  ImgWeights += SizeLetter(part.BodyLength);
}

void TParsedMsg::ReadContentIds() {
  std::string adn;
  TBlock id;
  for (int32_t i = CidTable.First(); i >= 0; CidTable.Next(i)) {
    CidTable.getBlock(i, id);
    GetAdnFromBlock(42, id, adn);
    CidAdnList.push_back(adn);
    TMimeOleId info;
    info.Parse(id, HeaderDate);
    if (info.IsOle) CidInfos.push_back(std::move(info));
  }
}

namespace {

/// Splits the value of "List-Unsubscribe": "<mailto:a@b.example>, <http://...> (comment)".
void SplitUnsubField(TBlock rest, TBlockList &items) {
  for (;;) {
    // Skips the commas between items too, so empty items never get into the list.
    BlockLeftTrimBitSet(rest, cbBlank | cbComma);
    if (IsEmptyBlock(rest)) return;
    TBlock item;
    const char open = *rest.Ptr;
    if (open == '<' || open == '(') {
      OffsetBlock(rest, 1);
      BlockBeforeUnescapedChar(rest, open == '<' ? '>' : ')', '\\', item, true);
    } else {
      BlockBeforeChar(rest, item, ',');
    }
    // A comment in round brackets is read to its end but not kept.
    if (open != '(') items.AddBlock(item, false, true);
  }
}

} // namespace

void TParsedMsg::CollectUnsub() {
  TBlockList fields;
  ReadHeaderFields("List-Unsubscribe", fields);
  for (const TBlock field : fields) SplitUnsubField(field, Unsub);
  // HasHtml alone decides here, unlike in CollectLinks: markup without such links doesn't fall
  // back on those of the text.
  Unsub.AddBlockList(HasHtml ? HtmlContext.UnsubUrls : TextContext.UnsubUrls, false, false);
  UnsubText.AddBlockList(HasHtml ? HtmlContext.UnsubTexts : TextContext.UnsubTexts, false, false);
}

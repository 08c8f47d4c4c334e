// How the message is built and what its HTML hides.
#include "engine/blocks/BlockSearch.h"
#include "engine/scoring/judging/LsMsg.h"
#include <algorithm>

void TlsMsg::CheckMsgStructure() {
  // With the header alone, an empty body or a missing part would prove nothing.
  if (HeaderOnly) return;
  AddScoreIf(MsgContext.EmptyBody, 80, "Empty body");
  AddScoreIf(BlockCompareStr(Mime.MimeType, "multipart/alternative") && Mime.GetPartCount() == 1, 51, "Only one part");
  AddScoreIf(Mime.Has(bpNestedAlternative), 30, "Multipart error");
}

void TlsMsg::CheckHtml() {
  CheckHtmlTags();
  CheckCommentAntiBayes();
}

void TlsMsg::CheckHtmlTags() {
  // True if just one of the two tags was seen. A page with both or with neither is in order.
  const auto lonely = [&](THtmlContext::TFlag start, THtmlContext::TFlag end) {
    return HtmlContext.Has(start) != HtmlContext.Has(end);
  };
  // A cut message, or one whose answers were taken out, may have lost a closing tag that its
  // sender did write.
  if (!Truncated && !AnswersRemoved) {
    AddScoreIf(lonely(THtmlContext::HtmlStart, THtmlContext::HtmlEnd), 20, "incorrect <html> tag");
    AddScoreIf(lonely(THtmlContext::BodyStart, THtmlContext::BodyEnd), 20, "incorrect <body> tag");
  }
  AddScoreIf(HtmlContext.BadTags.Count() >= 20, 100, "Many bad tags");
}

void TlsMsg::CheckImg() {
  CheckImgSizes();
  // At most one of the scores in this block is given. They go from text with a linked first
  // picture, over linked pictures without such text, to pictures without links. An attachment that
  // matched turns them all off, but not the checks of sizes and spam pictures around them.
  if (!AttachmentMatched) {
    const THtmlContext &html = HtmlContext;
    if (html.Has(THtmlContext::TextOutsideLinks)) {
      AddScoreIf(html.FirstImageLinked && (html.TextLines < 2 || html.FirstImageHeight > 200), 50,
                 "Heading clickable img");
    } else if (html.LinkedImages >= 1) {
      SpamState.AddScore(50, "Clickable image only message");
    } else if (html.ImageCount > 0) {
      // Only if every picture is embedded is the message called an embedded one. A single picture
      // from elsewhere gives the other cause.
      if (html.ImageCount != html.CidImages) SpamState.AddScore(50, "image only message");
      else SpamState.AddScore(51, "Embed image only message");
    }
  }
  CheckSpamPictures();
}

void TlsMsg::CheckImgSizes() {
  constexpr std::string_view section = "ImgSize";
  if (!Dico || HtmlContext.ImageSizes.empty()) return;
  // Matches are gathered in the section itself, so what an earlier scan left must go before this
  // one, and the scoring has to follow the scan.
  Dico->ClearMatchCount(section);
  // Each entry is scanned once; how often the size occurred isn't used.
  for (const auto &[size, count] : HtmlContext.ImageSizes) Dico->ScanBlock(section, size, false);
  ScoreSectionLines(section, 0, "img size %s");
}

/// A text with one attached picture on top, which says what the text doesn't.
void TlsMsg::CheckSpamPictures() {
  if (!HtmlContext.FirstImage || !HtmlContext.Has(THtmlContext::TextWritten)) return;
  if (!BlockContainStr(CountsAdn, "H0I1C1P3") && !BlockContainStr(CountsAdn, "H0I0C1P3")) return;
  for (const TBlockPart *part : Mime.Parts) {
    // Parts without an identifier can't be shown by the HTML through one, and names that end in
    // "jpg" are left out.
    if (IsEmptyBlock(part->ContentId) || BlockEndByStr(part->FileNameBlock, "jpg")) continue;
    TBlock rest = part->FileNameBlock, name;
    // Takes the name up to the first dot: "flower.gif" gives "flower", which passes as letters
    // only, while "img01.gif" fails on its digits. All four size limits are exclusive, so a height
    // of 321 to 619 and a width of 201 to 599 count.
    BlockBeforeChar(rest, name, '.');
    AddScoreIf(IsNotEmptyBlock(name) && BlockTestAllBitSet(name, cbLower | cbUpper) && part->ImageHeight > 320 &&
                   part->ImageHeight < 620 && part->ImageWidth > 200 && part->ImageWidth < 600,
               150, "Spam img");
  }
}

void TlsMsg::CheckJavascript() {
  AddScoreIf(Mime.HtmlPart && HtmlContext.Has(THtmlContext::EncodedScript), 50, "$Encoded javascript");
}

void TlsMsg::CheckHtmlContext() {
  if (!Mime.HtmlPart) return;
  if (HtmlContext.InvisibleTexts.Count() > 0 && HtmlContext.InvisibleChars > 0 && !Holds("NoInvisibleWords"))
    SpamState.AddScore(std::min(HtmlContext.InvisibleWords * 10, 50), "$Invisible words");
  // Only the last picture is looked at. The tests below are separate, so an address that holds two
  // of the names scores twice.
  const TBlock picture = HtmlContext.LastImgUrl;
  AddScoreIf(BlockEndByStr(picture, "/re.gif"), 50, "$Unsubscribe image");
  for (std::string_view name : {"/remove.", "/nothanks.", "/nomore.", "/dontmailme."})
    AddScoreIf(BlockContainStr(picture, name), 50, "$Unsubscribe image");
  const int32_t words = HtmlContext.Styles.StyleWords;
  // The score is the number of words itself, from 11 up to 200.
  AddScoreIf(words >= 11, std::min(words, 200), "$Style anomaly");
}

void TlsMsg::CheckHiddenUrl() {
  // The larger count is enough, since the score is the same for one hidden address as for many.
  AddScoreIf(std::max(TextContext.UrlObfuscations, HtmlContext.UrlObfuscations) >= 1, 90, "$Hidden url(s)");
  if (HtmlContext.Has(THtmlContext::LinkHidesUrl) && !Holds("No-hidehrefurl")) SpamState.AddScore(90, "$Hide href url");
}

void TlsMsg::CheckLinkText() {
  MatchSectionScore("LinkWords", HtmlContext.LinkWords, 0, false, "=:%s");
  constexpr std::string_view section = "LinkText";
  if (!Dico || !Links) return;
  // The counts have to be empty before the texts of all links are compared. The section is then
  // scored once for the whole message, not once for each link.
  Dico->ClearMatchCount(section);
  for (int32_t i = 0; i < Links->Count(); ++i)
    for (TBlock text : Links->GetLink(i)->Texts) Dico->CompareStringAll(section, text, false);
  ScoreSectionLines(section, 0, "=:%s");
}

/// Letters of an alphabet that the reader's mail doesn't use.
void TlsMsg::CheckNonLatin() {
  if (!Dico) return;
  constexpr int easternZone = 5, asianZone = 7, foreignZone = 9;
  if (!EasternCharsetsAccepted()) CheckCharset("EasternCharset", easternZone, "Cyrillic text");
  if (!AsianCharsetsAccepted()) CheckCharset("AsianCharset", asianZone, "Asian Text");
  // The two checks below don't tell the alphabets apart, so a reader who accepts either group is
  // spared both.
  if (EasternCharsetsAccepted() || AsianCharsetsAccepted()) return;
  AddScoreIf((BodyCharset && BodyCharset->CheckZone(foreignZone)) || SubjectCharset.CheckZone(foreignZone), 300,
             "Non latin Language");
  // Counts characters and ignores the declared charset, so it also works where none is given. 30
  // are enough.
  AddScoreIf(HighChars > 29, 150, "Too much extended chars");
}

void TlsMsg::CheckCharset(std::string_view section, int zone, std::string_view cause) {
  const TLsLine *line = BodyCharset ? Dico->ScanBlock(section, BodyCharset->Name, true) : nullptr;
  // The subject's charset is searched only if the body's gave no line, so at most one line is
  // added.
  if (!line) line = Dico->ScanBlock(section, SubjectCharset.Name, true);
  if (line) {
    TBlock rest = Dico->LineStringBlock(line), name;
    // The part of the line before '|' serves as the name in the cause.
    BlockBeforeChar(rest, name, '|');
    AddLine(line, name.Str() + " charset");
  }
  // Doesn't depend on the line above: a listed charset that is also of the zone scores for both. A
  // message with any AnswerWeight is spared this part only.
  AddScoreIf(AnswerWeight == 0 && ((BodyCharset && BodyCharset->CheckZone(zone)) || SubjectCharset.CheckZone(zone)),
             200, cause);
}

/// A template whose places nobody filled in.
void TlsMsg::CheckSubst() {
  // A '%' in the name of a charset is what is left of a placeholder, as in "%CHARSET%".
  AddScoreIf((BodyCharset && BlockChrPos(BodyCharset->Name, '%') >= 0) || BlockChrPos(Mime.Charset.Name, '%') >= 0, 100,
             "$Subst charset");
  if (Dico) AddLine(Dico->MatchRegex("SubstRegex", BodyText), "$Subst vars");
}

/*
 * Takes a message apart into a flat list of parts and picks those that hold its text and its HTML.
 * TBlockPart does the splitting and calls back NewPart and FreePart, which lend parts from a pool.
 * The steps of Parse depend on their order: the text parts are found and trimmed before the search
 * for a returned original, and only then may a text prove to be HTML and change places.
 */
#include "engine/scoring/mime/BlockMsg.h"
#include "engine/blocks/BlockSearch.h"

namespace {

constexpr size_t PooledParts = 32;

void TrimContent(TBlockPart *part) {
  constexpr std::string_view blanks("\0\t\n\r ", 5);
  if (!part) return;
  // Content is empty until the part is decoded, so this must come before the trimming.
  part->DecodeContent();
  BlockLeftTrimChars(part->Content, blanks);
  BlockRightTrimChars(part->Content, blanks);
}

} // namespace

// A reused part keeps its old values until its ParseHeader clears them. TBlockPart::Clear leaves
// depth_ alone, so it is set here.
TBlockPart *TBlockMsg::NewPart(int depth) {
  if (free_.empty()) free_.push_back(pool_.emplace_back(std::make_unique<TBlockPart>(this)).get());
  TBlockPart *part = free_.back();
  free_.pop_back();
  part->depth_ = depth;
  return part;
}

void TBlockMsg::FreePart(TBlockPart *part) { free_.push_back(part); }

void TBlockMsg::Clear() {
  Parts.clear();
  Attachments.clear();
  HtmlPart = TextPart = ReturnedPart = nullptr;
  Dsn.Clear();
  ContentTypes.Clear();
  // Shrinking destroys parts, so Parts is emptied before it and free_ is rebuilt from what is
  // left.
  if (pool_.size() > PooledParts) pool_.resize(PooledParts);
  free_.clear();
  for (auto &part : pool_) free_.push_back(part.get());
  TBlockPart::Clear();
}

void TBlockMsg::Parse(TBlock message) {
  if (Has(bpParsed)) return;
  Clear();
  while (message.Len > 0 && message.Ptr[message.Len - 1] == '\0') --message.Len;
  ParseBlock(message);
  // Asked after the parsing because ParseMultiPart changes the code when it finds no parts; the
  // message is then its own part.
  if (TypeCode != mtMultipart) Parts.push_back(this);
  PartLocate();
  if (Profile.ReturnedMail) FindReturnedPart();
  CheckTextIsHtml();
  for (TBlockPart *part : Parts)
    if (part->Flags & (bpAttachment | bpInline)) Attachments.push_back(part);
  ParseReport();
}

template <class TTest> TBlockPart *TBlockMsg::FindPart(TTest test) const {
  for (TBlockPart *part : Parts)
    if (test(*part)) return part;
  return nullptr;
}

void TBlockMsg::PartLocate() {
  FindTextParts();
  TrimContent(TextPart);
  TrimContent(HtmlPart);
  constexpr uint32_t visible = cbLower | cbUpper | cbDigit | cbLess | cbGreater | cbDash;
  // An HTML part without a letter, digit, angle bracket or dash gives way to a text that has
  // content.
  if (TextPart && HtmlPart && IsNotEmptyBlock(TextPart->Content) && IsNotEmptyBlock(HtmlPart->Content) &&
      BlockTestAllBitClear(HtmlPart->Content, visible))
    HtmlPart = nullptr;
}

void TBlockMsg::FindTextParts() {
  auto find = [this](auto test) {
    return FindPart([&test](const TBlockPart &part) { return !part.Has(bpAttachment) && test(part); });
  };
  TextPart = find([](const TBlockPart &part) { return BlockCompareStr(part.MimeType, "text/plain"); });
  HtmlPart = find([](const TBlockPart &part) { return BlockCompareStr(part.MimeType, "text/html"); });
  if (!TextPart)
    TextPart = find([this](const TBlockPart &part) {
      return &part != HtmlPart && (part.TypeCode == mtText || IsEmptyBlock(part.ContentTypeValue));
    });
  // A multipart in which no parts were found has the code mtNone in spite of its Content-Type.
  if (!TextPart && !HtmlPart) TextPart = find([](const TBlockPart &part) { return part.TypeCode == mtNone; });
  if (!TextPart && Parts.size() == 1 && TypeCode == mtOther) TextPart = this;
  if (TextPart || HtmlPart) return;
  TBlockPart *attached = FindPart([](const TBlockPart &part) {
    return part.Has(bpAttachment) && (BlockEndByStr(part.MimeType, "/plain") || BlockEndByStr(part.MimeType, "/html"));
  });
  if (attached) (BlockEndByStr(attached->MimeType, "/html") ? HtmlPart : TextPart) = attached;
}

/// Some servers send back the original as a second part and name it in the text of the first.
void TBlockMsg::FindReturnedPart() {
  // The test of the ending relies on PartLocate having trimmed the Content.
  if (Parts.size() == 2 && Parts[0] == TextPart && BlockEndByStr(TextPart->Content, "<<message.txt>>") &&
      BlockCompareStr(Parts[1]->FileNameBlock, "message.txt"))
    ReturnedPart = Parts[1];
}

/// A text that is HTML in spite of its type.
void TBlockMsg::CheckTextIsHtml() {
  if (!TextPart || HtmlPart) return;
  TBlock body = TextPart->Body;
  BlockLeftTrimRclf(body);
  if (!Profile.ReturnedMail && body.Len > 2 && body.View().starts_with("\xFF\xFE")) Unicode = true;
  // HtmlPart is null here, so the swap leaves the message without a TextPart.
  if (BlockBeginByStr(body, "<html>") || BlockBeginByStr(body, "<!doctype")) std::swap(HtmlPart, TextPart);
}

void TBlockMsg::ParseReport() {
  TBlockPart *report = FindPart(
      [](const TBlockPart &part) { return BlockBeginByStr(part.ContentTypeValue, "message/delivery-status"); });
  if (!report) return;
  Flags |= bpReport;
  Dsn.SetContent(report->DecodeContent());
}

/*
 * Turns a campaign's message into the code of a personal web page and the lines of the grids
 * behind it. The constructor walks through the whole message; on the way Text, Field, Value and
 * Reference write the body and collect the columns and references it needs. Names, GridHeader and
 * AppendLine then build the grids from these, so that page and grids agree.
 */
#include "message/WebCopyPage.h"
#include "message/FieldWalk.h"
#include "message/HtmlCharacters.h"
#include "message/MergeFields.h"
#include "message/MergeTags.h"
#include "shared/Charsets.h"
#include "shared/Html.h"
#include "shared/Strings.h"
#include <algorithm>

TWebCopyPage::TWebCopyPage(TMessageSnapshot campaign, TWebCopyPageType type, const TEmbeddedAddresses &objects)
    : campaign_([&campaign] {
        campaign.WebCopy.reset(); // the page needs no link to itself
        return std::move(campaign);
      }()),
      code_(type), context_(campaign_) {
  context_.Embedded = objects;
  std::string html = HtmlForSending(campaign_, objects);
  AddMetaCharset(html, campaign_.Charset);
  body_ = Text(context_.WithPlaces(ResolveMarkedLinks(html, campaign_), TextForm::Html), false);
}

std::string TWebCopyPage::Bytes(std::string_view text) const { return EncodeHtml(text, context_.CodePage); }

// The page

std::string TWebCopyPage::Text(std::string_view text, bool inString) {
  std::string page;
  WalkFields(
      text, TextForm::Html, [&](std::string_view literal) { page += code_.GetWriteText(Bytes(literal), inString); },
      [&](std::string_view field, FieldPlace place) { page += Field(field, place, inString); });
  return page;
}

std::string TWebCopyPage::Field(std::string_view field, FieldPlace place, bool inString) {
  const std::string name = context_.NameInPlace(DecodeEntities(field));
  const int reference = context_.References.IsRef(name);
  if (reference >= 0 && !IsInAddress(place)) return Reference(reference, name, inString);
  return Value({std::string(field), place, TextForm::Html}, inString);
}

std::string TWebCopyPage::Value(const TMadeValue &value, bool inString) {
  TTemplate made = TTemplate::OfField(value, context_);
  // What is the same for all recipients needs no column and goes into the page as text.
  if (made.IsStatic()) return code_.GetWriteText(Bytes(made.Render(nullptr)), inString);
  std::string name = DecodeEntities(value.Field);
  std::erase_if(name, [](char c) { return c == '$' || static_cast<unsigned char>(c) < ' '; });
  const std::string first =
      code_.FieldName((IsInAddress(value.Place) ? "lnk_" : "") + EncodeToken(name, context_.CodePage));
  std::string column = first;
  const auto isOther = [&](const auto &known) { return known.first == column && !(known.second == value); };
  // Places differ in what they need of one field; and key, address and contents have columns already.
  const auto isOwn = [&] { return column == "md5" || column == "email" || column == "ref_parts"; };
  // One name may stand for one value only, so a further one is numbered: what would be called
  // "email" becomes "email_2", as "email" is the column of the address.
  for (int number = 2; isOwn() || std::ranges::any_of(columns_, isOther); ++number)
    column = first + "_" + std::to_string(number);
  // A field that occurs again in the same way shares its column. Both lists must grow together, as
  // AppendLine gives the values in the order in which Names gives the columns.
  if (std::ranges::none_of(columns_, [&](const auto &known) { return known.first == column; })) {
    columns_.emplace_back(column, value);
    values_.push_back(std::move(made));
  }
  return code_.GetWriteSubstVar(column, inString);
}

std::string TWebCopyPage::Reference(int reference, std::string_view name, bool inString) {
  if (!context_.BeginReference(reference)) return {};
  const auto isKnown = [&](const auto &known) { return known.first == reference; };
  // The first spelling is kept for all places, so that the words tested in the page and those from
  // RefParts rest on the same list.
  if (std::ranges::none_of(references_, isKnown)) references_.emplace_back(reference, name);
  // A copy, since Text below may add to the list while the name is still needed.
  const std::string written = std::ranges::find_if(references_, isKnown)->second;
  std::string page;
  // The content is written for inside a string, as it stands in the code of its condition;
  // `inString` only says where the condition itself stands.
  for (const TContenu &content : context_.References.Reference(reference).Contents)
    page += code_.GetWriteTestRef(ContentToken(written, content.Name, context_.CodePage),
                                  Text(context_.ContentText(content, TextForm::Html), true), inString);
  context_.EndReference();
  return page;
}

std::vector<std::string> TWebCopyPage::Names() const {
  // The key must be first, where the page looks for it, and the order has to be that of the values
  // in AppendLine.
  std::vector<std::string> names{"md5", "email"};
  for (const auto &[name, value] : columns_) names.push_back(name);
  names.emplace_back("ref_parts");
  return names;
}

std::string TWebCopyPage::Page(int lastGrid, const std::string &gone) const {
  const bool isKnown = GetCodepageFromCharset(campaign_.Charset) >= 0;
  return code_.GetWriteInit(lastGrid, Names(), {isKnown ? campaign_.Charset : "UTF-8", gone}) + body_;
}

// The grids

int TWebCopyPage::GridOf(const TRecipient &recipient) { return std::max(0, recipient.RowIndex - 1) / LinesOfGrid; }

std::string TWebCopyPage::GridHeader() const {
  std::string grid = code_.GetGridHeader();
  code_.AppendLine(grid, Names());
  return grid;
}

void TWebCopyPage::AppendLine(const TRecipient &recipient, std::string &grid) const {
  std::vector<std::string> values{context_.WebCopyKeyOf(recipient),
                                  Bytes(TrimView(recipient.Field(context_.EmailColumn)))};
  for (const TTemplate &value : values_) values.push_back(Bytes(value.Render(&recipient)));
  values.push_back(RefParts(context_, references_, recipient));
  // The separator comes before the line, since GridHeader has already written the line of names.
  grid += code_.GetLineSep();
  code_.AppendLine(grid, values);
}

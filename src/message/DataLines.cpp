/*
 * Turns recipients into lines of separated values, for the routing platform or for the relay. The
 * constructor settles the columns once, from the campaign's list and the fields that the built
 * message uses; the header and each recipient's line then walk these columns in the same order.
 * AppendValue gives a value the form that the mode needs, and ReadDataValue turns the routing form
 * back into text.
 */
#include "message/DataLines.h"
#include "base/Utf8.h"
#include "data/ContentKind.h"
#include "message/HtmlCharacters.h"
#include "message/MergeTags.h"
#include "shared/Charsets.h"
#include "shared/MessageProofs.h"
#include "shared/Strings.h"
#include <algorithm>
#include <charconv>
#include <cstdio>

namespace {

constexpr std::string_view WebCopyNumber = "webcopydatanum";

/// What must not be read as anything but itself.
void AppendBytes(std::string &line, std::string_view bytes) {
  constexpr char Digits[] = "0123456789ABCDEF";
  for (const char c : bytes) {
    const auto byte = static_cast<unsigned char>(c);
    if (c == '\\') line += "\\\\";
    else if (c < ' ' || c > '~' || c == '=' || c == '"') (line += '=') += {Digits[byte >> 4], Digits[byte & 15]};
    else line += c;
  }
}

// Without leading zeros, so the length varies and the caller has to end the number with a
// semicolon.
std::string HexadecimalOf(char32_t character) {
  char text[16];
  std::snprintf(text, sizeof text, "%X", static_cast<unsigned>(character));
  return text;
}

} // namespace

// With a column of -1 the value is rendered from the template, otherwise it is read from the
// recipient's row.
struct TDataLines::TColumn {
  std::string name;
  int column = -1;      // of the list
  TTemplate made = {};  // or a value that is made
  bool isWords = false; // the relay puts values into the page as they are
};

TDataLines::TDataLines(const TMessageSnapshot &campaign, const TFieldUsage &usage, char separator)
    : context_(campaign), routing_(campaign.Mode == SendMode::Routing), separator_(separator) {
  AddListColumns(usage);
  AddMadeValues(usage);
  // IsRef gives -1 for a name that no reference bears; it is left out.
  for (const std::string &name : usage.UsedRefs)
    if (const int reference = context_.References.IsRef(name); reference >= 0)
      references_.emplace_back(reference, name);
}

TDataLines::~TDataLines() = default;

void TDataLines::AddListColumns(const TFieldUsage &usage) {
  const auto &columns = context_.Campaign.Columns;
  for (int i = 0; i < static_cast<int>(columns.size()); ++i) {
    const auto &[caption, content] = columns[static_cast<size_t>(i)];
    const bool isKey = content == ContentKind::Md5, isOwn = i == context_.EmailColumn || content == ContentKind::Sent;
    // The address already begins each line, so it gets no second column. For the relay the key
    // goes along even when the message doesn't use it.
    if (isOwn || !((isKey && !routing_) || usage.UsedFields.contains(caption))) continue;
    const bool isWords = !routing_ && context_.Campaign.HasHtml && !IsFreeText(content);
    columns_.push_back({.name = routing_ ? EncodeToken(caption, context_.CodePage)
                                : isKey  ? "md5"
                                         : caption,
                        .column = i,
                        .isWords = isWords});
  }
}

void TDataLines::AddMadeValues(const TFieldUsage &usage) {
  // A copy, since the web copy's number is added to it and taken out again.
  std::map<std::string, TMadeValue, TNameOrder> values = usage.MadeValues;
  if (context_.Campaign.WebCopy) values[std::string(WebCopyNumber)] = {"$webcopydatanum"};
  const auto add = [this](const auto &value) {
    columns_.push_back({value.first, -1, TTemplate::OfField(value.second, context_)});
  };
  // Taken out of the sorted map first, so that it stands before the other made values whatever
  // their names are.
  if (const auto number = values.extract(std::string(WebCopyNumber))) add(std::pair(number.key(), number.mapped()));
  for (const auto &value : values) add(value);
}

std::string TDataLines::GetFirstLine() const {
  std::string line = "Email";
  for (const TColumn &column : columns_) (line += separator_) += column.name;
  if (routing_ && !references_.empty()) (line += separator_) += "Ref_Parts";
  if (!context_.Campaign.LetterId.empty()) (line += separator_) += LetterProof;
  // For routing the captions were encoded one by one as tokens; for the relay the whole line is
  // encoded here.
  return routing_ ? line : EncodeText(line, context_.CodePage);
}

std::string RefParts(const TTemplateContext &context, const TUsedReferences &references, const TRecipient &recipient) {
  std::string parts;
  for (const auto &[reference, name] : references) {
    const bool hasRow = recipient.RowIndex >= 0;
    const TContenu *chosen =
        hasRow ? context.References.IsRefVisible(reference, [&](int column) { return recipient.Field(column); })
               : nullptr;
    // IsRefVisible returns a pointer into these same Contents, so comparing addresses finds the
    // chosen one. Without a row each content is named; with a row for which no rule holds, none
    // is.
    for (const TContenu &content : context.References.Reference(reference).Contents)
      if (!hasRow || chosen == &content)
        parts += (parts.empty() ? "" : " ") + ContentToken(name, content.Name, context.CodePage);
  }
  return parts;
}

void TDataLines::AppendValue(std::string &line, std::string_view value) const {
  bool lost = false;
  const std::string bytes = EncodeText(value, context_.CodePage, &lost);
  // A separator inside a value would begin a new column, so it becomes a blank.
  if (!routing_) return void(line += Replace(bytes, std::string_view(&separator_, 1), " "));
  if (!lost) return AppendBytes(line, bytes);
  // Something doesn't fit the charset, so each character is tried alone and only those that are
  // lost become escapes. The escape goes straight into the line, as AppendBytes would double its
  // backslash. An invalid byte has no character number and is written as bytes.
  for (const char *at = value.data(), *end = at + value.size(); at < end;) {
    const char *start = at;
    const char32_t character = NextCharacter(at, end);
    const std::string one = EncodeText({start, static_cast<size_t>(at - start)}, context_.CodePage, &(lost = false));
    if (lost && character < InvalidByte) line += "\\u" + HexadecimalOf(character) + ";";
    else AppendBytes(line, one);
  }
}

// Replaces what the line held, so a caller can use one string for all recipients.
void TDataLines::Getline(const TRecipient &recipient, std::string &line) const {
  line = TrimView(recipient.Field(context_.EmailColumn));
  for (const TColumn &column : columns_) {
    line += separator_;
    if (!routing_ && column.column == context_.Md5Column) AppendValue(line, context_.KeyWithProof(recipient));
    else if (column.column < 0) AppendValue(line, column.made.Render(&recipient));
    else if (const std::string_view value = recipient.Field(column.column);
             column.isWords && value.find('<') != value.npos)
      AppendValue(line, WordsInHtml(value));
    else AppendValue(line, value);
  }
  if (!references_.empty()) (line += separator_) += RefParts(context_, references_, recipient);
  // Made from the recipient's key too, so it differs between recipients with different keys.
  if (const TMessageSnapshot &letter = context_.Campaign; !letter.LetterId.empty())
    (line += separator_) += ProofOfMessage(letter.LetterId, letter.CompanyKey, context_.Md5Of(recipient));
}

std::string ReadDataValue(std::string_view value, int codePage) {
  // Bytes are collected and decoded together, because a character may take several of them in some
  // charsets.
  std::string text, bytes;
  const auto number = [&](size_t from, size_t length) {
    uint32_t read = 0;
    std::from_chars(value.data() + from, value.data() + from + length, read, 16);
    return read;
  };
  for (size_t at = 0; at < value.size(); ++at) {
    const char next = at + 1 < value.size() ? value[at + 1] : '\0';
    // An equals sign with fewer than two characters behind it stays as it is.
    if (value[at] == '=' && at + 2 < value.size()) {
      bytes += static_cast<char>(number(at + 1, 2));
      at += 2;
    } else if (value[at] == '\\' && next == 'u') {
      const size_t end = std::min(value.find(';', at), value.size());
      text += DecodeText(std::exchange(bytes, {}), codePage);
      AppendCharacter(text, number(at + 2, end - at - 2));
      at = end;
    } else {
      if (value[at] == '\\' && next == '\\') ++at;
      bytes += value[at];
    }
  }
  return text += DecodeText(bytes, codePage);
}

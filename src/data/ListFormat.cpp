/*
 * Turns column definitions into text and back, and works out the format of a list that has none.
 * ReadDefinitions and WriteDefinitions share one block of tab-separated lines, so the order of
 * fields has to agree in both. RecogniseFormat goes from the separator to the quotes, then to the
 * rows, the header and the columns, and each step builds on the one before. For its guesses it
 * reads the first lines with the list parser, perhaps several times with different settings.
 */
#include "data/ListFormat.h"
#include "data/DataContents.h"
#include "data/Folding.h"
#include "data/ListParser.h"
#include "data/TabFields.h"
#include "shared/Charsets.h"
#include "shared/Emails.h"
#include "shared/Loc.h"
#include <algorithm>
#include <charconv>
#include <functional>
#include <iterator>
#include <map>

namespace {

constexpr std::string_view BlockStart = "#TABDEF\t1\t", BlockEnd = "#END";
// The position of a token is the number of its FieldType, for reading and for writing, so both
// have to keep the same order.
constexpr std::string_view TypeTokens[] = {"Str", "Int", "Dec", "Bool", "Date"};

// Digits at the start count, so "12x" gives 12; text without any, or a number too large for an
// int, gives 0.
int NumberOf(std::string_view text) {
  int number = 0;
  std::from_chars(text.data(), text.data() + text.size(), number);
  return number;
}

// Gives at least one part, and keeps empty ones: "a;;b" gives three, and an empty text gives one
// empty part.
std::vector<std::string> SplitText(std::string_view text, char separator) {
  std::vector<std::string> parts;
  for (size_t stop; (stop = text.find(separator)) != std::string_view::npos; text.remove_prefix(stop + 1))
    parts.emplace_back(text.substr(0, stop));
  parts.emplace_back(text);
  return parts;
}

/// Cuts the next line off.
std::string_view TakeLine(std::string_view &text) {
  const size_t stop = text.find('\n');
  std::string_view line = text.substr(0, stop);
  text.remove_prefix(stop == std::string_view::npos ? text.size() : stop + 1);
  if (line.ends_with('\r')) line.remove_suffix(1);
  return line;
}

// A tab or line break within a caption or value would start a new field or line of the block.
std::string InOneField(std::string_view text) {
  std::string result(text);
  for (char &c : result)
    if (c == '\t' || c == '\r' || c == '\n') c = ' ';
  return result;
}

// Takes the fields in the order in which WriteDefinitions puts them. An unknown type token leaves
// the type that a new column has.
TFieldDef ReadColumn(std::string_view line) {
  TFieldDef column;
  column.FName = FieldOfLine(line, 0);
  const auto *type = std::find(std::begin(TypeTokens), std::end(TypeTokens), FieldOfLine(line, 1));
  if (type != std::end(TypeTokens)) column.Type = static_cast<FieldType>(type - std::begin(TypeTokens));
  column.Content = static_cast<ContentKind>(NumberOf(FieldOfLine(line, 2)));
  column.ContentOption = static_cast<uint8_t>(NumberOf(FieldOfLine(line, 3)));
  column.MergeOperation = NumberOf(FieldOfLine(line, 4));
  column.MaxLength = NumberOf(FieldOfLine(line, 5));
  column.Width = std::clamp(NumberOf(FieldOfLine(line, 6)), 0, 4000);
  // Places are written from 1 on, so 3 is read as 2, and a field without a number gives -1, which
  // WriteDefinitions takes for no place.
  column.Place = NumberOf(FieldOfLine(line, 8)) - 1;
  // Splitting an empty field would give a list with one empty value instead of none.
  if (const std::string_view values = FieldOfLine(line, 7); !values.empty()) column.ValueList = SplitText(values, '|');
  return column;
}

using TRows = std::vector<std::vector<std::string>>;

/// As the parser reads them, without empty ones.
TRows RowsOf(const TFirstLines &lines, char separator, Quotes quotes) {
  // The lines are joined again because a quoted field can go on over several of them. The parser
  // works within this buffer and returns the new length; what it leaves has tabs between its
  // fields, whatever the separator was.
  std::string text;
  for (const std::string &line : lines) text += line + "\n";
  TListFormat format;
  format.Separator = separator;
  format.Quoted = quotes;
  size_t taken = 0;
  text.resize(TListParser(format).Parse(text.data(), text.size(), true, taken));
  TRows rows;
  for (std::string_view rest = text; !rest.empty();)
    if (const std::string_view line = TakeLine(rest); !line.empty()) rows.push_back(SplitText(line, '\t'));
  return rows;
}

/// Perhaps with a name beside it.
bool MentionsAddress(const std::vector<std::string> &row) {
  return std::any_of(row.begin(), row.end(), [](const std::string &field) {
    const size_t at = field.find('@');
    return at != std::string::npos && field.find('.', at) != std::string::npos;
  });
}

/// How many of the rows have as many fields as most have; 0 when that is one field.
size_t SameFields(const TRows &rows) {
  // Rows of 3, 3, 3 and 1 fields give 3. Rows of a single field don't count, since any wrong
  // separator produces them.
  std::map<size_t, size_t> counts;
  for (const auto &row : rows) ++counts[row.size()];
  size_t most = 0;
  for (const auto &[fields, count] : counts)
    if (fields > 1) most = std::max(most, count);
  return most;
}

// First it looks for a separator that gives all rows the same number of fields and leaves a whole
// address in the last one. If there is none, equal rows alone are enough, and after that a
// majority. The order of the candidates decides between equals, and a tab is the answer when
// nothing fits.
char RecogniseSeparator(const TFirstLines &lines) {
  constexpr char separators[] = {'\t', ';', ','};
  char best = '\t';
  size_t bestCount = 0;
  const auto isOfWholeFields = [&](char separator) { // "a@x.example,vip;b2b" has an address between commas
    const TRows rows = RowsOf(lines, separator, Quotes::Any);
    // The last row is asked, as the first may be a header.
    return !rows.empty() && SameFields(rows) == rows.size() && std::ranges::any_of(rows.back(), IsEmail);
  };
  if (const auto *found = std::ranges::find_if(separators, isOfWholeFields); found != std::end(separators))
    return *found;
  for (const char separator : separators) {
    TRows rows = RowsOf(lines, separator, Quotes::Any);
    if (!rows.empty() && SameFields(rows) == rows.size()) return separator;
    // Reports have titles and totals: the header and the rows of people tell.
    if (!rows.empty())
      rows.erase(std::remove_if(rows.begin() + 1, rows.end(), std::not_fn(MentionsAddress)), rows.end());
    const size_t count = SameFields(rows);
    // More than half of the remaining rows have to agree, and at least two: 3 of 5 will do, 2 of 4
    // won't. A later separator has to beat the best one so far, not just equal it.
    if (count * 2 > rows.size() && count > std::max<size_t>(1, bestCount)) {
      best = separator;
      bestCount = count;
    }
  }
  return best;
}

/// In lists of other programs any field may be quoted. A tab-separated one is taken for such when its header is, or
/// its first row, or each field with a blank.
Quotes RecogniseQuotes(const TFirstLines &lines, char separator) {
  if (separator != '\t') return Quotes::Any;
  // Read without regard to quotes, so that they are still in the fields and can be looked at.
  const TRows rows = RowsOf(lines, separator, Quotes::None);
  // A lone quote is its own first and last character, hence the length.
  const auto isQuoted = [](const std::string &f) { return f.size() > 1 && f.front() == '"' && f.back() == '"'; };
  const auto isPlain = [&](const std::string &field) { return !field.empty() && !isQuoted(field); };
  const bool hasQuotedHeader = !rows.empty() && std::all_of(rows[0].begin(), rows[0].end(), isQuoted);
  // Empty fields don't speak against it, but at least one has to be quoted.
  const bool hasQuotedRow = rows.size() > 1 && std::none_of(rows[1].begin(), rows[1].end(), isPlain) &&
                            std::any_of(rows[1].begin(), rows[1].end(), isQuoted);
  // A single plain field with a blank outweighs all the quoted ones, because a program that quotes
  // texts would have quoted that one as well.
  int quoted = 0, plain = 0; // of those with a blank
  for (size_t i = 1; i < rows.size(); ++i)
    for (const std::string &field : rows[i])
      if (rows[i].size() > 1 && field.find(' ') != field.npos) ++(isQuoted(field) ? quoted : plain); // no "Page 1"
  // An address needs no quotes in a spreadsheet's file, so one that has them shows that fields are
  // quoted without need.
  const bool hasQuotedAddress = std::ranges::any_of(rows, [&](const auto &row) {
    return std::ranges::any_of(row, [&](const auto &f) { return isQuoted(f) && IsEmail(f.substr(1, f.size() - 2)); });
  });
  return hasQuotedHeader || hasQuotedRow || hasQuotedAddress || (quoted && !plain) ? Quotes::Any : Quotes::WhereNeeded;
}

// The comparison gives 1 for a leading minus, and the search starts behind it: "-12" passes, "1-2"
// and "-" don't.
bool IsLinkId(const std::string &text) {
  return !text.empty() && text.find_first_not_of("0123456789", text[0] == '-') == std::string::npos && text != "-";
}

/// Also one with a slip of typing, "anne@x,example": it is somebody, and no caption.
bool HasAddressLike(const std::vector<std::string> &row) {
  return std::any_of(row.begin(), row.end(), [](const std::string &field) {
    const size_t at = field.find('@');
    return at != std::string::npos && at > 0 && at + 1 < field.size() && field[at - 1] != ' ' && field[at + 1] != ' ';
  });
}

// Needs at least one row. Something like an address in the first row settles it before any caption
// is looked up; otherwise a known caption is enough, or an address further down.
bool IsHeaderLine(const TRows &lines) {
  if (HasAddressLike(lines[0])) return false;
  const auto isKnown = [](const std::string &field) { return TDataContents::FromHeader(field) != ContentKind::None; };
  return std::any_of(lines[0].begin(), lines[0].end(), isKnown) ||
         std::any_of(lines.begin() + 1, lines.end(), MentionsAddress);
}

/// A foreign file names its columns; what they mean is known from the names alone.
void NameColumns(std::vector<TFieldDef> &columns, const std::vector<std::string> &captions) {
  // There must be at least as many columns as captions; RecogniseFormat sizes them so.
  for (size_t i = 0; i < captions.size(); ++i) {
    TFieldDef &column = columns[i];
    column.FName = captions[i];
    const ContentKind kind = TDataContents::FromHeader(captions[i]);
    const auto before = columns.begin() + static_cast<std::ptrdiff_t>(i);
    // A meaning goes to the first column that claims it. Addresses are the exception: several
    // columns may hold some until the program's own name decides below.
    const bool isTaken =
        std::any_of(columns.begin(), before, [&](const TFieldDef &other) { return other.Content == kind; });
    if (kind == ContentKind::Email || !isTaken) column.Content = kind;
    if (column.Content == ContentKind::Sent) column.Type = FieldType::Int;
  }
  // The program's own name for the addresses leaves no doubt: other columns that may hold some are free ones.
  const auto isOwnName = [](const TFieldDef &column) {
    return SameCaption(column.FName, TDataContents::NameFromContent(ContentKind::Email));
  };
  if (std::any_of(columns.begin(), columns.end(), isOwnName))
    for (TFieldDef &column : columns)
      if (column.Content == ContentKind::Email && !isOwnName(column)) column.Content = ContentKind::None;
  // Asked after the columns above have lost their meaning. Numbers as captions are taken for links
  // only in a list with addresses; elsewhere they may be anything.
  const bool hasEmail =
      std::any_of(columns.begin(), columns.end(), [](const TFieldDef &c) { return c.Content == ContentKind::Email; });
  for (TFieldDef &column : columns)
    if (hasEmail && column.Content == ContentKind::None && IsLinkId(column.FName)) {
      column.Content = ContentKind::TrackedLink;
      column.Type = FieldType::Bool;
    }
}

// Accents are given up for the Sent column alone, and only when the code page would lose something
// of its caption.
std::string StoredCaption(const TFieldDef &column, int codePage) {
  const std::string caption = column.GetCaption();
  if (codePage == Utf8CodePage || column.Content != ContentKind::Sent) return caption;
  bool lost = false;
  EncodeText(caption, codePage, &lost);
  return lost ? Dessacentue(caption) : caption;
}

} // namespace

// Line breaks, tabs and separators within captions become blanks, so the header has as many fields
// as the list has columns. FitsLines does the same to captions before it compares them.
std::string HeaderText(const TFieldList &fields, char separator, int codePage) {
  std::string header;
  for (const TFieldDef &column : fields) {
    std::string caption = InOneField(StoredCaption(column, codePage));
    std::replace(caption.begin(), caption.end(), separator, ' ');
    // The first column is known by its place in memory, and gets no separator in front.
    header += (&column == &*fields.begin() ? "" : std::string(1, separator)) + caption;
  }
  // The blank keeps such a header from being read as the mark before compressed rows.
  return header == DeflateMark ? " " + header : header; // a column may be called so
}

// The block itself uses tabs, whatever separates the rows. The separator is written as a number, 9
// for a tab or 59 for a semicolon, so it can't upset the line it stands in.
std::string WriteDefinitions(const TFieldList &fields, char separator, unsigned flags, int codePage) {
  std::string text(BlockStart);
  text += std::to_string(static_cast<unsigned char>(separator)) + '\t' + std::to_string(flags) + "\r\n";
  for (const TFieldDef &field : fields) {
    std::string values;
    for (const std::string &value : field.ValueList) values += (values.empty() ? "" : "|") + value;
    text +=
        InOneField(StoredCaption(field, codePage)) + '\t' + std::string(TypeTokens[static_cast<size_t>(field.Type)]);
    for (int number : {static_cast<int>(field.Content), int(field.ContentOption), field.MergeOperation, field.MaxLength,
                       field.Width})
      text += '\t' + std::to_string(number);
    text += '\t' + InOneField(values);
    // Left out when there is no place, and therefore the last field of the line.
    if (field.Place >= 0) text += '\t' + std::to_string(field.Place + 1);
    text += "\r\n";
  }
  text += std::string(BlockEnd) + "\r\n";
  // Encoded as a whole at the end; the captions have been made to fit the code page before.
  return codePage == Utf8CodePage ? text : EncodeText(text, codePage);
}

// Without the end line the block counts as cut off, and the columns read so far are dropped. The
// length is set only on success.
std::optional<TListFormat> ReadDefinitions(std::string_view text, int codePage, size_t &length) {
  if (!text.starts_with(BlockStart)) return std::nullopt;
  std::string_view rest = text;
  const std::string_view head = TakeLine(rest);
  TListFormat format;
  format.Quoted = Quotes::WhereNeeded;
  // With "#TABDEF", "1", "59" and "1" as fields, the separator is a semicolon and the flags are 1.
  // A missing or unreadable number leaves the tab.
  if (const int separator = NumberOf(FieldOfLine(head, 2)); separator > 0)
    format.Separator = static_cast<char>(separator);
  format.Flags = static_cast<unsigned>(NumberOf(FieldOfLine(head, 3)));
  while (!rest.empty()) {
    const std::string_view line = TakeLine(rest);
    if (line == BlockEnd) {
      // Includes the line break after the end mark, so what follows the block starts right there.
      length = text.size() - rest.size();
      return format;
    }
    format.Columns.push_back(ReadColumn(codePage == Utf8CodePage ? DecodeMixed(line) : DecodeText(line, codePage)));
  }
  return std::nullopt;
}

// Cuts at line breaks even within quotes; RowsOf puts the pieces together again.
TFirstLines FirstLines(std::string_view text, int codePage) {
  constexpr size_t enough = 20;
  TFirstLines lines;
  while (!text.empty() && lines.size() < enough) {
    const std::string_view line = TakeLine(text);
    lines.push_back(codePage == Utf8CodePage ? DecodeMixed(line) : DecodeText(line, codePage));
  }
  return lines;
}

// An empty file contradicts nothing. Otherwise the number of fields has to agree, and with a
// header the captions, too, in the same order.
bool FitsLines(const TListFormat &format, const TFirstLines &lines) {
  if (lines.empty()) return true;
  const std::vector<std::string> first = SplitText(lines[0], format.Separator);
  if (first.size() != format.Columns.size()) return false;
  return !(format.Flags & ffHeader) || std::equal(first.begin(), first.end(), format.Columns.begin(),
                                                  [&](const std::string &caption, const TFieldDef &column) {
                                                    std::string written = InOneField(column.GetCaption());
                                                    std::replace(written.begin(), written.end(), format.Separator, ' ');
                                                    return SameCaption(caption, written);
                                                  });
}

// A separator of 0 asks for recognition. Given captions go before those of the header line, but
// don't change whether that line is one.
TListFormat RecogniseFormat(const TFirstLines &lines, char separator, HeaderLine header, std::string_view captions) {
  TListFormat format;
  format.Separator = separator ? separator : RecogniseSeparator(lines);
  format.Quoted = RecogniseQuotes(lines, format.Separator);
  TRows rows = RowsOf(lines, format.Separator, format.Quoted);
  // True for no rows at all as well, so the condition below asks for some.
  const bool eachEndsEmpty =
      std::all_of(rows.begin(), rows.end(), [](const auto &row) { return row.size() > 1 && row.back().empty(); });
  if (format.Quoted == Quotes::Any && !rows.empty() && eachEndsEmpty) {
    format.EndsWithSeparator = true;
    // "name;mail;" would otherwise give three columns, the last one without a name or values.
    for (auto &row : rows) row.pop_back();
  }
  const bool hasHeader =
      !rows.empty() && (header == HeaderLine::Present || (header == HeaderLine::Recognised && IsHeaderLine(rows)));
  if (hasHeader) format.Flags = ffHeader;
  size_t count = 0;
  for (const auto &row : rows) count = std::max(count, row.size());
  std::vector<std::string> names;
  if (!captions.empty()) names = SplitText(captions, format.Separator);
  else if (hasHeader) names = rows[0];
  // The widest row counts, so no value is left without a column, and the names can be more than
  // that.
  format.Columns.resize(std::max(count, names.size()));
  NameColumns(format.Columns, names);
  const std::string word = Loc("qsDTL_ChampStr");
  // Numbered by position, not by how many lack a name: the third column gets 3 even if the first
  // two have captions.
  for (size_t i = 0; i < format.Columns.size(); ++i)
    if (format.Columns[i].FName.empty()) format.Columns[i].FName = word + "_" + std::to_string(i + 1);
  return format;
}

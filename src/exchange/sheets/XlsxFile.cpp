/*
 * Follows the relations inside the archive from "_rels/.rels" to the workbook and on to its texts,
 * styles and visible worksheets, then streams one sheet's cells into a TSheetRows. The constructor
 * finds the paths only. Read takes the styles and the texts before the cells, because a cell holds
 * no more than numbers that point into both. Merged ranges are named behind the rows they affect,
 * so a sheet that has some over several rows is read twice. Each file has its own TXmlEvents
 * handler, which gathers what later steps look up.
 */
#include "exchange/sheets/XlsxFile.h"
#include "base/Errors.h"
#include "data/Folding.h"
#include "shared/Loc.h"
#include "shared/Strings.h"
#include "shared/ValueForms.h"
#include <algorithm>
#include <charconv>
#include <map>

namespace {

/// "../media/x" isn't used by what is read here.
std::string PathFrom(const std::string &folder, std::string_view target) {
  // Names in the archive have no leading slash: "/xl/styles.xml" becomes "xl/styles.xml", while
  // "styles.xml" gets the folder before it.
  return target.starts_with('/') ? std::string(target.substr(1)) : folder + std::string(target);
}

// std::from_chars leaves `number` alone when it fails, so text without a number, or with one too
// large for the type, gives `missing`. What follows the digits is ignored: "2:B5" gives 2.
template <class TNumber> TNumber NumberOf(std::string_view text, TNumber missing = {}) {
  TNumber number = missing;
  std::from_chars(text.data(), text.data() + text.size(), number);
  return number;
}

/// "BC12" is in column 54. -1 without letters.
int ColumnOf(std::string_view cell) {
  // Counted from 0, this is column XFD. The loop tests the limit before it multiplies, so a long
  // row of letters can't overflow an int; the result then stays at `last`.
  constexpr int last = 16'383;
  int column = 0;
  for (const char c : cell) {
    if (c < 'A' || c > 'Z' || column > last) break;
    // For "BC": B gives 2, C gives 2 * 26 + 3 = 55, and the return takes 1 off.
    column = column * 26 + (c - 'A' + 1);
  }
  return std::min(column, last + 1) - 1;
}

/// 12 of "BC12" and of ":BC12".
int RowOf(std::string_view cell) {
  // find_first_of gives npos without digits, and substr would throw on it; with the size instead,
  // the text is empty and the row 0.
  return NumberOf<int>(cell.substr(std::min(cell.find_first_of("0123456789"), cell.size())));
}

/// A cell ends here; what comes behind isn't the format's. Many cells may refer to the same text.
constexpr int LongestCell = 32'767; // letters, of up to four bytes

// `start` is where the current cell's text begins within `text` and mustn't lie behind its end.
// The limit is in bytes, 131,068 of them, so it is cheap to apply to every piece; TTexts::End cuts
// to letters later.
void AddToCell(std::string &text, size_t start, std::string_view more) {
  constexpr size_t most = size_t{4} * LongestCell;
  text += more.substr(0, most - std::min(most, text.size() - start));
}

/// Characters that XML can't hold stand as "_x000D_".
std::string WithoutEscapes(std::string_view text) {
  constexpr size_t length = 7;
  std::string result;
  for (size_t at; (at = text.find("_x")) != std::string_view::npos;) {
    const std::string_view escape = text.substr(at, length);
    int code = 0;
    // The number must reach right up to the closing "_". Codes from 0x80 stay as written, since
    // one char of that value would be no valid UTF-8.
    const bool isEscape =
        escape.size() == length && escape.back() == '_' &&
        std::from_chars(escape.data() + 2, escape.data() + length - 1, code, 16).ptr == escape.data() + length - 1 &&
        code < 0x80;
    result += text.substr(0, at);
    if (isEscape) result += static_cast<char>(code);
    else result += "_x";
    // What was put out isn't searched again: "_x005F_x000D_" gives "_" and then the plain
    // "x000D_", which is how a literal "_x000D_" is written.
    text.remove_prefix(at + (isEscape ? length : 2));
  }
  return result += text;
}

} // namespace

/// What stands beside the cells is kept whole.
struct TPartEvents : TXmlEvents {
  // TZippedXml::Read fails once more than these 64 MiB have been unpacked.
  TPartEvents() { LongestFile = 64 << 20; }
};

/// The targets of a file's relations, by their ids and by the last word of their types.
class TXlsxFile::TRelations : public TPartEvents {
public:
  // emplace keeps the first of several relations with the same id or type.
  std::map<std::string, std::string, std::less<>> ById, ByType;
  explicit TRelations(std::string folder) : folder_(std::move(folder)) {}
  void Start(std::string_view name, const TAttributes &attributes) override {
    if (name != "Relationship") return;
    const std::string_view type = attributes["Type"];
    const std::string file = PathFrom(folder_, attributes["Target"]);
    ById.emplace(attributes["Id"], file);
    // Without a slash rfind gives npos, and adding 1 makes that 0: the whole type is the key.
    ByType.emplace(type.substr(type.rfind('/') + 1), file);
  }
  void End(std::string_view) override {}
  void Text(std::string_view) override {}

private:
  const std::string folder_;
};

/// What a person sees; sheets may be hidden.
class TXlsxFile::TWorkbook : public TPartEvents {
public:
  TWorkbook(TXlsxFile &file, const TRelations &relations) : file_(file), relations_(relations) {}
  void Start(std::string_view name, const TAttributes &attributes) override {
    if (name == "workbookPr") {
      const std::string_view value = attributes["date1904"];
      file_.datesFrom1904_ = value == "1" || value == "true";
    } else if (name == "sheet" && (attributes["state"].empty() || attributes["state"] == "visible")) {
      // This is "r:id", which arrives without its prefix; "sheetId" is another attribute and no
      // key of the relations.
      const auto found = relations_.ById.find(attributes["id"]);
      if (found != relations_.ById.end() && found->second.find("worksheets") != std::string::npos)
        file_.sheets_.push_back({std::string(attributes["name"]), found->second});
    }
  }
  void End(std::string_view) override {}
  void Text(std::string_view) override {}

private:
  TXlsxFile &file_;
  const TRelations &relations_;
};

/// The format of each style that cells have, and whether it strikes them out.
class TXlsxFile::TStyles : public TPartEvents {
public:
  TCellFormats Formats;
  void Start(std::string_view name, const TAttributes &attributes) override {
    // Fonts and "xf" also occur in other parts of the styles, so they are counted only within
    // "fonts" and "cellXfs"; otherwise the indexes would shift. A "strike" without "val" strikes
    // out.
    if (name == "numFmt") Formats.AddCode(NumberOf<int>(attributes["numFmtId"]), attributes["formatCode"]);
    else if (name == "fonts") areFonts_ = true;
    else if (name == "font" && areFonts_) struckFonts_.push_back(false);
    else if (name == "strike" && areFonts_ && !struckFonts_.empty())
      struckFonts_.back() = attributes["val"] != "0" && attributes["val"] != "false";
    else if (name == "cellXfs") areCells_ = true;
    else if (name == "xf" && areCells_) {
      const auto font = NumberOf<size_t>(attributes["fontId"]);
      // Formats and struck_ grow by one for each "xf", so a cell's style number fits both. The
      // font is looked up here, which needs "fonts" to stand before "cellXfs".
      Formats.AddStyle(NumberOf<int>(attributes["numFmtId"]));
      struck_.push_back(font < struckFonts_.size() && struckFonts_[font]);
    }
  }
  void End(std::string_view name) override {
    if (name == "cellXfs") areCells_ = false;
    else if (name == "fonts") areFonts_ = false;
  }
  void Text(std::string_view) override {}
  bool IsStruck(size_t style) const { return style < struck_.size() && struck_[style]; }

private:
  std::vector<bool> struckFonts_, struck_;
  bool areFonts_ = false, areCells_ = false;
};

/// The texts of the cells by number, one behind the other.
class TXlsxFile::TTexts : public TXmlEvents {
public:
  // With ends_ = {3, 8}, text 1 is the bytes from 3 up to 8. The view points into text_ and holds
  // only until that changes. An index out of range gives an empty text.
  std::string_view operator[](size_t index) const {
    if (index >= ends_.size()) return {};
    const size_t start = index ? ends_[index - 1] : 0;
    return std::string_view(text_).substr(start, ends_[index] - start);
  }
  void Start(std::string_view name, const TAttributes &) override {
    isText_ = name == "t" && !isPhonetic_;
    if (name == "rPh") isPhonetic_ = true; // how to say it
  }
  void End(std::string_view name) override {
    isText_ = false;
    if (name == "rPh") isPhonetic_ = false;
    if (name != "si") return;
    // A text may consist of several "t" with formats of their own; all that came since the last
    // end belongs to this one. An empty "si" gets its end too, or later numbers would be off.
    const size_t start = ends_.empty() ? 0 : ends_.back();
    if (text_.find("_x", start) != std::string::npos)
      text_.replace(start, std::string::npos, WithoutEscapes(std::string_view(text_).substr(start)));
    // Bytes are never fewer than letters, so only texts with more bytes than this need their
    // letters counted.
    if (text_.size() - start > LongestCell)
      text_.resize(start + Characters(std::string_view(text_).substr(start), 0, LongestCell).size());
    TSheetRows::CheckSize(text_.size());
    ends_.push_back(text_.size());
  }
  void Text(std::string_view text) override {
    if (isText_) AddToCell(text_, ends_.empty() ? 0 : ends_.back(), text);
  }

private:
  std::string text_;
  std::vector<size_t> ends_;
  bool isText_ = false, isPhonetic_ = false;
};

/// Their merged cells stand behind the rows.
class TXlsxFile::TCells : public TXmlEvents {
public:
  struct TMerged {
    int Row, Column, Last;
  };
  std::vector<TMerged> Merged; // over several rows

  TCells(TSheetRows &rows, const TTexts &texts, TStyles &styles, bool from1904)
      : rows_(rows), texts_(texts), styles_(styles), from1904_(from1904) {}

  void Start(std::string_view name, const TAttributes &attributes) override {
    if (name == "row") {
      column_ = -1;
      // A row without a number follows the last one. Rows count from 1, and the cap of 1,048,576
      // also keeps `row_ + 1` from overflowing.
      rows_.StartRow(row_ = std::min(NumberOf<int>(attributes["r"], row_ + 1), 1 << 20));
      isHidden_ = attributes["hidden"] == "1" || attributes["hidden"] == "true";
    } else if (name == "c") {
      const int column = ColumnOf(attributes["r"]);
      // Cells without a place follow one another; column_ starts each row at -1, so the first gets
      // 0.
      column_ = column < 0 ? column_ + 1 : column;
      const std::string_view type = attributes["t"];
      // "str" must be told apart here, as its first letter is that of "s", a shared text.
      type_ = type.empty() || type == "n" ? 'n' : type == "inlineStr" || type == "str" ? 't' : type[0];
      style_ = NumberOf<size_t>(attributes["s"]);
      value_.clear();
      hasFormula_ = false;
    } else if (name == "f") {
      hasFormula_ = true;
    } else if (name == "rPh") {
      isPhonetic_ = true;
    } else if (name == "mergeCell") {
      const std::string_view cells = attributes["ref"];
      // For "B2:B5" the rows are 2 and 5 and the column is 1. A range without a colon gives 0 as
      // its last row and is passed over, as are ranges within one row.
      const int first = RowOf(cells), last = RowOf(cells.substr(std::min(cells.find(':'), cells.size())));
      if (first < last) Merged.push_back({first, ColumnOf(cells), last});
    }
    // Text within "f" is the formula itself and isn't taken.
    takes_ = name == "v" || (name == "t" && !isPhonetic_);
  }
  void End(std::string_view name) override {
    takes_ = false;
    if (name == "c") TakeCell();
    else if (name == "rPh") isPhonetic_ = false;
    else if (name == "row") EndRow();
    else if (name == "mergeCells") IsDone = true;
  }
  void Text(std::string_view text) override {
    if (takes_) AddToCell(value_, 0, text);
  }

private:
  void EndRow() {
    rows_.LeaveOut(isHidden_);
    // A false answer from EndRow ends the parsing through IsDone.
    IsDone = !rows_.EndRow(BytesRead, BytesTotal);
  }

  void TakeCell() {
    if (value_.empty()) { // a calculated text may be empty
      if (hasFormula_ && type_ == 'n' && !isHidden_) rows_.NoteMissingResult(column_);
      return;
    }
    rows_.SetStruck(styles_.IsStruck(style_));
    switch (type_) {
    // An unreadable number becomes SIZE_MAX, for which TTexts gives an empty text rather than text
    // 0.
    case 's': return rows_.Cell(column_, texts_[NumberOf<size_t>(value_, SIZE_MAX)]);
    case 't': return rows_.Cell(column_, value_.find("_x") == std::string::npos ? value_ : WithoutEscapes(value_));
    case 'b': return rows_.Cell(column_, TruthWord(value_ == "1"));
    case 'd': return rows_.Cell(column_, value_);
    case 'e': return; // "#N/A" is no value
    default: break;
    }
    double number = 0;
    const auto [end, error] = std::from_chars(value_.data(), value_.data() + value_.size(), number);
    // Only a value that is a number to its last character gets a format; the rest is passed on as
    // written.
    if (error != std::errc() || end != value_.data() + value_.size()) return rows_.Cell(column_, value_);
    rows_.Cell(column_, styles_.Formats.OfStyle(style_).Text(number, from1904_));
  }

  TSheetRows &rows_;
  const TTexts &texts_;
  TStyles &styles_;
  const bool from1904_;
  std::string value_;
  size_t style_ = 0;
  int row_ = 0, column_ = -1;
  char type_ = 'n';
  bool takes_ = false, isPhonetic_ = false, isHidden_ = false, hasFormula_ = false;
};

TXlsxFile::TXlsxFile(const std::string &path) : archive_(path) {
  // "xl/workbook.xml" gives "xl/", a file without a folder gives "".
  const auto folderOf = [](const std::string &file) { return file.substr(0, file.rfind('/') + 1); };
  TRelations package("");
  archive_.Read("_rels/.rels", package);
  const std::string workbook = package.ByType["officeDocument"], folder = folderOf(workbook);
  TRelations relations(folder);
  // The relations of "xl/workbook.xml" stand in "xl/_rels/workbook.xml.rels".
  archive_.Read(folder + "_rels/" + workbook.substr(folder.size()) + ".rels", relations);
  // operator[] gives an empty path when there is no such relation, and Read then skips that file.
  textsFile_ = relations.ByType["sharedStrings"];
  stylesFile_ = relations.ByType["styles"];
  TWorkbook events(*this, relations);
  archive_.Read(workbook, events);
}

std::vector<std::string> TXlsxFile::Tables() {
  std::vector<std::string> names;
  for (const TSheet &sheet : sheets_) names.push_back(sheet.Name);
  return names;
}

void TXlsxFile::Read(const std::string &table, TSheetRows &rows) {
  const auto sheet = std::find_if(sheets_.begin(), sheets_.end(), [&](const TSheet &s) { return s.Name == table; });
  if (sheet == sheets_.end()) return;
  const auto readCells = [&](TCells &cells) {
    archive_.Read(sheet->File, cells, [&] { return rows.WantsMore(cells.BytesRead, cells.BytesTotal); });
  };
  TStyles styles;
  if (!stylesFile_.empty()) archive_.Read(stylesFile_, styles);
  if (!texts_) {
    const auto texts = std::make_shared<TTexts>();
    if (!textsFile_.empty()) archive_.Read(textsFile_, *texts, [&] { return rows.WantsMore(); });
    // Set only after the reading succeeded: if it throws, texts_ stays null and the next call
    // starts anew.
    texts_ = texts;
  }
  // The first pass fills `rows` before the merged ranges are known. The second starts from this
  // copy, so that nothing is taken twice.
  const TSheetRows before = rows;
  TCells cells(rows, *texts_, styles, datesFrom1904_);
  readCells(cells);
  if (cells.Merged.empty()) return;
  rows = before;
  for (const auto &[row, column, last] : cells.Merged) rows.Merge(row, column, last);
  // A new handler is needed, as IsDone is already set in the first and would make the parser stop
  // at once.
  TCells again(rows, *texts_, styles, datesFrom1904_);
  readCells(again);
}

#include "exchange/sheets/OdsFile.h"
#include "base/Errors.h"
#include "shared/Loc.h"
#include <algorithm>
#include <charconv>
#include <set>
#include <utility>

namespace {

int CountOf(std::string_view text) {
  int count = 1;
  std::from_chars(text.data(), text.data() + text.size(), count);
  return std::max(count, 1);
}

} // namespace

/// Of the sheets that aren't hidden.
class TOdsFile::TNames : public TXmlEvents {
public:
  std::vector<std::string> Names;
  void Start(std::string_view name, const TAttributes &attributes) override {
    if (name == "style") style_ = attributes["name"];
    else if (name == "table-properties" && attributes["display"] == "false") hidden_.insert(style_);
    else if (name == "table" && !hidden_.contains(attributes["style-name"])) Names.emplace_back(attributes["name"]);
  }
  void End(std::string_view) override {}
  void Text(std::string_view) override {}

private:
  std::string style_;
  std::set<std::string, std::less<>> hidden_;
};

/// Of one sheet.
class TOdsFile::TCells : public TXmlEvents {
public:
  TCells(std::string table, TSheetRows &rows) : table_(std::move(table)), rows_(rows) {}

  void Start(std::string_view name, const TAttributes &attributes) override {
    if (name == "table") isTable_ = attributes["name"] == table_;
    if (!isTable_) return;
    if (name == "table-row") {
      cells_.clear();
      column_ = 0;
      times_ = CountOf(attributes["number-rows-repeated"]);
      isHidden_ = !attributes["visibility"].empty() && attributes["visibility"] != "visible";
    } else if (name == "table-cell" || name == "covered-table-cell") {
      text_.clear();
      width_ = CountOf(attributes["number-columns-repeated"]);
      hasFormula_ = !attributes["formula"].empty();
      const std::string_view text = attributes["string-value"];
      isError_ = hasFormula_ && text.data() && text.empty(); // it is there, and says nothing
      hasValue_ =
          !attributes["value"].empty() || !attributes["date-value"].empty() || !attributes["time-value"].empty();
      paragraphs_ = 0;
    } else if (name == "annotation") { // what somebody has noted about the cell
      ++notes_;
    } else if (name == "p" && !notes_) {
      if (paragraphs_++) text_ += '\n';
      isText_ = true;
    } else if (name == "s" && isText_) {
      text_.append(std::min<size_t>(CountOf(attributes["c"]), LongestCell), ' ');
    } else if ((name == "tab" || name == "line-break") && isText_) {
      text_ += name == "tab" ? '\t' : '\n';
    }
  }
  void End(std::string_view name) override {
    if (!isTable_) return;
    if (name == "annotation") --notes_;
    else if (name == "p") isText_ = false;
    else if (name == "table-cell" || name == "covered-table-cell") EndCell();
    else if (name == "table-row") EndRow();
    else if (name == "table") IsDone = true;
  }
  void Text(std::string_view text) override {
    if (isText_ && !notes_) text_ += text.substr(0, LongestCell - std::min(LongestCell, text_.size()));
  }

private:
  static constexpr size_t LongestCell = 4 * 32'767;
  static constexpr int ColumnCount = 16'384;

  void EndCell() {
    if (!paragraphs_ && hasValue_) throw ETovarelle(Loc("qsSheetWithoutTexts")); // 1035 may be the postcode 01035
    if (hasFormula_ && !paragraphs_ && !isHidden_) rows_.LacksResult(column_);   // a calculated text may be empty
    const int end = std::min(column_ + std::min(width_, ColumnCount), ColumnCount);
    if (!text_.empty() && !isError_) cells_.push_back({column_, end, text_}); // "#N/A" is no value
    column_ = end;
  }
  void EndRow() {
    const int times = cells_.empty() ? 1 : times_; // a sheet ends with a million empty rows
    for (int i = 0; i < times && !IsDone; ++i) {
      for (const auto &[column, end, text] : cells_)
        for (int next = column; next < end; ++next) rows_.Cell(next, text);
      if (isHidden_) rows_.HideRow();
      IsDone = !rows_.EndRow(BytesRead, BytesTotal);
    }
  }

  const std::string table_;
  TSheetRows &rows_;
  struct TCell {
    int Column, End; // equal ones up to there
    std::string Text;
  };
  std::vector<TCell> cells_; // of the present row
  std::string text_;
  int column_ = 0, width_ = 1, times_ = 1, paragraphs_ = 0, notes_ = 0;
  bool isTable_ = false, isText_ = false, isHidden_ = false, hasFormula_ = false, isError_ = false, hasValue_ = false;
};

std::vector<std::string> TOdsFile::Tables() {
  TNames names;
  archive_.Read("content.xml", names);
  return names.Names;
}

void TOdsFile::Read(const std::string &table, TSheetRows &rows) {
  TCells cells(table, rows);
  archive_.Read("content.xml", cells);
}

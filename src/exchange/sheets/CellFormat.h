// How a spreadsheet shows a number: "0000#" makes 01234 of 1234, "dd/mm/yyyy" a date of 40615. A format code has up to
// four sections between ";", for positive and negative numbers, zero and texts; a section may have a condition "[>=10]".
//
// What a letter can't use is left out: 33612345678 stays a whole number, also where the sheet shows 3.36E+10. And nothing is
// lost: a date has its century, also where the sheet shows 04.03.43.
#pragma once
#include <map>
#include <string>
#include <string_view>
#include <vector>

class TCellFormat {
public:
  explicit TCellFormat(std::string_view code = "General");
  /// One of those that files know by number; General for others.
  static std::string_view BuiltIn(int number);

  /// `from1904`: the dates of the file are counted from there.
  std::string Text(double value, bool from1904 = false) const;

private:
  enum class Part {
    Literal,
    Digit, // "0", "#" or "?"
    Point,
    General,
    DatePart, // letters of one kind
    Elapsed   // the same in brackets: hours that don't end at 24
  };
  struct TPart {
    Part Kind;
    std::string Text;
  };
  struct TSection {
    std::vector<TPart> Parts;
    char Condition[3] = "";
    double Limit = 0;
    bool IsDate = false, HasHalfDays = false, HasThousands = false, IsPlain = false;
    int Decimals = 0, Digits = 0; // behind the point and before it
    int Scale = 0;                // powers of ten by which the value is multiplied
    int Language = 0;             // as Windows numbers them; 0: the reader's
  };
  static TSection ReadSection(std::string_view code);
  static void ReadBracket(std::string_view text, TSection &section);
  static void TakeMinutes(TSection &section);
  static void TakeCentury(TSection &section);
  static void TakeOrder(TSection &section);
  const TSection &SectionFor(double value, bool &showsSign) const;
  std::string Number(const TSection &section, double value) const;
  std::string Date(const TSection &section, double serial) const;
  std::string General(double value) const;

  std::vector<TSection> sections_;
  char decimalPoint_;
  std::string thousands_;
};

/// Those of a workbook, whose cells name a style, and this a format. Many styles may have the same.
class TCellFormats {
public:
  void AddCode(int number, std::string_view code) { codes_[number] = code.substr(0, LongestCode); }
  void AddStyle(int format) { styles_.push_back(format); }
  const TCellFormat &OfStyle(size_t style);

private:
  static constexpr size_t LongestCode = 255; // spreadsheets write no longer ones
  std::map<int, std::string> codes_;
  std::map<int, TCellFormat> formats_; // of the cells so far
  std::vector<int> styles_;
};

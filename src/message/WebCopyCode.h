// The code of a web copy: a page on a person's own web site that shows each recipient the message with his values. The
// page looks the recipient up by his key in one of the grids, files with a line for each recipient:
//
//   newsletter.php?n=0&md5=...   n: the number of the grid, unless the list has been sorted since
//   grille0.php, grille1.php     each an array of arrays, whose first one names the columns
//
// All texts are bytes in the message's charset. What comes from a list or a message is text to the site, never code.
#pragma once
#include <string>
#include <string_view>
#include <vector>

enum class TWebCopyPageType { wcptASP = 0, wcptPHP = 1 };

/// What the page says around the message.
struct TWebCopyFrame {
  std::string Charset;
  std::string Gone; // HTML for those whose message it no longer has
};

class TWebCopyCode {
public:
  explicit TWebCopyCode(TWebCopyPageType type) : isPhp_(type == TWebCopyPageType::wcptPHP) {}

  std::string GetPageName() const { return isPhp_ ? "newsletter.php" : "newsletter.asp"; }
  std::string GetGridFileName(int number) const;

  // Grids
  std::string GetGridHeader() const { return isPhp_ ? "<?php\r\n$grille=array(\r\n" : "<% \r\ngrille=array("; }
  std::string GetGridFooter() const { return isPhp_ ? "\r\n);\r\n?>" : ")\r\n%>"; }
  std::string GetLineSep() const { return isPhp_ ? ",\r\n" : ","; }
  void AppendLine(std::string &grid, const std::vector<std::string> &values) const;
  std::string GetQuotedField(std::string_view value) const;

  /// The name of a column, by which the page knows its values: one that means nothing else there. `token` holds letters,
  /// digits and "_".
  std::string FieldName(std::string_view token) const;

  // The page. `inString`: inside the text of a conditional content, which stands in a string of the code.
  /// What comes before the message; `fields` in the order of the grids' columns.
  std::string GetWriteInit(int lastGrid, const std::vector<std::string> &fields, const TWebCopyFrame &frame) const;
  std::string GetWriteText(std::string_view text, bool inString) const;
  std::string GetWriteSubstVar(std::string_view field, bool inString) const;
  /// `text` is written for inside a string, and shown to those whose Ref_Parts hold the word.
  std::string GetWriteTestRef(std::string_view word, std::string_view text, bool inString) const;

  /// A page without any addresses, which shows `proof` where the site runs such pages, and `sign` where it gives out
  /// their text. Both are letters and digits.
  std::string GetTrial(std::string_view sign, std::string_view proof) const;

private:
  std::string Outside(const std::string &code, bool inString) const;
  std::string InString(std::string_view text) const;
  bool isPhp_;
};

// A campaign's message as a page of a web site: its HTML with code where each recipient's values stand, and the lines of
// the grids that hold them (see WebCopyCode.h). The values are made by the templates that fill in a message, so that
// the copy says what the message says.
#pragma once
#include "message/DataLines.h"
#include "message/HtmlForSending.h"
#include "message/Template.h"
#include "message/WebCopyCode.h"
#include <string>
#include <string_view>
#include <utility>
#include <vector>

class TWebCopyPage {
public:
  static constexpr int LinesOfGrid = 250; // {$webcopydatanum} counts the grids

  /// `objects`: the names by which the page finds what it shows.
  TWebCopyPage(TMessageSnapshot campaign, TWebCopyPageType type, const TEmbeddedAddresses &objects);

  const TWebCopyCode &Code() const { return code_; }
  /// `gone`: see TWebCopyFrame.
  std::string Page(int lastGrid, const std::string &gone = {}) const;
  /// The beginning of a grid, with the names of the columns.
  std::string GridHeader() const;
  /// Where a recipient's line belongs, and the line.
  static int GridOf(const TRecipient &recipient);
  void AppendLine(const TRecipient &recipient, std::string &grid) const;

private:
  std::string Text(std::string_view text, bool inString);
  std::string Field(std::string_view field, FieldPlace place, bool inString);
  std::string Reference(int reference, std::string_view name, bool inString);
  std::string Value(const TMadeValue &value, bool inString);
  std::string Bytes(std::string_view text) const;
  std::vector<std::string> Names() const;

  const TMessageSnapshot campaign_;
  const TWebCopyCode code_;
  TTemplateContext context_;
  std::vector<std::pair<std::string, TMadeValue>> columns_; // names and what they hold, behind key and address
  std::vector<TTemplate> values_;                           // how it is made
  TUsedReferences references_;
  std::string body_;
};

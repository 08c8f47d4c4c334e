// Carries what a person changed in the editor over to the HTML source. The source is the master: the editor tells
// what became of which of its tokens, and everything else keeps every byte.
//
//   TSourceMap map(source);
//   show(map.Shown(origin));                    // the page; web pictures come from the campaign's copies
//   walk(map.Numbered(origin), map.Count());    // the same with its tokens numbered, when somebody has edited
//   source = map.Merge(differences, options);
//
// The page side of this is windows/surface/sourcemap.js.
#pragma once
#include "editor/SourceOptions.h"
#include "message/HtmlTokens.h"
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

class QJsonValue;

/// What stands in the place of some tokens: one of four things.
struct TSourcePart {
  std::string Fresh;              // HTML that is new
  int From = -1, To = -1;         // tokens that stay as they are, from one to before the other ...
  std::optional<std::string> Old; // ... or whose text was edited,
  std::string Now;
  std::vector<std::pair<std::string, std::optional<std::string>>> Attributes; // ... or a tag with other attributes
};

struct TSourceDifference {
  int From = 0, To = 0;
  std::vector<TSourcePart> Parts;
};

/// From the JSON of the page; none when the page has to be written anew.
std::optional<std::vector<TSourceDifference>> ReadDifferences(const QJsonValue &answer);

class TSourceMap {
public:
  explicit TSourceMap(std::string source);
  const std::string &Source() const { return source_; }
  int Count() const { return int(tokens_.size()); }

  /// The source as a page for the editor. With an origin ("content://c7") objects of the web are asked for there.
  /// Browsers move fields between table rows in front of the table: each has a row of its own in it.
  std::string Shown(const std::string &origin = "") const { return Page(origin, false); }
  std::string Numbered(const std::string &origin) const { return Page(origin, true); }

  /// None when the differences don't fit the source.
  std::optional<std::string> Merge(const std::vector<TSourceDifference> &differences,
                                   const TSourceOptions *options) const;
  /// A page that was written anew: what stood in front of its first tag comes from the source.
  std::string Rewritten(std::string_view page, const TSourceOptions &options) const;

private:
  std::string Page(const std::string &origin, bool numbered) const;
  std::string_view TextOf(int token) const;
  std::string_view TextOf(int from, int to) const;
  void FindFieldsBetweenRows();
  std::string Edited(const TSourcePart &part) const;
  std::string WithAttributes(const TSourcePart &part) const;

  std::string source_;
  std::vector<THtmlToken> tokens_;
  enum class PlaceInTable { BetweenRows, Row, Cell };
  std::map<size_t, PlaceInTable> fields_; // tokens
};

/// HTML of the page, in which fields between table rows have none of their own.
std::string WithBareFields(const std::string &html);

/// The address that an object of the web has in the editor, and back; none for another address.
std::string AddressInEditor(std::string_view address, const std::string &origin);
std::string AddressFromEditor(std::string_view path);

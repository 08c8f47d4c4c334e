// A message as mail programs get it: the file as it is sent, and for programs that show a page alone its HTML with all
// pictures beside it.
#pragma once
#include <functional>
#include <map>
#include <optional>
#include <string>
#include <string_view>

class TLockedFolder;

/// The picture at an address of the Internet.
using TFetchPicture = std::function<std::optional<std::string>(const std::string &url)>;

class TShownMessage {
public:
  TShownMessage(std::string mail, const TFetchPicture &fetch);
  /// "message.eml"
  void WriteMail(const TLockedFolder &folder) const;
  /// "page.html" and its pictures, with the height of each when the program needs it. A message without HTML gives its text.
  void WritePage(const TLockedFolder &folder, bool withHeights = false) const;

private:
  const std::string mail_;
  std::string page_;
  std::map<std::string, std::string> pictures_; // by the names that the page uses
};

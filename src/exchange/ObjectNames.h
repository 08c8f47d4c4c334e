// Names for the files of a message's objects when they are laid into a folder together. An address may hide a path in its
// escapes ("%2F..%2F"), and two pictures may bear one name: each gets a plain name of its own.
#pragma once
#include <map>
#include <set>
#include <string>

class TObjectNames {
public:
  /// The same for the same address each time. A picture without an extension gets that of its `file`.
  std::string NameOf(const std::string &address, const std::string &file);

private:
  std::map<std::string, std::string> names_;
  std::set<std::string> taken_; // in lower case, for folders where letter case doesn't count
};

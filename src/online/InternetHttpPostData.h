// The fields of a form that a request posts.
#pragma once
#include <string>
#include <vector>

struct TInternetHttpPostData {
  struct TItem {
    std::string Name, Value;
    std::string File = {}; // its content is sent instead of Value
  };
  std::vector<TItem> Items;
  bool MultiPart = false; // needed for files

  /// "a=1&b=2" and a line end; values are encoded by whoever adds them.
  std::string GetWWWUrlEncoded() const;
  /// Replaces the items by those of such a text.
  void SetWWWUrlEncoded(const std::string &text);
};

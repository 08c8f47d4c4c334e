// What a page of the program reaches as `window.external`: methods that return their result at once, and
// properties. Names compare without letter case.
//
// While a method runs no page of the program lives, so a method must not open a dialog, wait or run an event
// loop; what follows from the call is posted. A method whose result depends on a person's answer is added with
// AddAskingMethod: only the calling page waits for it, and nothing may wait for a script of that page meanwhile.
#pragma once
#include "ui/web/PageCall.h"
#include <functional>
#include <string>
#include <vector>

class TIEExternalAutoObject {
public:
  using TMethod = std::function<TPageValue(TPageCall &)>;
  void AddMethod(const std::string &name, TMethod method) { methods_.push_back({name, std::move(method), false}); }
  void AddAskingMethod(const std::string &name, TMethod method) { methods_.push_back({name, std::move(method), true}); }
  /// Without `write` the property can't be changed. A function that a page stores in a property stays in the
  /// page; TIE4WebBrowser::CallEvent calls it.
  void AddProperty(const std::string &name, std::function<TPageValue()> read,
                   std::function<void(const TPageValue &)> write = {}) {
    properties_.push_back({name, std::move(read), std::move(write)});
  }

  /// The names for the script that makes `window.external`.
  QJsonObject Names() const;
  /// Runs {"kind": "call", "get" or "set", "name", "args", "form"}; answers {"r": result, "ops": changes} or {"err":
  /// text}. `asking` is true when the page waits in a way that allows a dialog.
  QJsonObject Run(const QJsonObject &call, bool asking) const;

private:
  struct TNamedMethod {
    std::string name;
    TMethod run;
    bool asks;
  };
  struct TProperty {
    std::string name;
    std::function<TPageValue()> read;
    std::function<void(const TPageValue &)> write;
  };
  QJsonObject Answer(const QJsonObject &call, bool asking) const;
  std::vector<TNamedMethod> methods_;
  std::vector<TProperty> properties_;
};

// The settings of a send as people see them: each by the name of its field on the send pages. They belong to the open
// campaign, and a change makes it one to be saved.
#pragma once
#include "session/TrackingSettings.h"
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

class TSession;

class TSendSettings {
public:
  explicit TSendSettings(TSession &session) : session_(session), tracking_(session) {}

  // Texts, numbers and choices ("EditSMTP", "EditNbBeforeStop", "ComboUnsubscribeKind"). Unknown names are empty.
  static const std::vector<std::string> &Values();
  std::string GetValue(std::string_view name) const;
  /// False when a number was none, or below 0: then it is 0.
  bool SetValue(std::string_view name, std::string_view value);
  /// The person goes on to another field.
  void ValueEntered() { typed_.reset(); }

  // Boxes and buttons to choose ("CheckStatsActive")
  static const std::vector<std::string> &Boxes();
  bool GetChecked(std::string_view name) const;
  void Check(std::string_view name, bool checked);

  /// Why a control can't be used now, as a key of the language table; empty when it can.
  std::string WhyDisabled(std::string_view name) const;
  /// All that may be disabled.
  static const std::vector<std::string> &Controls();

  // Addresses for tests: those of this campaign, and those that are offered for any
  std::vector<std::string> TestEmails() const;
  std::vector<std::string> TestRepository() const;
  void SetTestEmails(std::string_view addresses);
  void SetTestRepository(std::string_view addresses);
  /// It stands in neither of them.
  bool CanAddTestEmail(std::string_view address) const;

private:
  TSession &session_;
  std::string PasswordAt(std::string_view next);
  TTrackingSettings tracking_;
  std::map<std::pair<std::string, std::string>, std::string>
      passwords_; // by server and user, of names that may come back; without a server, for the one that is being typed
  std::optional<std::pair<std::string, std::string>> typed_; // the server as far as it was typed, and its password
};

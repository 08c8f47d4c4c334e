#include "sending/SendSettings.h"
#include "session/Session.h"
#include "shared/Emails.h"
#include "shared/Strings.h"
#include <algorithm>
#include <charconv>

namespace {

struct TNumberField {
  const char *name;
  int &(*member)(TCampaignPreferences &);
};
constexpr TNumberField Numbers[] = {
    {"EditNbBeforeSuspend", [](TCampaignPreferences &p) -> int & { return p.PauseCount; }},
    {"ComboSuspendDuration", [](TCampaignPreferences &p) -> int & { return p.PauseType; }},
    {"EditNbBeforeStop", [](TCampaignPreferences &p) -> int & { return p.MaxCount; }},
    {"ComboUnsubscribeKind", [](TCampaignPreferences &p) -> int & { return p.Tracking.UnsubscribeKind; }},
    {"ComboUnsubscribeTheme", [](TCampaignPreferences &p) -> int & { return p.Tracking.UnsubscribeTheme; }}};

struct TTextField {
  const char *name;
  std::string &(*member)(TCampaignPreferences &);
};
constexpr TTextField Texts[] = {
    {"EditSMTP", [](TCampaignPreferences &p) -> std::string & { return p.Smtp.Server; }},
    {"EditSender", [](TCampaignPreferences &p) -> std::string & { return p.Smtp.Sender; }},
    {"EditUSBAdmin", [](TCampaignPreferences &p) -> std::string & { return p.Tracking.UnsubscribeAdmin; }},
    {"Edit_utm_source", [](TCampaignPreferences &p) -> std::string & { return p.Analytics.Source; }},
    {"Edit_utm_medium", [](TCampaignPreferences &p) -> std::string & { return p.Analytics.Medium; }},
    {"Edit_utm_campaign", [](TCampaignPreferences &p) -> std::string & { return p.Analytics.Campaign; }},
    {"ComboIncludeSignature", [](TCampaignPreferences &p) -> std::string & { return p.SignatureId; }},
    {"ComboWebCopyInclude", [](TCampaignPreferences &p) -> std::string & { return p.WebCopyId; }}};

constexpr std::string_view AutoLanguage = "ComboAutoLanguage";

template <class TField, size_t count> const TField *FindField(const TField (&fields)[count], std::string_view name) {
  const auto found = std::find_if(std::begin(fields), std::end(fields),
                                  [&](const TField &field) { return EqualNoCase(field.name, name); });
  return found == std::end(fields) ? nullptr : found;
}

/// None for what isn't a whole number.
std::optional<int> NumberIn(std::string_view text) {
  const std::string_view digits = TrimView(text);
  int number = 0;
  const auto [end, error] = std::from_chars(digits.data(), digits.data() + digits.size(), number);
  if (error != std::errc() || end != digits.data() + digits.size()) return std::nullopt;
  return number;
}

bool IsOneOf(std::string_view name, std::initializer_list<std::string_view> names) {
  return std::any_of(names.begin(), names.end(), [&](std::string_view known) { return EqualNoCase(known, name); });
}

std::string Joined(const std::vector<std::string> &addresses) {
  std::string text;
  for (const std::string &address : addresses) text += (text.empty() ? "" : ";") + address;
  return text;
}

} // namespace

// Values

const std::vector<std::string> &TSendSettings::Values() {
  static const std::vector<std::string> names = [] {
    std::vector<std::string> all{std::string(AutoLanguage)};
    for (const TNumberField &field : Numbers) all.emplace_back(field.name);
    for (const TTextField &field : Texts) all.emplace_back(field.name);
    return all;
  }();
  return names;
}

std::string TSendSettings::GetValue(std::string_view name) const {
  TCampaignPreferences preferences = session_.Campaign.Preferences;
  if (EqualNoCase(name, "ComboUnsubscribeTheme")) return std::to_string(tracking_.Theme());
  if (EqualNoCase(name, AutoLanguage)) return std::to_string(preferences.Language.Mode);
  if (const auto field = FindField(Numbers, name)) return std::to_string(field->member(preferences));
  if (const auto field = FindField(Texts, name)) return field->member(preferences);
  return "";
}

bool TSendSettings::SetValue(std::string_view name, std::string_view value) {
  const std::optional<int> number = NumberIn(value);
  const auto change = [&](const auto &edit) { session_.Campaign.ChangePreferences(edit); };
  if (EqualNoCase(name, AutoLanguage)) {
    if (!number) return false;
    change([&](TCampaignPreferences &settings) { settings.Language.Mode = *number; });
    return true;
  }
  if (const auto field = FindField(Numbers, name)) {
    const bool isValid = number && *number >= 0;
    change([&](TCampaignPreferences &settings) { field->member(settings) = isValid ? *number : 0; });
    return isValid;
  }
  const auto field = FindField(Texts, name);
  if (!field) return true;
  const std::string password =
      EqualNoCase(name, "EditSMTP") ? PasswordAt(value) : session_.Campaign.Preferences.Smtp.Password;
  change([&](TCampaignPreferences &settings) {
    settings.Smtp.Password = password;
    field->member(settings) = Trim(value);
    if (EqualNoCase(name, "ComboIncludeSignature"))
      settings.SetupFlags = settings.SignatureId == TCampaignPreferences::NoId
                                ? settings.SetupFlags & ~SetupFlag::Signature
                                : settings.SetupFlags | SetupFlag::Signature;
  });
  return true;
}

/// It is for the server that it was entered for: a slip in the name would tell it to somebody else.
std::string TSendSettings::PasswordAt(std::string_view next) {
  const TSmtpSetup &smtp = session_.Campaign.Preferences.Smtp;
  const auto hostOf = [](std::string_view server) { return LowerText(TrimView(server.substr(0, server.find(':')))); };
  const std::string before = hostOf(smtp.Server), after = hostOf(next);
  if (before == after) return smtp.Password;
  if (typed_ != std::pair(before, smtp.Password)) { // the first letter
    std::erase_if(passwords_, [](const auto &password) { return password.first.first.empty(); });
    passwords_[{before, smtp.UserName}] = smtp.Password;
  }
  const std::string &entered = passwords_[{"", smtp.UserName}];
  typed_ = {after, entered.empty() ? passwords_[{after, smtp.UserName}] : entered};
  return typed_->second;
}

// Boxes

const std::vector<std::string> &TSendSettings::Boxes() {
  static const std::vector<std::string> names{"CheckStatsActive", "CheckDelStatsForTestEmails", "CheckKDWAuthenticate",
                                              "CheckUseRouting",  "CheckNotUseRouting",         "CheckGoogleAnalytics"};
  return names;
}

bool TSendSettings::GetChecked(std::string_view name) const {
  const TCampaignPreferences &preferences = session_.Campaign.Preferences;
  if (EqualNoCase(name, "CheckStatsActive")) return tracking_.IsTracked();
  if (EqualNoCase(name, "CheckDelStatsForTestEmails")) return preferences.Tracking.Options & KeepTestsOutOfResults;
  if (IsOneOf(name, {"CheckKDWAuthenticate", "CheckKDWFrom"})) return preferences.Routing.Authenticated;
  if (EqualNoCase(name, "CheckUseRouting")) return preferences.Routing.Use;
  if (EqualNoCase(name, "CheckNotUseRouting")) return !preferences.Routing.Use;
  if (EqualNoCase(name, "CheckGoogleAnalytics")) return preferences.Analytics.Use;
  return false;
}

void TSendSettings::Check(std::string_view name, bool checked) {
  if (EqualNoCase(name, "CheckStatsActive")) return tracking_.SetTrackingState(checked);
  session_.Campaign.ChangePreferences([&](TCampaignPreferences &settings) {
    if (EqualNoCase(name, "CheckDelStatsForTestEmails"))
      settings.Tracking.Options = static_cast<uint8_t>(checked ? settings.Tracking.Options | KeepTestsOutOfResults
                                                               : settings.Tracking.Options & ~KeepTestsOutOfResults);
    if (IsOneOf(name, {"CheckKDWAuthenticate", "CheckKDWFrom"})) settings.Routing.Authenticated = checked;
    if (EqualNoCase(name, "CheckUseRouting")) settings.Routing.Use = checked;
    if (EqualNoCase(name, "CheckNotUseRouting")) settings.Routing.Use = !checked;
    if (EqualNoCase(name, "CheckGoogleAnalytics")) settings.Analytics.Use = checked;
  });
}

// What can be used

const std::vector<std::string> &TSendSettings::Controls() {
  static const std::vector<std::string> names{"EditNbBeforeSuspend",
                                              "ComboSuspendDuration",
                                              "PlusNbBeforeSuspend",
                                              "MinusNbBeforeSuspend",
                                              "EditSMTP",
                                              "BtnSMTPProperties",
                                              "EditSender",
                                              "CheckUseRouting",
                                              "BtnRoutCost",
                                              "CheckKDWAuthenticate",
                                              "BtnDeleteSignature",
                                              "BtnEditSignature",
                                              "ComboWebCopyInclude",
                                              "BtnDeleteOwnCopy",
                                              "BtnEditOwnCopy",
                                              "ComboUnsubscribeKind",
                                              "ComboUnsubscribeTheme",
                                              "BtnUnsubscribePreview",
                                              "EditUSBAdmin",
                                              "BtnEditLngCol",
                                              "CheckGoogleAnalytics",
                                              "Edit_utm_source",
                                              "Edit_utm_medium",
                                              "Edit_utm_campaign"};
  return names;
}

std::string TSendSettings::WhyDisabled(std::string_view name) const {
  const TCampaignPreferences &preferences = session_.Campaign.Preferences;
  // Without an answer of the service nobody knows; then it is asked before the send.
  const bool hasNoPlatform = session_.Account.AccountType != 0 && !session_.Account.CanRout;
  if (EqualNoCase(name, "CheckUseRouting"))
    return hasNoPlatform && !preferences.Routing.Use ? "qsRoutingCostDlgFree" : "";
  if (IsOneOf(name, {"BtnDeleteOwnCopy", "BtnEditOwnCopy"}))
    return session_.WebCopies.GetItemByID(preferences.WebCopyId) ? "" : "qsSendOffWebCopy";
  if (IsOneOf(name, {"EditNbBeforeSuspend", "ComboSuspendDuration", "PlusNbBeforeSuspend", "MinusNbBeforeSuspend",
                     "EditSMTP", "BtnSMTPProperties", "EditSender"}))
    return preferences.Routing.Use ? "qsSendOffRouting" : "";
  if (IsOneOf(name, {"BtnDeleteSignature", "BtnEditSignature"}))
    return session_.Signatures.SignatureExists(preferences.SignatureId) ? "" : "qsSendOffSignature";
  if (EqualNoCase(name, "BtnEditLngCol")) return preferences.Language.Mode == -1 ? "" : "qsSendOffColumn";
  if (!IsOneOf(name, {"ComboUnsubscribeKind", "ComboUnsubscribeTheme", "BtnUnsubscribePreview", "EditUSBAdmin",
                      "CheckGoogleAnalytics", "Edit_utm_source", "Edit_utm_medium", "Edit_utm_campaign"}))
    return "";
  if (!tracking_.IsTracked()) return "qsSendOffTracking";
  if (IsOneOf(name, {"ComboUnsubscribeTheme", "BtnUnsubscribePreview", "EditUSBAdmin"}))
    return tracking_.HasServicePage() ? "" : "qsSendOffPage";
  if (IsOneOf(name, {"Edit_utm_source", "Edit_utm_medium", "Edit_utm_campaign"}))
    return preferences.Analytics.Use ? "" : "qsSendOffAnalytics";
  return "";
}

// Addresses for tests

std::vector<std::string> TSendSettings::TestEmails() const {
  return FillTestEmails(session_.Campaign.Preferences.TestEmails, false);
}

std::vector<std::string> TSendSettings::TestRepository() const {
  return FillTestEmails(
      DelTestEmailsInRepository(session_.Campaign.Preferences.TestEmails, session_.Program.TestRepository), false);
}

void TSendSettings::SetTestEmails(std::string_view addresses) {
  session_.Campaign.ChangePreferences(
      [&](TCampaignPreferences &settings) { settings.TestEmails = Joined(FillTestEmails(addresses, true)); });
  session_.Program.TestRepository = AddTestEmailsToRepository(addresses, session_.Program.TestRepository);
}

void TSendSettings::SetTestRepository(std::string_view addresses) {
  session_.Program.TestRepository = AddTestEmailsToRepository(session_.Campaign.Preferences.TestEmails, addresses);
}

bool TSendSettings::CanAddTestEmail(std::string_view address) const {
  for (const auto &list : {TestEmails(), TestRepository()})
    for (const std::string &known : list)
      if (EqualNoCase(known, address)) return false;
  return true;
}
